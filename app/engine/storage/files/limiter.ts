// Limits concurrent transfers, smallest first: a kick drum needn't wait for an hour of vocals. What nobody wants
// any more, such as a deleted take, gives way to all others.

/** How many may be finishing besides the active ones; each holds a file open. */
const MOST_ENDING = 9

interface Waiting {
  slot: Slot
  size: number
  begin: () => void
}

export class Limiter {
  /** Jobs that have transferred all their bytes. */
  ending = 0
  private readonly max: number
  private readonly running = new Set<Slot>()
  /** Begun, but nothing moves yet: another may use the slot. */
  private readonly lent = new Set<Slot>()
  /** The smallest first; equal ones as they came. */
  private readonly waiting: Waiting[] = []

  constructor(max: number) {
    this.max = max
  }

  /** Others wait for a slot. */
  get crowded(): boolean {
    return this.waiting.length > 0
  }

  /** The jobs that haven't ended, those that wait for a slot included. */
  get left(): number {
    return this.waiting.length + this.running.size + this.lent.size + this.ending
  }

  async run<T>(size: number, job: () => Promise<T>): Promise<T> {
    const slot = new Slot(this, size)
    await slot.take()
    try {
      return await job()
    } finally {
      slot.leave()
    }
  }

  enter(slot: Slot, size: number): Promise<void> {
    return new Promise((begin) => {
      const before = this.waiting.findLastIndex((other) => other.size <= size)
      this.waiting.splice(before + 1, 0, { slot, size, begin })
      this.fill()
    })
  }

  leave(slot: Slot, lends = false): void {
    this.running.delete(slot)
    if (lends) this.lent.add(slot)
    this.fill()
  }

  /** It no longer comes back for the slot that it lent, or takes one now. */
  forget(slot: Slot): void {
    this.lent.delete(slot)
  }

  fill(): void {
    while (this.running.size < this.max) {
      const next = this.waiting.findIndex(({ slot }) => !this.givesWay(slot))
      if (next < 0) return
      const [{ slot, begin }] = this.waiting.splice(next, 1) as [Waiting]
      this.running.add(slot)
      begin()
    }
  }

  givesWay(slot: Slot): boolean {
    if (slot.isWanted()) return false
    const others = [...this.running, ...this.lent, ...this.waiting.map((other) => other.slot)]
    return others.some((other) => other.isWanted())
  }
}

/** One transfer's slot, which it may release early and acquire again. */
export class Slot {
  readonly isWanted: () => boolean
  private readonly limiter: Limiter
  private readonly size: number
  private state: 'out' | 'in' | 'ending' = 'out'

  constructor(limiter: Limiter, size: number, isWanted: () => boolean = () => true) {
    this.limiter = limiter
    this.size = size
    this.isWanted = isWanted
  }

  /** `next` skips the queue: it has begun already. */
  async take({ next = false } = {}): Promise<void> {
    if (this.state === 'in') return
    this.leave()
    await this.limiter.enter(this, next ? -1 : this.size)
    this.state = 'in'
  }

  /** True once others go first: the transfer must end its attempt, and wait for its next turn. */
  givesWay(): boolean {
    // Undo may have brought back what waits.
    this.limiter.fill()
    if (this.state !== 'in' || !this.limiter.givesWay(this)) return false
    this.leave()
    return true
  }

  /** All bytes are transferred. Flushing them takes time: the next transfer may begin meanwhile. */
  end(): void {
    if (this.state !== 'in' || this.limiter.ending >= MOST_ENDING) return
    this.limiter.leave(this)
    this.limiter.ending++
    this.state = 'ending'
  }

  /** Until `take`, another transfer may use it. */
  lend(): void {
    if (this.state !== 'in') return
    this.limiter.leave(this, true)
    this.state = 'out'
  }

  leave(): void {
    this.limiter.forget(this)
    if (this.state === 'in') this.limiter.leave(this)
    if (this.state === 'ending') this.limiter.ending--
    this.state = 'out'
  }
}
