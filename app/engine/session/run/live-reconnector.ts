// Connects to Live again when it went, and pairs it again, with growing pauses while that fails.
import { messageOf } from '@vantoro/core'
import type { Cancel, Clock, Logger } from '@vantoro/core'

const RETRY_FIRST_MS = 5000
const RETRY_MOST_MS = 60_000

export interface ReconnectorOptions {
  clock: Clock
  log: Logger
  connected: () => boolean
  ready: () => boolean
  /** Waits for Live; false when the session refuses the Live that came. */
  connect(): Promise<boolean>
  pair(): Promise<void>
}

export class LiveReconnector {
  private readonly options: ReconnectorOptions
  private pairings = 0
  private failures = 0
  private retry: Cancel | undefined
  private stopped = false

  constructor(options: ReconnectorOptions) {
    this.options = options
  }

  stop(): void {
    this.stopped = true
    this.cancelRetry()
  }

  reconnect(): void {
    if (!this.stopped) void this.attempt(true)
  }

  /** At the person's request; false when it can't start now. */
  pairAgain(): boolean {
    const { connected, ready, log } = this.options
    if (this.stopped || this.pairings > 0 || !connected() || ready()) return false
    log.info('pairing with Live again: its person asked to sync again')
    void this.attempt(false)
    return true
  }

  private async attempt(connectFirst: boolean): Promise<void> {
    const { options } = this
    this.pairings++
    try {
      if ((connectFirst && !(await options.connect())) || this.stopped) return
      await options.pair()
      this.failures = 0
      this.cancelRetry()
    } catch (error) {
      if (this.stopped) return
      const message = connectFirst
        ? 'could not reconnect to Live'
        : 'could not pair with Live again'
      options.log.warn(message, { error: messageOf(error) })
      this.scheduleRetry()
    } finally {
      this.pairings--
    }
  }

  private scheduleRetry(): void {
    if (this.retry) return
    const { clock, log, connected, ready } = this.options
    const run = (): void => {
      this.retry = undefined
      if (this.pairings > 0) return
      if (!connected()) return this.reconnect()
      if (ready()) return
      log.info('pairing with Live again after a failed reconnect', { failures: this.failures })
      void this.attempt(false)
    }
    this.retry = clock.after(
      Math.min(RETRY_MOST_MS, RETRY_FIRST_MS * 2 ** this.failures++),
      run,
      true,
    )
  }

  private cancelRetry(): void {
    this.retry?.()
    this.retry = undefined
  }
}
