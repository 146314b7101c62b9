// A clock for the parts of one long-lived object. Stopping it cancels every timer, also those that an
// answer still on its way would set.
import type { Cancel, Clock } from './clock.ts'

export class TimerScope implements Clock {
  private readonly clock: Clock
  private readonly pending = new Set<Cancel>()
  private closed = false

  constructor(clock: Clock) {
    this.clock = clock
  }

  get stopped(): boolean {
    return this.closed
  }

  now(): number {
    return this.clock.now()
  }

  monotonic(): number {
    return this.clock.monotonic()
  }

  after(ms: number, run: () => void, inBackground?: boolean): Cancel {
    const fire = (): void => {
      cancel()
      run()
    }
    const cancel = this.track(() => this.clock.after(ms, fire, inBackground))
    return cancel
  }

  every(ms: number, run: () => void, inBackground?: boolean): Cancel {
    return this.track(() => this.clock.every(ms, run, inBackground))
  }

  stop(): void {
    this.closed = true
    for (const cancel of this.pending) cancel()
  }

  private track(start: () => Cancel): Cancel {
    if (this.closed) return () => {}
    const end = start()
    const cancel = (): void => {
      if (this.pending.delete(cancel)) end()
    }
    this.pending.add(cancel)
    return cancel
  }
}
