// One installed Live as the set-up meets it: its folders, its settings files and its log. It reads its
// settings when it starts and writes them when it quits, and runs the virtual Live only when the script
// is in its User Library and chosen in a slot.
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { LiveOptions } from '../../../stand-ins/live/index.ts'
import type { SimComputer } from '../simulation/index.ts'

export type Slot = readonly [script: string, input: string, output: string]

export interface InstallOptions {
  /** The first slots; the rest are empty. Null: Live has never quit, and so has no settings file. */
  slots?: readonly (string | Slot)[] | null
  /** The folder that holds the User Library; without one, the entry in "Library.cfg" is empty. */
  libraryIn?: string
}

const EMPTY: Slot = ['None', 'None', 'None']

/**
 * A four-byte length in UTF-16 units, then the characters: "None" becomes 4, 0, 0, 0 and eight
 * bytes. Only the first length byte is filled, so a text may have at most 255 units.
 */
function text(value: string): Buffer {
  const length = Buffer.from([value.length, 0, 0, 0])
  return Buffer.concat([length, Buffer.from(value, 'utf16le')])
}

/**
 * Fixed bytes ahead of the slots. They hold strings in the same form as a slot's, so a reader that
 * merely looks for such strings meets these first. `storedSlots` skips them by their length.
 */
const BEFORE = Buffer.concat([
  Buffer.from('\xab\x1e\x56\x78\x03\x00\x18MidiOutDevicePreferences\x00\x02', 'latin1'),
  text('Earlier text'),
  Buffer.from('\x18MidiOutDevicePreferences\x01\x00\x00\x00\x00', 'latin1'),
  text('Synth Port'),
  Buffer.from([1, 0, 1, 0, 0]),
])
const AFTER = Buffer.concat([Buffer.from([0, 0, 0, 0, 0xff, 7]), text('Later text')])

/**
 * Seven slots whatever is given: missing ones are filled with `EMPTY`, and those past the seventh
 * are dropped. A bare string names only the script, so "Vantoro" becomes Vantoro, None, None.
 */
export const slotsOf = (first: readonly (string | Slot)[]): Slot[] =>
  Array.from({ length: 7 }, (_, index) => {
    const slot = first[index] ?? EMPTY
    return typeof slot === 'string' ? [slot, 'None', 'None'] : slot
  })

/**
 * Seven slots of three strings give 21 texts in a row. The same slots give the same bytes, which
 * `storedSlots` relies on for its check.
 */
export const preferencesWith = (first: readonly (string | Slot)[]): Buffer =>
  Buffer.concat([BEFORE, ...slotsOf(first).flat().map(text), AFTER])

export class InstalledLive {
  readonly version: string
  readonly prefsDir: string
  readonly program: string
  readonly userLibrary: string
  /** While it runs. */
  pid: number | undefined
  /** The Sets that it was started with. */
  readonly starts: (string | undefined)[] = []
  /** The script raises this error as it starts. */
  scriptError: string | undefined
  /** Settings that it takes in place of those in its file. */
  resetsSlots = false
  liveOptions: LiveOptions = {}

  private readonly computer: SimComputer
  /**
   * The slots as taken at the start. `quit` writes these back, so an edit to the settings file
   * while Live runs is lost.
   */
  private read: Slot[] = []
  /**
   * Tells `quit` whether there is a virtual Live to stop; it stays false when no script was loaded
   * or the script failed.
   */
  private scriptRuns = false

  constructor(
    computer: SimComputer,
    version: string,
    documents: string,
    { slots = [], libraryIn }: InstallOptions,
  ) {
    const { homeDir, env, platform } = computer
    const name = `Live ${version} Suite`
    this.computer = computer
    this.version = version
    this.userLibrary = join(libraryIn ?? join(documents, 'Ableton'), 'User Library')
    if (platform === 'win32') {
      this.prefsDir = join(env.APPDATA!, 'Ableton', `Live ${version}`, 'Preferences')
      this.program = join(env.ProgramData!, 'Ableton', name, 'Program', `Ableton ${name}.exe`)
    } else {
      const contents = join(homeDir, 'Applications', `Ableton ${name}.app`, 'Contents')
      this.prefsDir = join(homeDir, 'Library', 'Preferences', 'Ableton', `Live ${version}`)
      this.program = join(contents, 'MacOS', 'Live')
      const entry = `<key>CFBundleShortVersionString</key>\n\t<string>${version} (2026-01-20_a1b2)</string>`
      computer.writeFile(join(contents, 'Info.plist'), `<plist><dict>\n\t${entry}\n</dict></plist>`)
    }
    // Empty, since nothing here runs it; only its path matters.
    computer.writeFile(this.program, '')
    mkdirSync(this.userLibrary, { recursive: true })
    computer.writeFile(this.file('Library.cfg'), this.libraryFile(libraryIn))
    // The default of an empty list stands in for undefined only, so null gets here and leaves the
    // file out until the first `quit`.
    if (slots) computer.writeFile(this.file('Preferences.cfg'), preferencesWith(slots))
  }

  get remoteScripts(): string {
    return join(this.userLibrary, 'Remote Scripts')
  }

  get preferences(): Buffer {
    return readFileSync(this.file('Preferences.cfg'))
  }

  file(name: string): string {
    return join(this.prefsDir, name)
  }

  /** `pid` is that of the new process. */
  async start(pid: number, set?: string): Promise<void> {
    const { computer, version } = this
    this.starts.push(set)
    computer.processes.add((this.pid = pid))
    // Comes before the log lines and `loadedScript`, which both work from these slots. After a
    // reset, `quit` also stores the empty slots in the file.
    this.read = this.resetsSlots ? slotsOf([]) : this.storedSlots()
    this.log(`info: Started: Live ${version} Build: 2026-01-20_a1b2`)
    this.log(`info: Init: Pid: ${pid}`)
    const resources = computer.platform === 'win32' ? 'Resources' : 'App-Resources'
    // Two levels up from the program: from "Contents/MacOS/Live" to "Contents", or on Windows from
    // "Program" and its file to the folder that holds "Program".
    const library = join(dirname(dirname(this.program)), resources, 'Core Library')
    this.log(`info: Core Library Slice dir: [${library}/]`)
    const slots = this.read.map(
      ([script, input, output], index) =>
        `  MidiRemoteScript ${index + 1} [Control Surface="${script}" Input="${input}" Output="${output}"]`,
    )
    // A single call, so the heading and its seven slots share one time stamp.
    this.log('info: AMidiIO: Midi Remote Scripts: ', ...slots)
    if (set) this.log(`info: Loading document "${set}"`, 'info: Begin ExchangeDocument')

    const script = this.loadedScript()
    // Live itself keeps running without a script: its process stays listed until `quit`.
    if (!script) return
    this.log('info: RemoteScriptMessage: (KestrinSurface) Initializing')
    if (this.scriptError) {
      const traceback = [
        'Traceback (most recent call last):',
        `  File "${script}/__init__.py", line 9`,
      ]
      for (const line of [...traceback, this.scriptError])
        this.log(`error: RemoteScriptError: ${line}`, '')
      return this.log('info: Default App: End InitApplication')
    }
    this.log('info: RemoteScriptMessage: Kestrin [info] bridge listening on 127.0.0.1')
    // Set before the wait, so a `quit` while the virtual Live is still starting stops it too.
    this.scriptRuns = true
    await computer.startLive({
      pid,
      liveVersion: version,
      liveProgram: this.program,
      env: { ...computer.env, KESTRIN_SCRIPT_DIR: script },
      ...(set && { setFile: set }),
      ...this.liveOptions,
    })
  }

  async quit(): Promise<void> {
    const { computer, pid } = this
    if (pid === undefined) return
    // Cleared before the first wait, so a second `quit` meanwhile returns at once.
    this.pid = undefined
    if (this.scriptRuns) await computer.stopLive()
    this.scriptRuns = false
    // Written before the process leaves the list, so whoever waits for it to disappear finds the
    // settings in place.
    writeFileSync(this.file('Preferences.cfg'), preferencesWith(this.read))
    computer.processes.delete(pid)
  }

  private loadedScript(): string | undefined {
    // Without an entry in its settings, Live looks into no User Library.
    if (!readFileSync(this.file('Library.cfg'), 'utf8').includes('<ProjectPath')) return undefined
    // Slot order decides: the first chosen script whose folder has an "__init__.py" wins, and one
    // that is chosen but not installed is passed over.
    return this.read
      .filter(([script]) => script === 'Vantoro' || script === 'Kestrin')
      .map(([script]) => join(this.remoteScripts, script))
      .find((folder) => existsSync(join(folder, '__init__.py')))
  }

  /**
   * Without a file, as before the first `quit`, all seven slots are empty.
   */
  private storedSlots(): Slot[] {
    if (!existsSync(this.file('Preferences.cfg'))) return slotsOf([])
    const bytes = this.preferences
    let at = BEFORE.length
    // The start is worked out before `at` moves on. For "None" at 100, the length 4 gives the
    // bytes from 104 up to 112, and 112 is where the next text begins.
    const next = (): string => bytes.toString('utf16le', at + 4, (at += 4 + 2 * bytes[at]!))
    const slots = Array.from({ length: 7 }, (): Slot => [next(), next(), next()])
    // Encoding the slots again must give the very same bytes, so a change before, between or after
    // them is noticed as well.
    if (!bytes.equals(preferencesWith(slots))) throw new Error("Live's settings are damaged")
    return slots
  }

  private get lineEnd(): string {
    return this.computer.platform === 'win32' ? '\r\n' : '\n'
  }

  /**
   * The path is written with forward slashes and an escaped ampersand: "C:\A&B" becomes
   * "C:/A&amp;B". Without `libraryIn` there is no "ProjectPath" at all, which is what
   * `loadedScript` looks for.
   */
  private libraryFile(libraryIn: string | undefined): string {
    const project = [
      '\t\t<UserLibrary>',
      '\t\t\t<LibraryProject Id="0">',
      '\t\t\t\t<ProjectLocation />',
      '\t\t\t\t<ProjectName Value="User Library" />',
      `\t\t\t\t<ProjectPath Value="${libraryIn?.replaceAll('\\', '/').replaceAll('&', '&amp;')}" />`,
      '\t\t\t</LibraryProject>',
      '\t\t</UserLibrary>',
    ]
    return [
      '<?xml version="1.0" encoding="UTF-8"?>',
      '<Ableton MajorVersion="5">',
      '\t<ContentLibrary>',
      ...(libraryIn ? project : ['\t\t<UserLibrary />']),
      '\t\t<SliceInfoList />',
      '\t</ContentLibrary>',
      '</Ableton>',
      '',
    ].join(this.lineEnd)
  }

  /** Stamps the first line, in local time. */
  private log(...lines: string[]): void {
    const now = this.computer.clock.now()
    // `toISOString` prints UTC, so the time is shifted by the zone's offset first: 10:00 UTC in a
    // zone two hours ahead has the offset -120 and prints as 12:00. Replacing the "Z" with three
    // zeros makes six decimals.
    const stamp = new Date(now - new Date(now).getTimezoneOffset() * 60_000).toISOString()
    const entry = `${stamp.replace('Z', '000')}: ${lines.join(this.lineEnd)}${this.lineEnd}`
    appendFileSync(this.file('Log.txt'), entry)
  }
}
