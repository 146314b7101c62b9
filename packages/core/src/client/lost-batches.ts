// A relay may come back with older data: after a power cut, or when a copy of its data was put back. Whoever
// was in the session still has what it lost, and merges that like offline work. What the session has beyond
// it they had deleted, unless others have worked on the older data. Only the session's last batch tells,
// so it is asked for before the whole session is loaded.
import { HOUR_MS } from '../base/index.ts'
import type { BatchRecord, WelcomeMessage } from '../protocol/index.ts'

/** A batch as its relay numbered and dated it. */
export type BatchDate = Pick<BatchRecord, 'seq' | 'at'>

const APART_MS = HOUR_MS
const MOST_DATES = 50

export class LostBatches {
  /** Of the batches that this client has had: the first and the last of each time of work, and some between. */
  dates: BatchDate[] = []
  /** Of the session as it came back. */
  private last: { seq: number; isNew: boolean | undefined } | undefined

  get isAsking(): boolean {
    return this.last !== undefined
  }

  /** The number after which the next hello asks for the missed batches. */
  get asksAfter(): number | undefined {
    return this.last && this.last.isNew === undefined ? this.last.seq - 1 : undefined
  }

  note({ seq, at }: BatchDate): void {
    const { dates } = this
    const before = dates.at(-2)
    // One between two that are close tells nothing more.
    if (before && at - before.at < APART_MS) dates.pop()
    if (dates.push({ seq, at }) > MOST_DATES) dates.shift()
  }

  /** Others have worked past this client's number since the data came back: their batches don't follow what is here. */
  noteOvertaken(seq: number): void {
    this.last = { seq, isNew: true }
  }

  /** Whether others have worked on the older data; null while that is being asked for. */
  othersWorked({ seq, catchup }: WelcomeMessage): boolean | null {
    const { last } = this
    if (!last) {
      // Nobody has ever written in an empty session.
      if (seq === 0) return false
      this.last = { seq, isNew: undefined }
      return null
    }
    const newest = catchup?.at(-1)
    if (newest) {
      last.isNew = !this.hasHad(newest)
      last.seq = seq
      return null
    }
    return last.isNew !== false || seq !== last.seq
  }

  /** This client has taken the session as it came back, whose numbers are of other batches. */
  startAnew(): void {
    this.last = undefined
    this.dates = []
  }

  /** Numbers and dates are in one order, unless the batch was made on another copy of the data. */
  private hasHad({ seq, at }: BatchDate): boolean {
    return this.dates.every(
      (one) => one.at === at || (one.seq !== seq && one.seq < seq === one.at < at),
    )
  }
}
