// Reports to the app what changed in Live: at each tick one batch with everything since the last. While a
// request's commands are carried out, the person's own changes wait for the answer.
import type { Cancel } from '@vantoro/core'
import type { Live } from '../live.ts'
import type { LiveObject } from '../set/objects.ts'
import { UndoReports } from './undo-reports.ts'

export class ChangeReporter {
  readonly undoReports = new UndoReports()
  private timer: Cancel | null = null
  /** The UI state that was reported last. */
  private seen = 0
  private stepped = false
  private held = false
  private closed = false
  private waiting: (() => void)[] = []
  private readonly live: Live

  constructor(live: Live) {
    this.live = live
  }

  /** Something changed: it is reported at the next tick. */
  soon(): void {
    if (this.closed) this.release()
    if (this.closed || this.held) return
    this.timer ??= this.live.clock.after(this.live.options.tickMs, () => {
      this.timer = null
      this.flush()
    })
  }

  step(): void {
    this.stepped = true
    this.soon()
  }

  /** Until the returned function is called, nothing is reported. */
  hold(): () => void {
    this.flush()
    this.held = true
    return () => {
      this.held = false
      this.soon()
    }
  }

  /** Done once everything that has happened so far was reported. */
  flushed(): Promise<void> {
    return new Promise((resolve) => {
      this.waiting.push(resolve)
      this.soon()
    })
  }

  readonly isReported = (object: LiveObject, key: string): boolean =>
    this.live.reach.has(object, key) && this.live.set.hasRead(object, key)

  flush(): void {
    const { set, script } = this.live
    this.timer?.()
    this.timer = null
    const changes = set.pending.take(set.tree, this.isReported)
    const moved = set.ui.version !== this.seen
    this.seen = set.ui.version
    const changed =
      changes.upserts.length > 0 ||
      changes.deletes.length > 0 ||
      Object.keys(changes.orders).length > 0
    const hist = this.undoReports.on && (changed || moved || this.stepped)
    const report = hist ? this.undoReports.report(set.history) : null
    this.stepped = false
    if (changed || moved) {
      script.push({
        t: 'changes',
        ...changes,
        ...(moved && { focus: set.ui.focus() }),
        ...(report && { hist: report }),
      })
    } else if (report) script.push({ t: 'hist', ...report })
    this.release()
  }

  private release(): void {
    const waiting = this.waiting
    this.waiting = []
    for (const done of waiting) done()
  }

  close(): void {
    this.closed = true
    this.release()
    this.timer?.()
    this.timer = null
  }
}
