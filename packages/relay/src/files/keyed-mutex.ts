// One job at a time for each name; jobs of different names don't wait for each other.

export class KeyedMutex {
  private readonly last = new Map<string, Promise<void>>()

  async take<T>(name: string, job: () => Promise<T>): Promise<T> {
    const before = this.last.get(name)
    const { promise: over, resolve: end } = Promise.withResolvers<void>()
    this.last.set(name, over)
    await before
    try {
      return await job()
    } finally {
      if (this.last.get(name) === over) this.last.delete(name)
      end()
    }
  }
}
