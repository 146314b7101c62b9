// While Live shows a dialog it can't respond. That time doesn't count toward any timeout.
import type { Clock } from '@vantoro/core'

export class DialogWait {
  private readonly clock: Clock
  private readonly onEnd: () => void
  private since: number | null = null
  private total = 0

  constructor(clock: Clock, onEnd: () => void) {
    this.clock = clock
    this.onEnd = onEnd
  }

  note(waiting: boolean): void {
    const now = this.clock.monotonic()
    if (waiting) {
      this.since ??= now
    } else if (this.since !== null) {
      this.total += now - this.since
      this.since = null
      this.onEnd()
    }
  }

  /** All of Live's waits so far, the present one included. */
  get ms(): number {
    return this.total + (this.since === null ? 0 : this.clock.monotonic() - this.since)
  }
}
