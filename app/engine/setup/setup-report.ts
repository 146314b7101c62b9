// One text with everything that someone who helps needs when the script doesn't start in Live. It only
// reads, and holds no link or key.
import { readFile, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { fileExists } from '../live/index.ts'
import type { Computer } from '../live/index.ts'
import { readTextIfThere } from './disk.ts'
import {
  LIBRARY_BACKUP,
  LIBRARY_FILE,
  USER_LIBRARY_BLOCK,
  findLiveInstalls,
  tasklistLives,
  userLibraryOf,
  windowsDocuments,
  windowsLives,
} from './lives/index.ts'
import type { LiveInstall, Places } from './lives/index.ts'
import { OLD_SCRIPT_FOLDER, SCRIPT_FOLDER, remoteScriptsOf, scriptStateIn } from './script/index.ts'
import {
  NONE,
  OUTPUT_PORTS,
  PREFS_BACKUP,
  PREFS_FILE,
  findSurfaces,
  lastLiveRun,
  locateSurfaces,
  logTail,
  parseSurfaces,
  programFromLog,
} from './settings/index.ts'
import type { LiveRun, SaidSlots, SlotRun } from './settings/index.ts'

const APP_LOG_LINES = 250
const LIVE_LOG_LINES = 60
const TAIL_BYTES = 2400
const MOST_NAME_PLACES = 8

const APP_LINE = /live|surface|slot|script|player|welcome|bridge|connect|set.?up/i
const LIVE_LINE =
  /Vantoro|Kestrin|MidiRemoteScript|Midi Remote Scripts|Started: Live|Begin SavePrefs|ContentLibrary|User ?Library/

export interface ReportInput {
  appVersion: string
  connected: boolean
  problem?: { code: string; detail?: string } | undefined
  logFile: string
}

type Reporting = Places & Pick<Computer, 'clock' | 'osRelease' | 'arch'>

const indented = (lines: readonly string[], spaces = 2): string[] =>
  lines.map((line) => ' '.repeat(spaces) + line)
const oneLine = (text: string): string => text.replaceAll(/\s+/g, ' ')
const span = ({ start, end }: SlotRun): string => `${start}..${end}`
const entriesOf = (folder: string) => readdir(folder).catch(() => undefined)

export async function setupReport(input: ReportInput, computer: Reporting): Promise<string> {
  const { appVersion, connected, problem, logFile } = input
  const { clock, platform, osRelease, arch, homeDir, env } = computer
  const installs = await findLiveInstalls(computer)
  const lives = await Promise.all(installs.map((live) => reportLive(live, computer)))
  const lines = [
    'Vantoro set-up report',
    `Made ${new Date(clock.now()).toString()}`,
    `Vantoro ${appVersion}, ${platform} ${osRelease} ${arch}`,
    `Connected to Live: ${connected ? 'yes' : 'no'}`,
    ...(problem ? [`Problem: ${problem.code}${problem.detail ? `: ${problem.detail}` : ''}`] : []),
    '',
    'Folders',
    `  Home: ${homeDir}`,
    `  Documents (Windows' registry): ${(await windowsDocuments(computer)) ?? 'not said'}`,
    `  APPDATA: ${env.APPDATA ?? 'not set'}`,
    '',
    `Lives found (by their settings folders): ${installs.length}`,
    ...lives.flat(),
    '',
    "Lives running (Windows' list)",
    ...indented(
      await runningLines(computer).catch((error) => [`couldn't be listed: ${messageOf(error)}`]),
    ),
    '',
    `Vantoro's log (${logFile}): its last lines about Live`,
    ...indented(await appLogLines(logFile)),
  ]
  return `${lines.join('\n')}\n`
}

async function runningLines(computer: Places): Promise<string[]> {
  if (computer.platform !== 'win32') return ['none']
  const lives = (await windowsLives(computer)).map(({ pid, program }) =>
    program ? `pid ${pid} ${program}` : `pid ${pid}`,
  )
  const pids = (await tasklistLives(computer)).map(({ pid }) => pid)
  return [...(lives.length > 0 ? lives : ['none']), `tasklist: ${pids.join(', ') || 'none'}`]
}

async function appLogLines(file: string): Promise<string[]> {
  return ((await readTextIfThere(file)) ?? '')
    .split(/\r?\n/)
    .filter((line) => APP_LINE.test(line))
    .slice(-APP_LOG_LINES)
    .map((line) =>
      line
        .replaceAll(/[a-z][a-z\d+.-]*:\/\/[^\s"'<>]*/gi, '<url>')
        .replaceAll(/[\w-]{32,}/g, '…')
        .slice(0, 400),
    )
}

async function reportLive(live: LiveInstall, computer: Places): Promise<string[]> {
  const { version, prefsDir } = live
  const log = await logTail(prefsDir)
  const run = lastLiveRun(log ?? '')
  return [
    '',
    `Live ${version}: ${prefsDir}`,
    ...indented([
      ...(await libraryLines(live, computer)),
      ...(await libraryFileLines(prefsDir)),
      ...logLines(log, run),
      `Its program (from its log): ${(await programFromLog(prefsDir)) ?? 'not found'}`,
      ...(await preferencesLines(prefsDir, PREFS_FILE, run)),
      ...(await preferencesLines(prefsDir, PREFS_BACKUP, run)),
    ]),
  ]
}

async function libraryLines(
  { prefsDir, userLibrary }: LiveInstall,
  computer: Places,
): Promise<string[]> {
  const contents = async (folder: string): Promise<string> => {
    const entries = await entriesOf(folder)
    return entries ? entries.join(', ') || 'empty' : 'NO SUCH FOLDER'
  }
  const scripts = remoteScriptsOf(userLibrary)
  const source = (await userLibraryOf(prefsDir))
    ? 'as Library.cfg says'
    : "Live's default: Library.cfg doesn't say"
  const state = (await scriptStateIn(userLibrary, computer)) ?? 'unknown'
  const files = (await entriesOf(join(scripts, SCRIPT_FOLDER)))?.length ?? 0
  const former = await entriesOf(join(scripts, OLD_SCRIPT_FOLDER))
  const also = former ? `; the folder of before, Kestrin, is there too: ${former.length} files` : ''
  return [
    `User Library: ${userLibrary} (${source}), ${(await fileExists(userLibrary)) ? 'there' : 'NOT THERE'}`,
    `User Library's folders: ${await contents(userLibrary)}`,
    `Remote Scripts: ${await contents(scripts)}`,
    `Vantoro's script there: ${state} (${files} files${also})`,
  ]
}

async function libraryFileLines(prefsDir: string): Promise<string[]> {
  const cfg = await readTextIfThere(join(prefsDir, LIBRARY_FILE))
  const backup = await readTextIfThere(join(prefsDir, LIBRARY_BACKUP))
  const lines = [`Library.cfg: ${cfg === undefined ? 'none' : userLibraryIn(cfg)}`]
  if (cfg !== undefined) lines.push(`  its beginning: ${oneLine(cfg.slice(0, 1500))}`)
  if (backup !== undefined) {
    lines.push(
      `  as it was before Vantoro named its User Library: ${oneLine(backup.slice(0, 600))}`,
    )
  }
  return lines
}

function userLibraryIn(cfg: string): string {
  const block = USER_LIBRARY_BLOCK.exec(cfg)?.[0]
  if (block) return oneLine(block)
  return /<UserLibrary\s*\/>/.test(cfg)
    ? '<UserLibrary /> (empty: Live has no User Library set)'
    : 'no UserLibrary in it'
}

function slotsText(slots: SaidSlots): string {
  const texts = slots?.map(({ script, input, output }, index) => {
    const ports = input === NONE && output === NONE ? '' : ` (${input} / ${output})`
    return `${index + 1} ${script}${ports}`
  })
  return texts?.join('; ') || 'not said'
}

function describeRun(run: LiveRun): string {
  const { started, version = '?', pid = '?', firstInstance, scriptMs, bridgeListening } = run
  const second = firstInstance === false ? ' (a second Live: it handed over)' : ''
  const script =
    scriptMs === undefined ? "didn't start" : `started${bridgeListening ? ' and listens' : ''}`
  return `last start ${started}, Live ${version}, pid ${pid}${second}; Vantoro's script ${script}`
}

function logLines(log: string | undefined, run: LiveRun | undefined): string[] {
  if (log === undefined) return ["Live's log: none"]
  const quoted = (title: string, lines: readonly string[]): string[] =>
    lines.length > 0 ? [`  ${title}:`, ...indented(lines, 4)] : []
  const about = log
    .split(/\r?\n/)
    .filter((line) => LIVE_LINE.test(line))
    .slice(-LIVE_LOG_LINES)
    .map((line) => line.slice(0, 300))
  const last = quoted('its last lines about it', about)
  if (!run) return ["Live's log: no start in its end", ...last]
  return [
    `Live's log: ${describeRun(run)}`,
    `  read its slots as: ${slotsText(run.surfaces)}`,
    `  last said its slots as: ${slotsText(run.lastSurfaces)}`,
    ...run.errors.flatMap((error) => quoted("Vantoro's error", error.split('\n'))),
    ...last,
  ]
}

async function preferencesLines(
  prefsDir: string,
  name: string,
  run: LiveRun | undefined,
): Promise<string[]> {
  const bytes = await readFile(join(prefsDir, name)).catch(() => undefined)
  if (!bytes) return [`${name}: none`]
  const written = (await stat(join(prefsDir, name)).catch(() => undefined))?.mtime.toString()
  return [
    `${name}: ${bytes.length} bytes, written ${written ?? '?'}`,
    ...indented([
      ...slotLines(bytes, run),
      portsLine(bytes),
      ...[SCRIPT_FOLDER, OLD_SCRIPT_FOLDER].map(
        (script) => `"${script}" in it at: ${placesOf(script, bytes).join(', ') || 'nowhere'}`,
      ),
    ]),
  ]
}

function slotLines(bytes: Buffer, run: LiveRun | undefined): string[] {
  const shaped = parseSurfaces(bytes)
  const lines = [
    `slots by its shape: ${shaped ? `${slotsText(shaped.slots)} at ${span(shaped)}` : 'not found'}`,
  ]
  for (const [how, said] of Object.entries({
    read: run?.surfaces,
    'last said': run?.lastSurfaces,
  })) {
    if (!said) continue
    const at = locateSurfaces(bytes, said)
    lines.push(`slots as Live ${how} them: ${at ? `found at ${span(at)}` : 'not in this file'}`)
  }
  const found = locateSurfaces(bytes, run?.lastSurfaces) ?? findSurfaces(bytes, run?.surfaces)
  if (!found) return lines
  const { start, end } = found
  return [
    ...lines,
    `bytes before the slots: ${bytes.toString('hex', Math.max(0, start - 48), start)}`,
    `bytes after the slots: ${bytes.toString('hex', end, end + 32) || '(the file ends)'}`,
  ]
}

function portsLine(bytes: Buffer): string {
  const at = bytes.lastIndexOf(OUTPUT_PORTS, undefined, 'latin1')
  if (at < 0) return 'no list of MIDI output ports in it'
  const cut = bytes.length - at > TAIL_BYTES ? ` (its first ${TAIL_BYTES} bytes)` : ''
  const hex = bytes.toString('hex', at, at + TAIL_BYTES)
  return `from its MIDI output ports' list (at ${at}) to its end${cut}: ${hex}`
}

function placesOf(text: string, bytes: Buffer): number[] {
  const wanted = Buffer.from(text, 'utf16le')
  const places: number[] = []
  let at = bytes.indexOf(wanted)
  for (; at >= 0 && places.length < MOST_NAME_PLACES; at = bytes.indexOf(wanted, at + 1)) {
    places.push(at)
  }
  return places
}
