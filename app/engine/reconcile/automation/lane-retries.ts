// When a lane that Live refused is tried again, by its id in the document.
import type { Clock } from '@vantoro/core'
import { KeyedTimers } from '../../context/index.ts'

const RETRIES = 3
const LATE_RETRIES = 40
/** A block ends this much before its timer, so that the timer finds the lane free. */
const TIMER_SLACK_MS = 20

export interface RetryOptions {
  clock: Clock
  retryMs: number
  lateRetryMs: number
  /** A lane may be tried again. */
  due(): void
}

interface Unplaced {
  count: number
  why: string | null
  reported: boolean
}

export class LaneRetries {
  private readonly options: RetryOptions
  private readonly timers: KeyedTimers
  private readonly failures = new Map<string, { tries: number; blockedUntil: number }>()
  private readonly unplaced = new Map<string, Unplaced>()

  constructor(options: RetryOptions) {
    this.options = options
    this.timers = new KeyedTimers(options.clock)
  }

  get unplacedCount(): number {
    return this.unplaced.size
  }

  isBlocked(id: string): boolean {
    const failure = this.failures.get(id)
    return failure !== undefined && failure.blockedUntil > this.options.clock.monotonic()
  }

  retryLater(id: string): void {
    const { clock, retryMs, lateRetryMs } = this.options
    const tries = this.failures.get(id)?.tries ?? 0
    const delay = tries < RETRIES ? retryMs * 2 ** tries : lateRetryMs
    const blockedUntil = clock.monotonic() + delay - TIMER_SLACK_MS
    this.failures.set(id, { tries: tries + 1, blockedUntil })
    if (tries < RETRIES + LATE_RETRIES) this.timers.set(id, delay, () => this.options.due())
  }

  /** Live has no such parameter, perhaps only not yet. Gives the refusal before this one, and this one's number. */
  noteUnplaced(id: string, why: string | null): { count: number; formerWhy: string | null } {
    const former = this.unplaced.get(id) ?? { count: 0, why: null, reported: false }
    const count = former.count + 1
    this.unplaced.set(id, { ...former, count, why })
    return { count, formerWhy: former.why }
  }

  /** True only the first time for a lane that is still unplaced. */
  reportOnce(id: string): boolean {
    const unplaced = this.unplaced.get(id)
    if (!unplaced || unplaced.reported) return false
    return (unplaced.reported = true)
  }

  unblockUnplaced(): void {
    for (const id of this.unplaced.keys()) this.failures.delete(id)
  }

  succeeded(id: string): void {
    this.failures.delete(id)
    this.unplaced.delete(id)
  }

  stop(): void {
    this.timers.clear()
  }
}
