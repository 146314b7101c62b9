// Whether Live's own Undo or Redo has taken others' work: it takes whatever came last. Only where Live tells of its
// steps can that be told from an edit, such as the deletion of a track that somebody has just added.
import type { UndoHist } from '../../live/index.ts'
import type { Which } from './step-lists.ts'

export class LivePresses {
  /** The steps, by serial, that the app has written and that Live can take back or make again. */
  private readonly written = new Set<number>()
  private before: UndoHist | undefined

  clear(): void {
    this.written.clear()
    this.before = undefined
  }

  /** To be called with each report. Gives the key that took something which the app had written. */
  take(report: UndoHist): Which | null {
    const { before, written } = this
    this.before = report
    const { top, serial, steps } = report
    if (before && steps.length > 0)
      for (const one of written) if (one > before.top) written.delete(one)
    for (const step of steps)
      if (step.kind === 'script' || step.kind === 'helper') written.add(step.serial)
    if (!before || steps.length > 0) return null
    const [from, to] = [Math.min(top, before.top), Math.max(top, before.top)]
    // A step that came and went since the last report isn't told.
    const isTaken =
      serial > before.serial || written.values().some((one) => one > from && one <= to)
    if (!isTaken) return null
    return top > before.top ? 'redo' : 'undo'
  }
}
