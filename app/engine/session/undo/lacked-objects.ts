// What Live hadn't when it was deleted, such as a plug-in that isn't installed. Live's own Undo brings
// back what they were in, but none of them.
import { createOpOf, inCreationOrder } from '@vantoro/core'
import type { CreateOp, Doc, DocChange } from '@vantoro/core'

export class LackedObjects {
  private readonly creates = new Map<string, CreateOp>()

  note(ids: readonly string[], doc: Doc): void {
    const nodes = ids.flatMap((id) => doc.get(id) ?? [])
    for (const node of inCreationOrder(doc, nodes)) this.creates.set(node.id, createOpOf(node))
  }

  has(id: string): boolean {
    return this.creates.has(id)
  }

  /** Those that belong to what `changes` created, and aren't in the document. */
  inside(changes: readonly DocChange[], doc: Doc): CreateOp[] {
    if (this.creates.size === 0) return []
    const made = new Set(changes.flatMap((one) => (one.kind === 'create' ? one.node.id : [])))
    return [...this.creates.values()].filter(({ id, parent }) => {
      const isNext = made.has(parent) && !doc.has(id)
      if (isNext) made.add(id)
      return isNext
    })
  }

  /** They are back. If somebody deletes them later, the next Undo of a track must not bring them again. */
  forget(changes: readonly DocChange[]): void {
    for (const one of changes) if (one.kind === 'create') this.creates.delete(one.node.id)
  }

  clear(): void {
    this.creates.clear()
  }
}
