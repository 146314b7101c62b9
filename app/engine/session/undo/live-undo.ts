// Has Live's own Undo or Redo take a step back, where that takes back just what the person did.
import { messageOf, valuesEqual } from '@vantoro/core'
import type { UndoneStep } from '../../live/index.ts'
import { idOfChange } from './changes.ts'
import type { LostWork } from './lost-work.ts'
import type { UndoScope } from './scope.ts'
import { inverseOf, untoldOf } from './step-inverse.ts'
import { append, stepMadeFrom } from './step-lists.ts'
import type { HistoryStep, StepChange, Which } from './step-lists.ts'
import type { StepRecorder } from './step-recorder.ts'

/** Not every script reports Live's undo history after each step. */
const TOLD_MS = 500

export class LiveUndo {
  private readonly scope: UndoScope
  private readonly recorder: StepRecorder
  private readonly lost: LostWork

  constructor(scope: UndoScope, recorder: StepRecorder, lost: LostWork) {
    this.scope = scope
    this.recorder = recorder
    this.lost = lost
  }

  mayTake(which: Which, step: HistoryStep): boolean {
    const { workers, lists } = this.scope
    const report = lists.live?.report
    if (!report || report.open || step.serial === undefined || step.inferred) return false
    if (which === 'redo' && !step.live) return false
    if (step.serial !== (which === 'undo' ? report.top : report.redo)) return false
    const { ops, kept } = inverseOf(step, this.scope)
    // Where the session refused all of the step, Live's Undo would take back others' work.
    const isThere = ops.length > 0 || step.changes.length === 0
    return (
      isThere &&
      kept === 0 &&
      !ops.some(({ id }) => this.lost.lacked.has(id)) &&
      this.lost.theirs.inside(ops).length === 0 &&
      !step.changes.some(({ isUnshown, isOthers }) => isUnshown || isOthers) &&
      !workers.reconciler.awaits([...new Set(step.changes.map(idOfChange))])
    )
  }

  async take(which: Which, step: HistoryStep): Promise<UndoneStep> {
    const { recorder, scope } = this
    const { ctx, lists } = scope
    const made: HistoryStep = {
      ...stepMadeFrom(step, ctx.clock.monotonic()),
      serial: step.serial,
      live: which === 'undo' || undefined,
      ...(recorder.isUnread(step) && { isPart: true }),
    }
    const end = recorder.gather(made)
    let answer: UndoneStep = { done: false, code: 'failed' }
    try {
      answer = await this.ask(which, step.serial!)
    } catch (error) {
      ctx.log.warn("Live's own undo failed", { error: messageOf(error) })
    }
    // The history was cleared meanwhile.
    if (!end()) return answer
    if (answer.done) {
      made.text ??= answer.text
      made.undone = step.changes
      append(made, this.neverLeft(step), made.last)
      lists.replace(which, step, made)
    } else {
      const now = ctx.clock.monotonic()
      if (made.changes.length > 0) append(lists.live?.targetStep() ?? step, made.changes, now)
      ctx.log.info("Live's own undo wasn't used", { which, code: answer.code })
    }
    return answer
  }

  /** What the session has had all along: Live took it back, and has made it again before it told of that. */
  private neverLeft(step: HistoryStep): StepChange[] {
    const { doc } = this.scope.ctx.client
    return untoldOf(step).filter(({ id, key, value }) =>
      valuesEqual(doc.get(id)?.props[key], value),
    )
  }

  /** Live answers before it tells what that changed, so this ends once the document has it. */
  private ask(which: Which, serial: number): Promise<UndoneStep> {
    const { ctx, workers } = this.scope
    const { bridge, clock } = ctx
    const { promise: told, resolve } = Promise.withResolvers<void>()
    const unsubscribe = bridge.on('hist', ({ top, redo }) => {
      if (serial === (which === 'undo' ? redo : top)) resolve()
    })
    const undo = async (): Promise<UndoneStep> => {
      const answer = await bridge.undoLive(which, serial)
      const cancel = clock.after(TOLD_MS, resolve)
      if (answer.done) await told
      cancel()
      return answer
    }
    return workers.build.asPerson(undo).finally(unsubscribe)
  }
}
