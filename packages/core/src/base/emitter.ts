// The base class of everything that emits events.

/** `Events` maps each event's name to its listener's arguments: `{ change: [changes: DocChange[]] }`. */
export class Emitter<Events extends Record<keyof Events, unknown[]> = Record<string, unknown[]>> {
  /** Called when a listener throws; replaced by programs that keep a log. */
  static onListenerError = (error: unknown, eventName: string): void => {
    console.error(`[kestrin] a "${eventName}" listener failed:`, error)
  }

  /** Never set: it lets a function that takes any emitter infer its events. */
  declare readonly eventTypes?: Events
  private readonly listeners = new Map<keyof Events, Set<unknown>>()

  on<E extends keyof Events>(event: E, listener: (...args: Events[E]) => void): () => void {
    let set = this.listeners.get(event)
    if (!set) this.listeners.set(event, (set = new Set()))
    set.add(listener)
    return () => this.off(event, listener)
  }

  once<E extends keyof Events>(event: E, listener: (...args: Events[E]) => void): () => void {
    const remove = this.on(event, (...args) => {
      remove()
      listener(...args)
    })
    return remove
  }

  off<E extends keyof Events>(event: E, listener: (...args: Events[E]) => void): void {
    this.listeners.get(event)?.delete(listener)
  }

  removeAllListeners(): void {
    this.listeners.clear()
  }

  emit<E extends keyof Events>(event: E, ...args: Events[E]): void {
    const set = this.listeners.get(event)
    if (!set) return
    // A copy: listeners that are added or removed meanwhile don't count for this event.
    for (const listener of Array.from(set) as ((...args: Events[E]) => void)[]) {
      try {
        listener(...args)
      } catch (error) {
        Emitter.onListenerError(error, String(event))
      }
    }
  }
}
