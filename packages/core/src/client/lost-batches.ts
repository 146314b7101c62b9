// A relay may come back with older data: after a power cut, or when a copy of its data was put back. Whoever
// was in the session still has what it lost, and merges that like offline work. What the session has beyond
// it they had deleted, unless others have worked since the data came back. Only the session's last batch tells,
// so it is asked for before the whole session is loaded.
import type { WelcomeMessage } from '../protocol/index.ts'

export class LostBatches {
  /** Of the session as it came back. */
  private last: { seq: number; isNew: boolean | undefined } | undefined

  get isAsking(): boolean {
    return this.last !== undefined
  }

  /** The number after which the next hello asks for the missed batches. */
  get asksAfter(): number | undefined {
    return this.last && this.last.isNew === undefined ? this.last.seq - 1 : undefined
  }

  /** Others have worked past this client's number since the data came back: their batches don't follow what is here. */
  noteOvertaken(seq: number): void {
    this.last = { seq, isNew: true }
  }

  /**
   * Whether others have worked since the data came back; null while that is being asked for. `seenAt`: when
   * this client last saw the session, in the relay's time.
   */
  othersWorked({ seq, catchup }: WelcomeMessage, seenAt: number): boolean | null {
    const { last } = this
    if (!last) {
      // Nobody has ever written in an empty session.
      this.last = { seq, isNew: seq === 0 ? false : undefined }
      return seq === 0 ? false : null
    }
    const newest = catchup?.at(-1)
    if (newest) {
      last.isNew = newest.at > seenAt
      last.seq = seq
      return null
    }
    this.last = undefined
    return last.isNew !== false || seq !== last.seq
  }
}
