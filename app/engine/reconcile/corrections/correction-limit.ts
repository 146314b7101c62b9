// Two Lives that each adjust the other's value would correct the session back and forth for ever.
import { increment } from '../lookups.ts'

const MOST_CORRECTIONS = 3

export class CorrectionLimit {
  private readonly counts = new Map<string, number>()

  /** Counts a correction of the node's key; false when it has had enough of them. */
  spend(docId: string, key: string): boolean {
    return increment(this.counts, `${docId}\0${key}`) <= MOST_CORRECTIONS
  }
}
