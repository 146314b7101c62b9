// The facts of one element: values by place, in the order in which they came. A large Set has a million,
// with places of hundreds of characters, so they are held as a tree that has each step once.
export class Facts {
  /** The place of this level, with its closing "/". */
  readonly prefix: string
  /** By the rest of the place; the key of a level below ends in "/". */
  private readonly entries = new Map<string, string | Facts>()

  constructor(prefix = '') {
    this.prefix = prefix
  }

  set(key: string, value: string): void {
    this.entries.set(key, value)
  }

  below(step: string): Facts {
    const key = `${step}/`
    const known = this.entries.get(key)
    if (known instanceof Facts) return known
    const level = new Facts(this.prefix + key)
    this.entries.set(key, level)
    return level
  }

  /** Visits each fact for which `other` has another value or none, for as long as `visit` says true. */
  everyDifference(
    other: Facts | undefined,
    visit: (place: string, own: string, others: string | null) => boolean,
  ): boolean {
    for (const [key, own] of this.entries) {
      const others = other?.entries.get(key)
      if (own === others) continue
      const goOn =
        own instanceof Facts
          ? own.everyDifference(others instanceof Facts ? others : undefined, visit)
          : visit(this.prefix + key, own, typeof others === 'string' ? others : null)
      if (!goOn) return false
    }
    return true
  }

  equals(other: Facts): boolean {
    return this.everyDifference(other, () => false) && other.everyDifference(this, () => false)
  }
}
