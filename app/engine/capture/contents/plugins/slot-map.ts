/** One record of optional facts for each slot. */
export class SlotMap<Facts extends object> extends Map<string, Partial<Facts>> {
  /** The slot's record, made when it has none: for writing. */
  of(slot: string): Partial<Facts> {
    const facts = this.get(slot) ?? {}
    this.set(slot, facts)
    return facts
  }
}

/** Stands for the time of something that never happened. */
export const NEVER = -Infinity
