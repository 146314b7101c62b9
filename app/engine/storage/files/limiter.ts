// So many at once, and the small ones first: a kick drum needn't wait for an hour of vocals.

interface Waiting {
  size: number
  begin: () => void
}

export class Limiter {
  private readonly max: number
  private running = 0
  /** The smallest first; equal ones as they came. */
  private readonly waiting: Waiting[] = []

  constructor(max: number) {
    this.max = max
  }

  /** Whoever comes now has to wait. */
  get full(): boolean {
    return this.running >= this.max
  }

  place(size: number): Place {
    return new Place(this, size)
  }

  async run<T>(size: number, job: () => Promise<T>): Promise<T> {
    const place = this.place(size)
    await place.take()
    try {
      return await job()
    } finally {
      place.leave()
    }
  }

  enter(size: number): Promise<void> {
    if (!this.full) {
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

/** One job's place, which it may leave for a while and take again. */
export class Place {
  private readonly limiter: Limiter
  private readonly size: number
  taken = false

  constructor(limiter: Limiter, size: number) {
    this.limiter = limiter
    this.size = size
  }

  async take(): Promise<void> {
    if (this.taken) return
    await this.limiter.enter(this.size)
    this.taken = true
  }

  leave(): void {
    if (!this.taken) return
    this.taken = false
    this.limiter.leave()
  }
}
