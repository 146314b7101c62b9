// Whether this copy of the app may talk to Live: it takes the app lock, offers to take it over from
// another copy, and lets go of Live when another one does so.
import { Queue, capitalize, messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import type { LiveWatcher } from '../live/live-watcher.ts'
import type { SessionRunner } from '../running/session-runner.ts'
import { AppBusyError, AppLock, heldSince } from './app-lock.ts'
import type { LockRecord } from './lock-holder.ts'

const RETRY_MS = 5000

export interface LiveAccessDeps {
  watcher: Pick<LiveWatcher, 'allow' | 'forbid'>
  runner: Pick<SessionRunner, 'leave'>
}

export class LiveAccess implements Flow {
  readonly calls: CallTable = { 'live.takeover': () => this.takeLock(true) }
  readonly onStart = { live: () => this.takeLock(false) }
  readonly onStop = {
    timers: () => this.cancelRetry?.(),
    lock: () => this.inTurn(() => this.release()),
  }

  private readonly ctx: ServiceContext
  private readonly deps: LiveAccessDeps
  private lock: AppLock | undefined
  private cancelRetry: Cancel | undefined
  private reported: string | undefined
  private readonly changes = new Queue()

  constructor(ctx: ServiceContext, deps: LiveAccessDeps) {
    this.ctx = ctx
    this.deps = deps
  }

  beforePublish(): void {
    this.reportLive()
  }

  private takeLock(takeover: boolean): Promise<void> {
    return this.inTurn(async () => {
      const { computer, options, store } = this.ctx
      if (this.lock || this.ctx.stopping) return
      this.cancelRetry?.()
      try {
        const onStop = (reason: string): void => void this.inTurn(() => this.lostLive(reason))
        if (options.lock !== false)
          this.lock = await AppLock.acquire('desktop', { computer, takeover, onStop })
      } catch (error) {
        if (error instanceof AppBusyError) return this.showTaken(error.holder)
        // Also at the start, which fails: without the lock, Live would never be looked for.
        this.retryLater()
        throw error
      }
      store.removeNotices(({ action }) => action?.command === 'live.takeover')
      this.reportLive()
      // Only now: without the lock, the session may be running in another copy of the app.
      await this.ctx.hooks.resume.takeResume()
      this.deps.watcher.allow()
    })
  }

  /** Two overlapping attempts of one process would take each other's lock for a stale one. */
  private inTurn(change: () => Promise<void>): Promise<void> {
    return this.changes.run(change)
  }

  private showTaken(holder: LockRecord): void {
    const [command, since] = [`\`${holder.command}\``, heldSince(holder)]
    this.ctx.live.taken(
      `Vantoro is running in a terminal (${command}, since ${since}). Stop it there, or take over.`,
    )
    this.ctx.store.notice({
      level: 'warning',
      title: 'Another Vantoro is connected to Live',
      body: `${command} runs in a terminal since ${since}. Stop it there with Ctrl+C, or take over from here.`,
      action: { label: 'Take over', command: 'live.takeover' },
    })
    this.retryLater()
  }

  private retryLater(): void {
    const { computer, log, stopping } = this.ctx
    const failed = (error: unknown) =>
      log.warn("couldn't take the app lock", { error: messageOf(error) })
    const retry = (): void => void this.takeLock(false).catch(failed)
    if (!stopping) this.cancelRetry = computer.clock.after(RETRY_MS, retry, true)
  }

  private async lostLive(reason: string): Promise<void> {
    if (!this.lock) return
    this.deps.watcher.forbid()
    // Before the session is left, so that no other one starts meanwhile.
    this.ctx.live.taken(`${capitalize(reason)}.`)
    await this.deps.runner.leave()
    await this.release()
    this.ctx.store.notice({
      level: 'warning',
      title: 'Another Vantoro took over Live',
      body: 'This app stopped talking to Live so the other one could.',
      action: { label: 'Take it back', command: 'live.takeover' },
    })
  }

  private async release(): Promise<void> {
    const { lock } = this
    this.lock = this.reported = undefined
    await lock?.release()
  }

  private reportLive(): void {
    const { status, version, set } = this.ctx.state.live
    const live =
      status === 'connected' ? { connected: true, version, set: set?.name } : { connected: false }
    const key = JSON.stringify(live)
    if (!this.lock || key === this.reported) return
    this.reported = key
    this.lock.report({ live })
  }
}
