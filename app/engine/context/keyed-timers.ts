// At most one timer for each key, and one call to cancel them all.
import type { Cancel, Clock } from '@vantoro/core'

export class KeyedTimers<Key = string> {
  private readonly clock: Clock
  private readonly timers = new Map<Key, Cancel>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  has(key: Key): boolean {
    return this.timers.has(key)
  }

  keys(): Key[] {
    return [...this.timers.keys()]
  }

  /** Replaces the key's timer. It doesn't keep the process alive. */
  set(key: Key, ms: number, run: () => void): void {
    this.cancel(key)
    const fire = (): void => {
      this.timers.delete(key)
      run()
    }
    this.timers.set(key, this.clock.after(ms, fire, true))
  }

  cancel(key: Key): void {
    this.timers.get(key)?.()
    this.timers.delete(key)
  }

  clear(): void {
    for (const cancel of this.timers.values()) cancel()
    this.timers.clear()
  }
}
