// The shell on the stand-in desktop, with a clock that jumps and engines that the test plays.
import { rmSync } from 'node:fs'
import type { TestContext } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { StandInDesktop } from '../../../stand-ins/desktop/index.ts'
import type { DesktopOptions } from '../../../stand-ins/desktop/index.ts'
import { thisComputer } from '../../engine/live/index.ts'
import type { Computer } from '../../engine/live/index.ts'
import type { AppState, MessageFromEngine, MessageToEngine } from '../../engine/service/index.ts'
import { temporaryFolder } from '../../engine/temporary-folder.testing.ts'
import type { CallAnswer } from '../bridge/index.ts'
import { ShellUpdates } from '../updates/index.ts'
import type { ForkOptions, UtilityProcess } from './desktop.ts'
import { launch } from './launch.ts'
import type { LaunchOptions } from './launch.ts'
import type { SelfUpdates, UpdateHost } from './self-updates.ts'
import { appState } from './states.testing.ts'

export const OWN_PAGE = 'app://ui/index.html'

export class PlayedEngine implements UtilityProcess {
  readonly received: MessageToEngine[] = []
  readonly args: string[]
  readonly options: ForkOptions
  killed = false
  send: (message: MessageFromEngine) => void = () => {}
  exit: (code: number) => void = () => {}

  constructor(args: string[], options: ForkOptions) {
    this.args = args
    this.options = options
  }

  get calls(): Extract<MessageToEngine, { t: 'call' }>[] {
    return this.received.filter((message) => message.t === 'call')
  }

  publish(state: Partial<AppState> = {}): void {
    this.send({ t: 'state', state: appState(state) })
  }

  /** Answers the latest call. */
  answer(result?: unknown): void {
    this.send({ t: 'result', id: this.calls.at(-1)!.id, ok: true, result })
  }

  postMessage = (message: unknown): void => void this.received.push(message as MessageToEngine)
  onMessage = (listener: (message: unknown) => void): void => void (this.send = listener)
  onExit = (listener: (code: number) => void): void => void (this.exit = listener)
  onFatalError = (): void => {}
  kill = (): void => void (this.killed = true)
}

export interface Setting extends Partial<DesktopOptions>, Pick<LaunchOptions, 'files'> {
  /** For a second start, which comes after the first. */
  clock?: ManualClock
  updates?: (host: UpdateHost, desktop: StandInDesktop, computer: Computer) => SelfUpdates
  computer?: Partial<Computer>
  prepare?: (desktop: StandInDesktop) => void
}

export async function startShell(t: TestContext, setting: Setting = {}) {
  const { homeDir = temporaryFolder(t), clock = new ManualClock() } = setting
  t.after(() => {
    desktop.app.exit(0)
    // Once more: the exit writes the window's place into it.
    rmSync(homeDir, { recursive: true, force: true })
  })
  const engines: PlayedEngine[] = []
  const printed: string[] = []
  const print = (line: string): void => void printed.push(line)
  const desktop = await StandInDesktop.start({
    ...setting,
    homeDir,
    fork: (_script, args, options) => engines[engines.push(new PlayedEngine(args, options)) - 1]!,
  })
  setting.prepare?.(desktop)
  const { updates, ...options } = setting
  const computer = thisComputer({ clock, homeDir, env: {}, platform: 'linux', ...setting.computer })
  const shell = await launch({
    ...options,
    updates: (host) =>
      updates?.(host, desktop, computer) ?? new ShellUpdates(host, desktop, computer),
    desktop,
    computer,
    terminal: { info: print, warn: print, error: print },
  })
  return {
    homeDir,
    clock,
    desktop,
    system: desktop.system,
    window: desktop.pages.window!,
    shell,
    engines,
    engine: engines[0]!,
    printed,
    call: (name: unknown, params?: unknown) =>
      desktop.pages.invoke(OWN_PAGE, 'call', name, params) as Promise<CallAnswer>,
  }
}

/** Lets everything run that waits on promises only. */
export const settled = (): Promise<void> => new Promise((resolve) => setImmediate(resolve))
