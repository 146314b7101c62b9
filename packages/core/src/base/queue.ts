// Runs steps one at a time, in the order in which they were queued.

export class Queue {
  private last: Promise<unknown> = Promise.resolve()

  /** A step that fails doesn't hold up the next. */
  run<T>(step: () => Promise<T> | T): Promise<T> {
    const result = this.last.then(step)
    this.last = result.catch(() => {})
    return result
  }

  /** Resolves when the steps queued so far have ended, however they did. */
  async idle(): Promise<void> {
    await this.last
  }
}
