// Operations that the person sees but that are never sent, such as their own side of a conflict while
// it is undecided. Each list is held under an id, as a rule the conflict record's.
import { claimedKeys } from '../document/index.ts'
import type { Doc, DocOp } from '../document/index.ts'
import { madeBy, onlyRefers } from '../merge/index.ts'

export type HeldPreview = readonly [id: string, ops: DocOp[]]

export class HeldPreviews {
  /** Conflict records that the session had no space for: their previews stay here. */
  readonly unrecorded = new Set<string>()
  private readonly lists = new Map<string, DocOp[]>()

  get isEmpty(): boolean {
    return this.lists.size === 0
  }

  ids(): string[] {
    return [...this.lists.keys()]
  }

  get(id: string): DocOp[] | undefined {
    return this.lists.get(id)
  }

  set(id: string, ops: DocOp[]): void {
    this.lists.set(id, ops)
  }

  /** Whether something was held under the id. */
  delete(id: string): boolean {
    this.unrecorded.delete(id)
    return this.lists.delete(id)
  }

  ops(): DocOp[] {
    return [...this.lists.values()].flat()
  }

  entries(): [string, DocOp[]][] {
    return [...this.lists]
  }

  /** The previews that an operation would write into, in the order they were held. */
  touchedBy(op: DocOp, doc: Doc): string[] {
    const above = new Set<string>()
    let node = doc.get(op.op === 'create' ? op.parent : op.id)
    while (node && !above.has(node.id)) {
      above.add(node.id)
      node = node.parent === null ? undefined : doc.get(node.parent)
    }
    // A clip needs its scene as it needs its track.
    const placed = op.op === 'create' ? op : doc.get(op.id)
    const moved = op.op === 'set' ? op : undefined
    const scene = moved?.props['scene'] ?? placed?.props['scene']
    if (typeof scene === 'string') above.add(scene)
    const claims = new Set(claimedKeys(op))
    const touches = (held: DocOp, _: number, ops: DocOp[]): boolean =>
      (held.op === 'create' && above.has(held.id)) ||
      (held.id === op.id &&
        ((op.op === 'delete' && !onlyRefers(held, madeBy(ops))) ||
          held.op === 'delete' ||
          claimedKeys(held).some((key) => claims.has(key))))
    return this.entries()
      .filter(([, ops]) => ops.some(touches))
      .map(([id]) => id)
  }
}
