// The clock of one computer in a simulation. It follows the simulation's, but stands still while the
// computer sleeps, and can be set to another time.
import type { Cancel } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'

export class LaptopClock extends ManualClock {
  private readonly shared: ManualClock
  private ahead = 0
  /** What fell due while the computer sleeps; null when it is awake. */
  private due: (() => void)[] | null = null

  constructor(shared: ManualClock) {
    super()
    this.shared = shared
  }

  sleep(): void {
    this.due ??= []
  }

  /** All timers that fell due fire at once, as they do on a real computer. */
  wake(): void {
    const due = this.due ?? []
    this.due = null
    for (const run of due) this.shared.after(0, run)
  }

  override now = (): number => this.shared.now() + this.ahead
  override monotonic = (): number => this.shared.monotonic()
  override get pending(): number {
    return this.shared.pending
  }

  /** Sets this computer's clock alone. */
  override setWall(now: number): void {
    this.ahead = now - this.shared.now()
  }

  override after(ms: number, run: () => void): Cancel {
    let cancelled = false
    const fire = (): void => {
      if (cancelled) return
      if (this.due) this.due.push(fire)
      else run()
    }
    const cancel = this.shared.after(ms, fire)
    return () => {
      cancelled = true
      cancel()
    }
  }

  override every(ms: number, run: () => void): Cancel {
    let cancel: Cancel = () => {}
    const next = (): void => {
      cancel = this.after(Math.max(1, ms), () => {
        next()
        run()
      })
    }
    next()
    return () => cancel()
  }

  override run = (time: number | string): void => this.shared.run(time)
  override runAsync = (time: number | string): Promise<void> => this.shared.runAsync(time)
  override until = (condition: () => unknown, limit?: number | string): Promise<void> =>
    this.shared.until(condition, limit)
  override finish = <T>(work: Promise<T>, limit?: number | string): Promise<T> =>
    this.shared.finish(work, limit)
}
