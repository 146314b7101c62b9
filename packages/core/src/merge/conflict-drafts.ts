// The conflicts that the steps of a merge find, grouped by node.
import type { Doc, DocOp } from '../document/index.ts'
import { createOpOf } from './recreate.ts'
import type { ConflictKind } from './types.ts'

export interface Clash {
  target: string
  kind: ConflictKind
  keys?: readonly string[]
  mine: DocOp[]
  theirs?: DocOp[]
  /** The collaborator on the other side. */
  other?: string | null
  /** The document that the label is read from. */
  where: Doc
  reason?: string
}

export interface Draft {
  readonly target: string
  readonly kind: ConflictKind
  readonly keys: Set<string>
  mine: DocOp[]
  theirs: DocOp[]
  other: string | null
  readonly where: Doc
  reason: string | null
}

/** A delete of the person's that can't be made. What it would take is read at the end of the merge. */
export function deleteClash(where: Doc, id: string): Clash {
  const node = where.get(id)!
  const theirs = node.type === 'note' ? [createOpOf(node)] : []
  return { target: id, kind: 'delete', mine: [{ op: 'delete', id }], theirs, where }
}

export class ConflictDrafts {
  private readonly drafts = new Map<string, Draft>()

  add({ target, kind, keys = [], mine, theirs = [], other = null, where, reason }: Clash): void {
    const node = where.get(target)
    if (node?.type === 'note' && node.parent !== null) {
      // A person decides about the notes of a clip, not about each of hundreds.
      target = node.parent
      kind = 'value'
      keys = ['notes']
    }
    let draft = this.get(target, kind)
    if (!draft) {
      draft = { target, kind, keys: new Set(), mine: [], theirs: [], other, where, reason: null }
      this.drafts.set(`${kind} ${target}`, draft)
    }
    for (const key of keys) draft.keys.add(key)
    for (const op of mine) draft.mine.push(op)
    for (const op of theirs) draft.theirs.push(op)
    draft.other ??= other
    draft.reason ??= reason ?? null
  }

  /** It belongs to another one's decision. */
  drop({ target, kind }: Draft): void {
    this.drafts.delete(`${kind} ${target}`)
  }

  get(target: string, kind: ConflictKind): Draft | undefined {
    return this.drafts.get(`${kind} ${target}`)
  }

  /** In the order in which they were first made. */
  all(): Iterable<Draft> {
    return this.drafts.values()
  }
}
