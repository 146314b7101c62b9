// Live does one thing after another. While a dialog holds it up, or it hangs, everything waits: what it
// was asked and what it would tell; afterwards all of it happens in order.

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

  /** Holds Live up until the returned function is called. */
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
