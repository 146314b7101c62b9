// What went with something that was deleted, though no step holds it: it comes back with the rest.
import { hasPoints } from '@vantoro/core'
import type { CreateOp, DocChange, DocOp, SyncChange } from '@vantoro/core'
import { LackedObjects } from './lacked-objects.ts'
import { LateWork } from './late-work.ts'
import { editDeleted } from './moved-time.ts'
import type { UndoScope } from './scope.ts'
import type { StepRecorder } from './step-recorder.ts'

export class LostWork {
  /** What others did in something that the person had just deleted. */
  readonly theirs = new LateWork()
  /** What the person did in something that a collaborator had just deleted. */
  readonly own = new LateWork()
  readonly lacked = new LackedObjects()

  private readonly scope: UndoScope
  private readonly recorder: StepRecorder

  constructor(scope: UndoScope, recorder: StepRecorder) {
    this.scope = scope
    this.recorder = recorder
  }

  /** What the person has just deleted and brought back will lack them in the session: so they follow it there. */
  noteOthers(ops: readonly DocOp[]): void {
    const { ctx, lists } = this.scope
    const { client } = ctx
    const { doc, confirmedDoc } = client
    const edits = client.unconfirmedEdits()
    // What others have brought back meanwhile still goes with the person's delete.
    const made = new Set(edits.flatMap(({ op, id }) => (op === 'create' ? id : [])))
    const emptied = new Set(
      edits.flatMap(({ op, id }) => {
        const back = op === 'delete' && made.has(id) && doc.get(id)
        // Automation that is drawn anew has its former id.
        return back && !hasPoints(back.type) ? [...confirmedDoc.deletionEffects(id).deleted] : []
      }),
    )
    for (const op of ops)
      if (op.op !== 'delete' && emptied.has(op.id) && doc.has(op.id)) client.submitLate(op)
    const lost = ops.filter(({ op, id }) => op !== 'delete' && !doc.has(id))
    if (lost.length === 0) return
    lists.live?.placeAll()
    this.theirs.note(editDeleted([...lists.redo, ...lists.undo], lost), doc)
  }

  follow(event: SyncChange): void {
    const { changes } = event
    const isEdit = event.origin === 'local' && event.kind === 'edit'
    // An Undo has brought back what the work was in.
    if (event.origin === 'remote') this.recorder.applySoon(this.own.take(changes), null)
    // The session may have refused what came back with an Undo, which is done again now.
    if (isEdit)
      for (const work of [this.theirs, this.own]) this.recorder.applySoon(work.take(changes))
    for (const work of [this.own, this.theirs, this.lacked]) work.forget(changes)
    if (isEdit) this.bringBackLacked(changes)
  }

  /** Live's own Undo may have brought back what they were in, also while this history is off. */
  private bringBackLacked(changes: readonly DocChange[]): void {
    const { ctx, workers } = this.scope
    const inside = (): CreateOp[] => this.lacked.inside(changes, ctx.client.doc)
    if (inside().length === 0) return
    // Once everyone has heard of this change, and unless the same undo brings them back.
    queueMicrotask(() => {
      const ops = inside()
      if (ops.length > 0) workers.gate.applyEdits(ops)
    })
  }
}
