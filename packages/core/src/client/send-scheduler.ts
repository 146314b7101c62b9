// Schedules the sending of the outbox: shortly after the last edit, so that quick turns of a knob
// become one write, and later when the relay has rate-limited us.
import type { Cancel, Clock } from '../base/index.ts'
import type { Batch, Outbox } from './outbox.ts'

/** The pause after the relay rate-limited a batch: longer each time, as its disk may be full for hours. */
export const RATE_LIMIT_WAIT_MS = 1000
const LONGEST_WAIT_MS = 30_000

export interface SendSchedulerOptions {
  outbox: Outbox
  clock: Clock
  /** Whether batches of edits can go out now. */
  isOpen: () => boolean
  /** The point of the session that a batch was made at, where that matters. */
  baseOf: (batch: Batch) => number | undefined
  /** Sends a text; false when the connection didn't take it. */
  send: (text: string) => boolean
}

export class SendScheduler {
  private readonly options: SendSchedulerOptions
  private stopTimer: Cancel | null = null
  private notBefore = 0
  private waitMs = RATE_LIMIT_WAIT_MS

  constructor(options: SendSchedulerOptions) {
    this.options = options
  }

  /** Sends what is in the outbox after the delay, unless that is going to happen anyway. */
  schedule(delayMs: number): void {
    const { outbox, clock } = this.options
    if (this.stopTimer || outbox.isEmpty) return
    const pause = outbox.returned.length > 0 ? this.notBefore - clock.monotonic() : 0
    this.stopTimer = clock.after(Math.max(delayMs, pause), () => {
      this.stopTimer = null
      this.flush()
    })
  }

  flush(): void {
    const { outbox, clock, isOpen } = this.options
    if (!isOpen()) {
      outbox.endGesture()
      return
    }
    if (outbox.returned.length > 0) {
      // Rate-limited batches go first, and only once no later batch can be committed before them.
      if (outbox.pending.length > 0) return
      if (clock.monotonic() < this.notBefore) {
        this.schedule(0)
        return
      }
    }
    for (const batch of outbox.cut()) this.send(batch)
  }

  /** The relay rate-limited a batch. */
  pause(): void {
    const now = this.options.clock.monotonic()
    // Several that were on their way together are refused together.
    if (now < this.notBefore) return
    this.notBefore = now + this.waitMs
    this.waitMs = Math.min(2 * this.waitMs, LONGEST_WAIT_MS)
  }

  /** The relay took one. */
  taken(): void {
    this.waitMs = RATE_LIMIT_WAIT_MS
  }

  send(batch: Batch): void {
    const { baseOf, clock, send } = this.options
    const base = baseOf(batch)
    const marks =
      (batch.kind === 'sync' ? ',"sync":true' : '') + (base === undefined ? '' : `,"merge":${base}`)
    if (send(`{"t":"ops","b":"${batch.b}","ops":${batch.text}${marks}}`)) {
      batch.sentAt = clock.monotonic()
    }
  }

  stop(): void {
    this.stopTimer?.()
    this.stopTimer = null
  }
}
