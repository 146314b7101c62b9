// Work that takes long is done in short pieces, each session in its turn, so that nobody else waits for it.
import type { Clock } from '@vantoro/core'

const PIECE_MS = 5

export class LongWork {
  private readonly clock: Clock
  /** By their owner, what each has to do in its order. Whose turn it is comes first. */
  private readonly queues = new Map<object, Generator[]>()
  private isWaiting = false

  constructor(clock: Clock) {
    this.clock = clock
  }

  isBusy(owner: object): boolean {
    return this.queues.has(owner)
  }

  /** What the owner has begun is left as it is. */
  cancel(owner: object): void {
    this.queues.delete(owner)
  }

  /** What takes but a moment is done when this returns, unless something else of the owner's waits. */
  run(owner: object, work: Generator): void {
    const queue = this.queues.get(owner)
    if (queue) {
      queue.push(work)
      return
    }
    if (this.isDone(work)) return
    this.queues.set(owner, [work])
    this.goOnSoon()
  }

  private goOnSoon(): void {
    if (this.isWaiting) return
    this.isWaiting = true
    this.clock.after(0, () => {
      this.isWaiting = false
      const [next] = this.queues
      if (!next) return
      const [owner, works] = next
      if (this.isDone(works[0]!)) works.shift()
      // The work itself may have cancelled the rest.
      if (this.queues.delete(owner) && works.length > 0) this.queues.set(owner, works)
      this.goOnSoon()
    })
  }

  private isDone(work: Generator): boolean {
    const end = this.clock.monotonic() + PIECE_MS
    while (!work.next().done) if (this.clock.monotonic() > end) return false
    return true
  }
}
