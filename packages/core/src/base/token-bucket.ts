// A rate limit, so that a flood affects only its sender.
import { type Clock, systemClock } from './clock.ts'

/** Grants `rate` tokens a second, and up to `burst` at once after a rest. */
export class TokenBucket {
  private readonly rate: number
  private readonly burst: number
  private readonly clock: Clock
  private tokens: number
  private last: number

  constructor(rate: number, burst: number, clock: Clock = systemClock) {
    this.rate = rate
    this.burst = burst
    this.clock = clock
    this.tokens = burst
    this.last = clock.monotonic()
  }

  /** Takes `n` tokens, or none when there are fewer. */
  take(n = 1): boolean {
    const now = this.clock.monotonic()
    this.tokens = Math.min(this.burst, this.tokens + ((now - this.last) / 1000) * this.rate)
    this.last = now
    if (this.tokens < n) return false
    this.tokens -= n
    return true
  }
}
