// An Undo may cross what others do to the same clips at that moment, and the session refuses it like any edit. Its step
// is there again then, and is taken back once they have let go.
import type { DocChange, DocOp } from '@vantoro/core'
import { idOfChange, isDoneBy } from './changes.ts'
import type { HistoryStep, Which } from './step-lists.ts'

export interface TakenBack {
  which: Which
  step: HistoryStep
  /** What takes it back, in the other list. */
  made: HistoryStep
  /** What others have done meanwhile. */
  missed: (readonly DocChange[])[]
}

export class UnansweredUndos {
  private unanswered: TakenBack[] = []

  note(which: Which, step: HistoryStep, made: HistoryStep): void {
    this.unanswered.push({ which, step, made, missed: [] })
  }

  clear(): void {
    this.unanswered = []
  }

  noteOthers(committed: readonly DocChange[]): void {
    for (const { missed } of this.unanswered) missed.push(committed)
  }

  /** Gives those that contain one of the operations, which the session has answered. */
  take(ops: readonly DocOp[]): TakenBack[] {
    if (this.unanswered.length === 0) return []
    const byId = new Map(ops.map((op) => [op.id, op]))
    const { concerned = [], others = [] } = Object.groupBy(this.unanswered, ({ made }) =>
      made.changes.some((change) => isDoneBy(byId.get(idOfChange(change)), change))
        ? 'concerned'
        : 'others',
    )
    this.unanswered = others
    return concerned
  }
}
