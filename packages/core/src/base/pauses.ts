// Waiting on a clock, as a promise.
import type { Clock } from './clock.ts'

export const pause = (clock: Clock, ms: number): Promise<void> =>
  new Promise((resolve) => clock.after(Math.max(0, ms), resolve))

/** Waits that can be cut short, all at once. */
export class Pauses {
  private readonly clock: Clock
  private readonly running = new Set<() => void>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  wait(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const end = (): void => {
        stopTimer()
        this.running.delete(end)
        resolve()
      }
      const stopTimer = this.clock.after(ms, end)
      this.running.add(end)
    })
  }

  end(): void {
    for (const end of this.running) end()
  }
}
