// A clock that stands still until a test moves it. Timers fire in the order of their times.
import type { Cancel, Clock } from '../base/index.ts'
import { ioAtRest, watchThreadPool } from './io-at-rest.ts'

interface Timer {
  at: number
  made: number
  every: number | null
  run: () => void
}

const UNITS: Record<string, number> = { ms: 1, s: 1000, min: 60_000, h: 3_600_000 }

/** 250, "250 ms", "30 s", "5 min" or "2 h" in milliseconds. */
export function duration(time: number | string): number {
  if (typeof time === 'number') return time
  const [amount, unit] = time.split(' ')
  const factor = UNITS[unit ?? '']
  if (factor === undefined) throw new Error(`not a duration: "${time}"`)
  return Number(amount) * factor
}

/** A shorter wait would be lost in rounding: whoever waits for the rest of some time would do so for ever. */
const SHORTEST_MS = 0.001

export class ManualClock implements Clock {
  private elapsed = 0
  private made = 0
  /** The next one last. */
  private readonly timers: Timer[] = []
  private wall: number

  constructor(wall = Date.UTC(2026, 0, 1)) {
    this.wall = wall
    watchThreadPool()
  }

  now(): number {
    return this.wall + this.elapsed
  }

  monotonic(): number {
    return this.elapsed
  }

  after(ms: number, run: () => void): Cancel {
    const wait = ms > 0 ? Math.max(ms, SHORTEST_MS) : 0
    return this.add({ at: this.elapsed + wait, made: this.made++, every: null, run })
  }

  every(ms: number, run: () => void): Cancel {
    const every = Math.max(1, ms)
    return this.add({ at: this.elapsed + every, made: this.made++, every, run })
  }

  /** How many timers wait: 0 once everything is stopped. */
  get pending(): number {
    return this.timers.length
  }

  /** Sets the computer's clock, which timers don't notice. */
  setWall(now: number): void {
    this.wall = now - this.elapsed
  }

  /** Lets time pass and fires what falls due. */
  run(time: number | string): void {
    const end = this.elapsed + duration(time)
    while (this.fireNext(end)) {
      // Each timer may set others that fall due as well.
    }
    this.elapsed = end
  }

  /** Like `run`, but promises settle and real I/O ends before the next timer fires: both take no time. */
  async runAsync(time: number | string): Promise<void> {
    await this.runWhile(() => true, time)
  }

  /** Lets time pass until the condition holds; throws when it doesn't within `limit`. */
  async until(condition: () => unknown, limit: number | string = '10 min'): Promise<void> {
    await this.runWhile(() => !condition(), limit)
    if (!condition()) throw new Error(`not so after ${limit}: ${String(condition)}`)
  }

  /** Lets time pass until the promise settles, and gives its outcome. */
  async finish<T>(work: Promise<T>, limit: number | string = '10 min'): Promise<T> {
    let settled = false
    const markSettled = (): boolean => (settled = true)
    work.then(markSettled, markSettled)
    await this.runWhile(() => !settled, limit)
    if (!settled) throw new Error(`a promise hasn't settled after ${limit}`)
    return work
  }

  private async runWhile(goOn: () => boolean, time: number | string): Promise<void> {
    const end = this.elapsed + duration(time)
    do {
      await ioAtRest()
      if (!goOn()) return
    } while (this.fireNext(end))
    this.elapsed = Math.max(this.elapsed, end)
  }

  private add(timer: Timer): Cancel {
    this.timers.splice(this.placeOf(timer), 0, timer)
    return () => {
      const at = this.placeOf(timer)
      if (this.timers[at] === timer) this.timers.splice(at, 1)
    }
  }

  /** How many timers fire after this one. */
  private placeOf({ at, made }: Timer): number {
    let [low, high] = [0, this.timers.length]
    while (low < high) {
      const middle = (low + high) >>> 1
      const other = this.timers[middle]!
      if (other.at > at || (other.at === at && other.made > made)) low = middle + 1
      else high = middle
    }
    return low
  }

  private fireNext(end: number): boolean {
    const next = this.timers.at(-1)
    if (!next || next.at > end) return false
    this.timers.pop()
    this.elapsed = Math.max(this.elapsed, next.at)
    if (next.every !== null) {
      next.at += next.every
      next.made = this.made++
      this.add(next)
    }
    next.run()
    return true
  }
}
