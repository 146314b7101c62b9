// Pings Live and tells when it stops answering. A Live that shows a dialog waits, and isn't busy.
import type { Cancel, Clock, Logger } from '@vantoro/core'
import type { LiveBridge } from '../../live/index.ts'

const LOOK_MS = 500
const LIVE_PING_MS = 2000
const LIVE_BUSY_MS = 4000
const PING_TIMEOUT_MS = 600_000

export interface BusyWatchOptions {
  bridge: Pick<LiveBridge, 'connected' | 'request' | 'liveWaits' | 'waitingOn'>
  clock: Clock
  log: Logger
  changed(since: number | null): void
}

export class BusyWatch {
  /** When the ping was sent that Live has left unanswered for too long. */
  since: number | null = null
  private readonly options: BusyWatchOptions
  private ping: { sentAt: number } | null = null
  private pingedAt = -Infinity
  private timer: Cancel | undefined

  constructor(options: BusyWatchOptions) {
    this.options = options
  }

  start(): void {
    this.timer = this.options.clock.every(LOOK_MS, () => this.look(), true)
  }

  stop(): void {
    this.timer?.()
    this.ping = null
  }

  private look(): void {
    const { bridge, clock } = this.options
    const waited = clock.monotonic() - this.pingedAt
    if (!bridge.connected) {
      this.ping = null
      this.setBusy(null)
    } else if (!this.ping) {
      if (waited >= LIVE_PING_MS) void this.sendPing()
    } else if (waited >= LIVE_BUSY_MS && !bridge.liveWaits()) this.setBusy(this.ping.sentAt)
  }

  private async sendPing(): Promise<void> {
    const { bridge, clock } = this.options
    const ping = (this.ping = { sentAt: clock.now() })
    this.pingedAt = clock.monotonic()
    const answer = await bridge.request({ t: 'ping' }, PING_TIMEOUT_MS).catch(() => null)
    if (this.ping !== ping) return
    this.ping = null
    if (answer) this.setBusy(null)
  }

  private setBusy(since: number | null): void {
    const { bridge, clock, log } = this.options
    const before = this.since
    if ((before === null) === (since === null)) return
    this.since = since
    if (before === null)
      log.warn("Live doesn't answer (busy)", { since, asked: bridge.waitingOn() })
    else log.info('Live answers again', { afterMs: clock.now() - before })
    this.options.changed(since)
  }
}
