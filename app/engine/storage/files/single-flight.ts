/** Deduplicates concurrent work: callers with the same key share one result. */
export class SingleFlight {
  private readonly running = new Map<string, Promise<unknown>>()

  run<T>(key: string, job: () => Promise<T>): Promise<T> {
    const running = this.running.get(key) as Promise<T> | undefined
    if (running) return running
    const started = job().finally(() => this.running.delete(key))
    this.running.set(key, started)
    return started
  }
}
