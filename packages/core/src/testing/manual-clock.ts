// A clock that stands still until a test moves it. Timers fire in the order of their times.
import type { Cancel, Clock } from '../base/index.ts'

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

export class ManualClock implements Clock {
  private elapsed = 0
  private made = 0
  private readonly timers = new Set<Timer>()
  private wall: number

  constructor(wall = Date.UTC(2026, 0, 1)) {
    this.wall = wall
  }

  now(): number {
    return this.wall + this.elapsed
  }

  monotonic(): number {
    return this.elapsed
  }

  after(ms: number, run: () => void): Cancel {
    return this.add({ at: this.elapsed + Math.max(0, ms), made: this.made++, every: null, run })
  }

  every(ms: number, run: () => void): Cancel {
    const every = Math.max(1, ms)
    return this.add({ at: this.elapsed + every, made: this.made++, every, run })
  }

  /** How many timers wait: 0 once everything is stopped. */
  get pending(): number {
    return this.timers.size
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

  /** Like `run`, but pending promises settle before the next one fires. */
  async runAsync(time: number | string): Promise<void> {
    const end = this.elapsed + duration(time)
    await settled()
    while (this.fireNext(end)) await settled()
    this.elapsed = end
  }

  private add(timer: Timer): Cancel {
    this.timers.add(timer)
    return () => this.timers.delete(timer)
  }

  private fireNext(end: number): boolean {
    let next: Timer | null = null
    for (const timer of this.timers) {
      if (timer.at > end) continue
      if (!next || timer.at < next.at || (timer.at === next.at && timer.made < next.made)) {
        next = timer
      }
    }
    if (!next) return false
    this.elapsed = Math.max(this.elapsed, next.at)
    if (next.every === null) this.timers.delete(next)
    else {
      next.at += next.every
      next.made = this.made++
    }
    next.run()
    return true
  }
}

const settled = (): Promise<void> => new Promise((resolve) => setImmediate(resolve))
