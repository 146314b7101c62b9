// What collaborators did in something that this person had just deleted, before the session heard of the
// delete. It went with the delete, though no step holds it: it has to come back with the rest.
import type { Doc, DocChange, DocOp } from '@vantoro/core'

const MOST_KEPT = 10_000

export class LateWork {
  private ops: DocOp[] = []

  /** Takes a collaborator's operations once the document has them. */
  note(ops: readonly DocOp[], doc: Doc): void {
    for (const op of ops) if (op.op !== 'delete' && !doc.has(op.id)) this.ops.push(op)
    if (this.ops.length > MOST_KEPT) this.ops = this.ops.slice(-MOST_KEPT)
  }

  /** Those that belong to what `ops` create again. */
  inside(ops: readonly DocOp[]): DocOp[] {
    if (this.ops.length === 0) return []
    const made = new Set(ops.flatMap(({ op, id }) => (op === 'create' ? id : [])))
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
