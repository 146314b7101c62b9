// Limits concurrent transfers, smallest first: a kick drum needn't wait for an hour of vocals.

/** How many may be finishing besides the active ones; each holds a file open. */
const MOST_ENDING = 9

interface Waiting {
  size: number
  begin: () => void
}

export class Limiter {
  /** Jobs that have transferred all their bytes. */
  ending = 0
  private readonly max: number
  private running = 0
  /** The smallest first; equal ones as they came. */
  private readonly waiting: Waiting[] = []

  constructor(max: number) {
    this.max = max
  }

  /** Others wait for a slot. */
  get crowded(): boolean {
    return this.waiting.length > 0
  }

  async run<T>(size: number, job: () => Promise<T>): Promise<T> {
    await this.enter(size)
    try {
      return await job()
    } finally {
      this.leave()
    }
  }

  enter(size: number): Promise<void> {
    if (this.running < this.max) {
      this.running++
      return Promise.resolve()
    }
    return new Promise((begin) => {
      const before = this.waiting.findLastIndex((other) => other.size <= size)
      this.waiting.splice(before + 1, 0, { size, begin })
    })
  }

  leave(): void {
    const next = this.waiting.shift()
    if (next) next.begin()
    else this.running--
  }
}

/** One transfer's slot, which it may release early and acquire again. */
export class Slot {
  private readonly limiter: Limiter
  private readonly size: number
  private state: 'out' | 'in' | 'ending' = 'out'

  constructor(limiter: Limiter, size: number) {
    this.limiter = limiter
    this.size = size
  }

  /** `next` skips the queue: it has begun already. */
  async take({ next = false } = {}): Promise<void> {
    if (this.state === 'in') return
    this.leave()
    await this.limiter.enter(next ? -1 : this.size)
    this.state = 'in'
  }

  /** All bytes are transferred. Flushing them takes time: the next transfer may begin meanwhile. */
  end(): void {
    if (this.state !== 'in' || this.limiter.ending >= MOST_ENDING) return
    this.limiter.leave()
    this.limiter.ending++
    this.state = 'ending'
  }

  leave(): void {
    if (this.state === 'in') this.limiter.leave()
    if (this.state === 'ending') this.limiter.ending--
    this.state = 'out'
  }
}
