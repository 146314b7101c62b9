// Live's main thread runs one job at a time. While a dialog blocks it, or it hangs, requests and
// reports wait; afterwards all of them run in order.

export class MainThread {
  private stuck = 0
  private readonly queue: (() => void)[] = []

  get waits(): boolean {
    return this.stuck > 0
  }

  run(work: () => void): void {
    // What a waiting job sends must not overtake the reports that wait behind it.
    if (this.waits || this.queue.length > 0) this.queue.push(work)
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
      while (!this.waits && this.queue.length > 0) this.queue.shift()!()
    }
  }
}
