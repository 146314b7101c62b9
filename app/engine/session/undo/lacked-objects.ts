// What Live hadn't when it was deleted, such as a plug-in that isn't installed. Live's own Undo brings
// back what they were in, but none of them.
import { createOpOf, inCreationOrder } from '@vantoro/core'
import type { CreateOp, Doc, DocChange, NodeType } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'

const LACKED = new Set<NodeType | undefined>(['device', 'clip', 'note'])

export class LackedObjects {
  private readonly creates = new Map<string, CreateOp>()

  /** What Live deletes now. Call it before that is read into the session. */
  note(deletes: readonly string[], { client, ids, shadow }: SyncContext): void {
    const { doc } = client
    const within = (id: string): string[] => [...doc.deletionEffects(id).deleted]
    const isLacked = (id: string): boolean =>
      LACKED.has(doc.get(id)?.type) && !shadow.has(ids.toLive(id))
    const lacked = deletes.flatMap((id) => within(ids.toDoc(id)).filter(isLacked)).flatMap(within)
    const nodes = lacked.flatMap((id) => doc.get(id) ?? [])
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
