// A simulated computer as a Windows or macOS one: installed Lives, and the system's commands through
// which the engine lists, starts and closes them and installs the Player.
//
//   const { station, computer, clock } = await workstation(t, 'win32')
//   const live = station.install('12.1.5', { slots: ['Push'] })
//   await station.open(live)
import { EventEmitter } from 'node:events'
import { cpSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { PassThrough } from 'node:stream'
import { scriptSourceDir } from '../../../app/engine/live/index.ts'
import type { Computer } from '../../../app/engine/live/index.ts'
import { simulation } from '../simulation/index.ts'
import type { SimComputer, SimComputerOptions } from '../simulation/index.ts'
import { InstalledLive } from './installed-live.ts'
import type { InstallOptions } from './installed-live.ts'
import { SHELL_FOLDERS, regExe } from './registry.ts'
import type { RegistryKeys } from './registry.ts'

/** A Mac's paths can't be played on Windows. */
export const SYSTEMS = (['win32', 'darwin'] as const).filter(
  (system) => system === 'win32' || process.platform !== 'win32',
)
const SYSTEM32 = 'C:\\Windows\\System32\\'
const POWERSHELL = `${SYSTEM32}WindowsPowerShell\\v1.0\\powershell.exe`
const QUIT_MS = 2000

interface Exit {
  code?: number
  stdout?: string
  stderr?: string
}

export class Workstation {
  readonly computer: SimComputer
  readonly lives: InstalledLive[] = []
  /** The app's own copy of the script, free to be changed. */
  readonly shippedScript: string
  /** A dialog box of Live's is up, and swallows requests to close. */
  boxOpen = false
  closeRequests = 0
  /** How the Player's setup program ends on Windows: 1223 when the person refuses. */
  playerSetup: Exit = {}
  playerSetupRuns = 0
  /** On Windows. */
  readonly registry: RegistryKeys = {
    [SHELL_FOLDERS]: { Personal: '%USERPROFILE%/OneDrive/ドキュメント' },
  }

  private readonly documents: string
  private lastPid = 5000

  constructor(computer: SimComputer) {
    const { homeDir, env, platform, spawn } = computer
    this.computer = computer
    this.shippedScript = env.KESTRIN_SCRIPT_DIR = join(homeDir, 'App', 'script')
    cpSync(scriptSourceDir({ env: {} }), this.shippedScript, { recursive: true })
    this.documents = join(homeDir, platform === 'win32' ? 'OneDrive/ドキュメント' : 'Music')
    if (platform === 'win32') this.becomeWindows()
    else this.becomeMac()
    computer.spawn = ((program: string, args: string[]) => {
      const exit = this.runProgram(program, args)
      return exit ? this.childProcess(exit) : spawn(program, args)
    }) as Computer['spawn']
  }

  install(version: string, options: InstallOptions = {}): InstalledLive {
    const live = new InstalledLive(this.computer, version, this.documents, options)
    this.lives.push(live)
    return live
  }

  /** The person opens Live. */
  open(live: InstalledLive, set?: string): Promise<void> {
    return this.computer.clock.finish(live.start(++this.lastPid, set))
  }

  /** The app carries a Player with this code. */
  shipPlayer(code: string): void {
    const { computer } = this
    const { env, homeDir, platform } = computer
    const player = (env.KESTRIN_PLAYER_VST3 = join(homeDir, 'App', "Ann's Player.vst3"))
    if (platform === 'win32') {
      env.KESTRIN_PLAYER_SETUP = computer.writeFile('App/player-setup.exe', '')
      computer.writeFile(player, code)
    } else {
      computer.writeFile(join(player, 'Contents/Info.plist'), '<plist/>')
      computer.writeFile(join(player, 'Contents/MacOS/Kestrin Player'), code)
    }
  }

  private get running(): InstalledLive[] {
    return this.lives.filter(({ pid }) => pid !== undefined)
  }

  private answer(program: string, lines: (args: readonly string[]) => string[]): void {
    const lineEnd = this.computer.platform === 'win32' ? '\r\n' : '\n'
    this.computer.commands.set(program, (args) => ({ code: 0, stdout: lines(args).join(lineEnd) }))
  }

  private becomeWindows(): void {
    const { env, homeDir, commands } = this.computer
    Object.assign(env, {
      UserProfile: homeDir,
      APPDATA: join(homeDir, 'AppData', 'Roaming'),
      ProgramData: join(homeDir, 'ProgramData'),
      CommonProgramW6432: join(homeDir, 'Common Files'),
      KESTRIN_TAKES_EXE: join(homeDir, 'App', 'kestrin-takes.exe'),
    })
    commands.set(`${SYSTEM32}reg.exe`, regExe(this.registry))
    this.answer(POWERSHELL, () => [
      '77\t\tAbleton Live 12 Suite Installer.exe',
      ...this.running.map(({ pid, program }) => `${pid}\t${program}\t${basename(program)}`),
    ])
    this.answer(`${SYSTEM32}tasklist.exe`, () => [
      '"explorer.exe","88","Console","1","90,000 K"',
      ...this.running.map(({ pid, program }) => `"${basename(program)}","${pid}","Console"`),
    ])
    commands.set(`${SYSTEM32}taskkill.exe`, (args) => {
      const live = this.running.find(({ pid }) => args.join(' ') === `/PID ${pid}`)
      this.askToClose(live)
      return { code: live ? 0 : 128, stdout: '' }
    })
  }

  private becomeMac(): void {
    this.answer('ps', ([option, asked]) =>
      option === '-p'
        ? this.running.filter(({ pid }) => String(pid) === asked).map(({ program }) => program)
        : [
            '   88 /Applications/Other.app/Contents/MacOS/Live',
            ...this.running.map(({ pid, program }) => ` ${pid} ${program}`),
          ],
    )
  }

  private askToClose(live: InstalledLive | undefined): void {
    this.closeRequests++
    if (live && !this.boxOpen) this.computer.clock.after(QUIT_MS, () => void live.quit())
  }

  /** Undefined for a program that isn't one of this system's. */
  private runProgram(program: string, args: string[]): Exit | undefined {
    if (program === POWERSHELL) return this.runPlayerSetup(args.at(-1)!)
    if (program === this.computer.env.KESTRIN_TAKES_EXE) return this.runTakeReader(args)
    const inApp = (app: string) =>
      this.lives.find((live) => live.program.includes(`${app}/Contents`))
    if (program === 'osascript') {
      this.askToClose(inApp(`/${/^quit app "(.*)"$/.exec(args[1]!)?.[1]}.app`))
      return {}
    }
    const live =
      program === 'open' ? inApp(args[1]!) : this.lives.find((known) => known.program === program)
    if (!live) return undefined
    const set = args[program === 'open' ? 2 : 0]
    this.computer.clock.after(1000, () => {
      if (live.pid === undefined) void live.start(++this.lastPid, set)
      else if (set) this.computer.live.openFor(set)
    })
    return {}
  }

  private runTakeReader([request, asked]: string[]): Exit {
    const live = this.running.find(({ pid }) => String(pid) === asked)
    if (request === 'close') this.askToClose(live)
    const answer = { ok: true, main: !!live, enabled: !this.boxOpen, asked: request === 'close' }
    return { stdout: `${JSON.stringify(answer)}\n` }
  }

  private runPlayerSetup(script: string): Exit {
    this.playerSetupRuns++
    if (this.playerSetup.code) return this.playerSetup
    const args = /Arguments = '((?:[^']|'')*)';/.exec(script)?.[1]?.replaceAll("''", "'")
    const source = /^install "(.*)"$/.exec(args ?? '')?.[1]
    if (!source && args !== 'uninstall') return { code: 100_000 }
    const name = 'Vantoro Player.vst3'
    const bundle = join(this.computer.env.CommonProgramW6432!, 'VST3', name)
    if (source) cpSync(source, join(bundle, 'Contents', 'x86_64-win', name))
    else rmSync(bundle, { recursive: true, force: true })
    return {}
  }

  private childProcess({ code = 0, stdout, stderr }: Exit) {
    const streams = { stdout: new PassThrough().end(stdout), stderr: new PassThrough().end(stderr) }
    const child = Object.assign(new EventEmitter(), streams, { unref() {}, kill() {} })
    this.computer.clock.after(1, () => child.emit('spawn'))
    this.computer.clock.after(20, () => child.emit('close', code))
    return child
  }
}

/** One computer, on which no Live is installed yet. */
export async function workstation(
  test: Parameters<typeof simulation>[0],
  platform: (typeof SYSTEMS)[number],
  options: SimComputerOptions = {},
) {
  const sim = await simulation(test, { computers: { ann: { ...options, platform, live: false } } })
  return { sim, clock: sim.clock, computer: sim.ann, station: new Workstation(sim.ann) }
}
