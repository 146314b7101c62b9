// Asks Live to close or to open a Set, and waits until it has. What becomes of unsaved work is always
// Live's own question to the person, and no time limit but the last runs while it is shown.
import { messageOf, pause } from '@vantoro/core'
import type { Welcome } from '../../live/index.ts'
import { openInLive } from '../../sets/index.ts'
import { closeLive } from '../../setup/index.ts'
import type { ServiceContext } from '../base/index.ts'
import type { KnownLives, SwitchTarget } from '../live/known-lives.ts'
import type { LiveWatcher } from '../live/live-watcher.ts'
import type { CurrentSwitch, SwitchPlan } from './current-switch.ts'
import {
  LiveNotAsked,
  LiveNotClosed,
  LiveStillOpen,
  OpenCancelled,
  OpenTimedOut,
} from './switch-failures.ts'

const OPEN_SET_TIMEOUT_MS = 120_000
const START_LIVE_TIMEOUT_MS = 240_000
const CLOSE_LIVE_TIMEOUT_MS = 90_000
/** Times that limit: the whole wait for a Live to exit, its dialogs included. */
const CLOSE_IN_ALL = 3
const LOOK_MS = 250
/** Live closes its question and begins to open the Set within this time. */
const BEGINS_WITHIN_MS = 5000

export interface LiveControlDeps {
  switches: Pick<CurrentSwitch, 'isWanted' | 'wait'>
  lives: Pick<KnownLives, 'liveTarget'>
  watcher: Pick<LiveWatcher, 'bridge'>
}

const loosely = (path: string): string => path.replaceAll('\\', '/').normalize('NFC').toLowerCase()
const samePathLoose = (a: string, b: string): boolean => loosely(a) === loosely(b)

export class LiveControl {
  private readonly ctx: ServiceContext
  private readonly deps: LiveControlDeps

  constructor(ctx: ServiceContext, deps: LiveControlDeps) {
    this.ctx = ctx
    this.deps = deps
  }

  async closeForSwitch(
    plan: SwitchPlan,
    { pid, live: { program } }: Welcome,
    to: SwitchTarget,
  ): Promise<void> {
    const { computer, options, log } = this.ctx
    if (!pid) {
      log.warn("Live can't be asked to close: its process isn't known")
      throw new LiveNotClosed(new Error("which Live to close isn't known"))
    }
    log.info('asked Live to close, for another Live to start', { pid, program, next: to.program })
    try {
      await (options.closeLive ?? closeLive)({ pid, program }, computer)
    } catch (error) {
      log.warn("Live couldn't be asked to close", { error: messageOf(error) })
      throw new LiveNotClosed(error)
    }
    this.bringLiveForward(pid)

    const {
      closeLiveTimeoutMs: limit = CLOSE_LIVE_TIMEOUT_MS,
      liveRunning = computer.processExists,
    } = options
    const began = computer.clock.monotonic()
    const elapsed = (): number => computer.clock.monotonic() - began
    const closed = await this.until(plan, {
      done: () => !liveRunning(pid),
      counts: () => this.ctx.live.welcome?.pid === pid && !this.liveWaits(),
      over: (counted) => counted > limit || elapsed() > CLOSE_IN_ALL * limit,
    })
    if (!closed) throw new LiveStillOpen()
    log.info('Live closed', { seconds: Math.round(elapsed() / 1000) })
  }

  /** Without a running Live, one is started with the Set. */
  async open(plan: SwitchPlan, path: string, running: Welcome | null): Promise<void> {
    const { computer, options, live, log } = this.ctx
    const target = plan.to ? { program: plan.to.program } : this.deps.lives.liveTarget(running)
    log.info('asked Live to open a Set', { room: plan.session.id, path, starts: !running })
    try {
      await (options.openInLive ?? openInLive)(path, target, computer)
    } catch (error) {
      log.warn("Live couldn't be asked to open a Set", { error: messageOf(error) })
      throw new LiveNotAsked(error)
    }
    const { openSetTimeoutMs = OPEN_SET_TIMEOUT_MS, startLiveTimeoutMs = START_LIVE_TIMEOUT_MS } =
      options
    let [inFront, asked, declined] = [false, false, false]
    const opened = await this.until(plan, {
      done: () => {
        const pid = (running ?? live.welcome)?.pid
        if (pid && !inFront) this.bringLiveForward(pid)
        inFront ||= Boolean(pid)
        return samePathLoose(live.welcome?.set.path ?? '', path)
      },
      counts: () => {
        const asks = this.liveWaits()
        if (asked && !asks) void this.isIdle().then((idle) => (declined ||= idle))
        asked = asks
        return !asks
      },
      over: (counted) => declined || counted > (running ? openSetTimeoutMs : startLiveTimeoutMs),
    })
    if (!opened) throw new OpenTimedOut()
  }

  /** False when the time is over. */
  private async until(
    plan: SwitchPlan,
    wait: { done(): boolean; counts(): boolean; over(counted: number): boolean },
  ): Promise<boolean> {
    const { switches } = this.deps
    const { clock } = this.ctx.computer
    for (let counted = 0; switches.isWanted(plan);) {
      if (wait.done()) return true
      if (wait.over(counted)) return false
      const before = clock.monotonic()
      await switches.wait(LOOK_MS)
      if (wait.counts()) counted += clock.monotonic() - before
    }
    throw new OpenCancelled()
  }

  /** After its question about unsaved work: Live opens nothing, so the answer was "Cancel". */
  private async isIdle(): Promise<boolean> {
    await pause(this.ctx.computer.clock, BEGINS_WITHIN_MS)
    if (this.liveWaits()) return false
    const answer = this.deps.watcher.bridge?.ping()
    return (await answer?.catch(() => undefined)) !== undefined
  }

  private liveWaits(): boolean {
    return this.deps.watcher.bridge?.liveWaits() ?? false
  }

  private bringLiveForward(pid: number): void {
    try {
      this.ctx.options.foregroundLive?.(pid)
    } catch (error) {
      this.ctx.log.debug("couldn't bring Live to the front", { error: messageOf(error) })
    }
  }
}
