// Live's main thread runs one job at a time. While a dialog blocks it, or it hangs, requests and
// reports wait; afterwards all of them run in order.

export class MainThread {
  private stuck = 0
  private queue: (() => void)[] = []

  get waits(): boolean {
    return this.stuck > 0
  }

  run(work: () => void): void {
    if (this.waits) this.queue.push(work)
    else work()
  }

  /** Blocks Live until the returned function is called. */
  hold(): () => void {
    this.stuck++
    let over = false
    return () => {
      if (over) return
      over = true
      this.stuck--
      const waiting = this.queue
      this.queue = []
      for (const work of waiting) this.run(work)
    }
  }
}
