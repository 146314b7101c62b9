// The stand-ins that the person deleted or Live refused. A track's shadow track and its instrument
// Player share one key: who deleted the one doesn't get the other in its place.
import type { Clock } from '@vantoro/core'

export class Refusals {
  private readonly clock: Clock
  private readonly declined = new Set<string>()
  private readonly retrying = new Set<string>()
  private readonly holds = new Map<string, { n: number; until: number }>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  decline(key: string): void {
    this.declined.add(key)
  }

  isDeclined(key: string): boolean {
    return this.declined.has(key)
  }

  /** The person took the deletion back. */
  restore(key: string): void {
    this.declined.delete(key)
  }

  /** Live remembers a decline too, until a command says that it is asked for again. */
  retryField(key: string): { retry?: true } {
    return this.retrying.has(key) ? { retry: true } : {}
  }

  retryDeclined(): void {
    for (const key of this.declined) this.retrying.add(key)
    this.declined.clear()
  }

  isHeld(key: string): boolean {
    return this.clock.monotonic() < (this.holds.get(key)?.until ?? -Infinity)
  }

  /** `msAfter` gets the count of refusals in a row. Returns how long the hold lasts. */
  hold(key: string, msAfter: (n: number) => number, n = (this.holds.get(key)?.n ?? 0) + 1): number {
    this.holds.set(key, { n, until: this.clock.monotonic() + msAfter(n) })
    return msAfter(n)
  }

  /** Live carried the command out, unless it answered that the person declined it. */
  accepted(key: string, declined: boolean | undefined): void {
    this.holds.delete(key)
    if (declined) this.declined.add(key)
    else this.retrying.delete(key)
  }

  reset(): void {
    this.declined.clear()
    this.retrying.clear()
    this.holds.clear()
  }
}
