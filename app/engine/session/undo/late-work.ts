// What somebody did in something that somebody else had just deleted, before they heard of the delete. It went
// with the delete, though no step holds it: it has to come back with the rest.
import { hasPoints } from '@vantoro/core'
import type { Doc, DocChange, DocOp } from '@vantoro/core'

const MOST_KEPT = 10_000

export class LateWork {
  private ops: DocOp[] = []
  /** What came back since: Live tells of automation only after its track or clip. */
  private readonly back = new Set<string>()

  /** Takes the operations once the document has them, or the session has refused them. */
  note(ops: readonly DocOp[], doc: Doc): void {
    for (const op of ops) if (op.op !== 'delete' && !doc.has(op.id)) this.ops.push(op)
    if (this.ops.length > MOST_KEPT) this.ops = this.ops.slice(-MOST_KEPT)
  }

  /** Those that belong to what `ops` create again. */
  inside(ops: readonly DocOp[]): DocOp[] {
    return this.within(ops.flatMap(({ op, id }) => (op === 'create' ? id : [])))
  }

  /** Those that belong to what has just been created again. They are kept no longer. */
  take(changes: readonly DocChange[]): DocOp[] {
    if (this.ops.length === 0) {
      this.back.clear()
      return []
    }
    const nodes = changes.flatMap((change) => (change.kind === 'create' ? change.node : []))
    for (const { id, type } of nodes) if (type !== 'note') this.back.add(id)
    // Automation that is drawn anew has its former id.
    const again = nodes.filter(({ type, parent }) => !hasPoints(type) || this.back.has(parent!))
    const ops = new Set(this.within(again.map(({ id }) => id)))
    this.ops = this.ops.filter((op) => !ops.has(op))
    return [...ops]
  }

  private within(ids: readonly string[]): DocOp[] {
    if (this.ops.length === 0 || ids.length === 0) return []
    const made = new Set(ids)
    return this.ops.filter((op) => {
      if (op.op === 'create' && made.has(op.parent)) made.add(op.id)
      return made.has(op.id)
    })
  }

  /** What is in the document again, or deleted anew, is whole without them. */
  forget(changes: readonly DocChange[]): void {
    if (this.ops.length === 0) return
    const known = new Set(changes.flatMap((change) => ('node' in change ? change.node.id : [])))
    this.ops = this.ops.filter(
      (op) => !known.has(op.id) && !(op.op === 'create' && known.has(op.parent)),
    )
  }
}
