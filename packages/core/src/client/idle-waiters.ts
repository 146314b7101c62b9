// Promises that resolve when nothing is unsent any more.
import type { Clock } from '../base/index.ts'

export class IdleWaiters {
  private readonly clock: Clock
  private readonly waiting = new Set<() => void>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  /**
   * Doesn't look whether anything is unsent: a wait begun when all has been sent ends only at the
   * next `release`, or rejects after `timeoutMs`.
   */
  wait(timeoutMs: number): Promise<void> {
    return new Promise((resolve, reject) => {
      const done = (): void => {
        stopTimer()
        resolve()
      }
      const stopTimer = this.clock.after(timeoutMs, () => {
        this.waiting.delete(done)
        reject(new Error(`sync did not settle within ${timeoutMs} ms`))
      })
      this.waiting.add(done)
    })
  }

  release(): void {
    // Copied first, because `clear` empties the set before the loop resolves the promises.
    const waiting = [...this.waiting]
    this.waiting.clear()
    for (const done of waiting) done()
  }
}
