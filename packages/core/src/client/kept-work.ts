// A collaborator deletes a track on which this person has work that the session doesn't know yet. The
// track then stays here, as part of a held preview, until the person decides.
import type { Doc, DocOp } from '../document/index.ts'
import { keptOps } from '../merge/index.ts'
import type { BatchRecord } from '../protocol/index.ts'
import type { HeldPreviews } from './held-previews.ts'
import type { KeptWork, UnsharedWork } from './types.ts'

export interface Keeping {
  /** What the person saw before the batches. */
  doc: Doc
  /** The session after them. */
  session: Doc
  held: HeldPreviews
  /** Previews made after the batches: they have all they need. */
  upToDate: readonly string[]
  askUnshared: (() => UnsharedWork | null) | null
}

export function keepWork(batches: readonly BatchRecord[], keeping: Keeping): KeptWork[] {
  const deleting = batches.filter(({ ops }) => ops.some(({ op }) => op === 'delete'))
  if (deleting.length === 0) return []
  // Once for all of them: after a return they are thousands, and most often there is nothing to keep.
  const { versions = new Map(), objects = [] } = keeping.askUnshared?.() ?? {}
  const upToDate = new Set(keeping.upToDate)
  const isHeldUpToDate = keeping.held.ids().every((id) => upToDate.has(id))
  if (isHeldUpToDate && versions.size === 0 && objects.length === 0) return []
  return deleting.flatMap(
    (batch) => keepFrom(batch, keeping, { versions, objects }, upToDate) ?? [],
  )
}

function keepFrom(
  batch: BatchRecord,
  { doc, session, held }: Keeping,
  { versions, objects }: UnsharedWork,
  upToDate: ReadonlySet<string>,
): KeptWork | null {
  /** Each node that goes, with the delete that takes it. */
  const rootOf = new Map<string, string>()
  for (const op of batch.ops) {
    if (op.op !== 'delete') continue
    for (const id of doc.deletionEffects(op.id).deleted) {
      if (!session.has(id) && !rootOf.has(id)) rootOf.set(id, op.id)
    }
  }
  if (rootOf.size === 0) return null
  const taken = new Set(rootOf.keys())
  const rootsOf = (ops: DocOp[]): string[] => [
    ...new Set(ops.flatMap((op) => (op.op === 'create' ? (rootOf.get(op.id) ?? []) : []))),
  ]

  const extended: KeptWork['extended'] = []
  for (const [id, ops] of held.entries()) {
    const more = upToDate.has(id) ? null : keptOps(doc, ops, taken)
    if (!more) continue
    held.set(id, [...more, ...ops])
    extended.push({ id, more, roots: rootsOf(more), held: true })
  }
  for (const [id, ops] of versions) {
    const more = held.get(id) ? null : keptOps(doc, ops, taken)
    if (more) extended.push({ id, more, roots: rootsOf(more), held: false })
  }

  const made: KeptWork['made'] = []
  const heldCreates = new Set(held.ops().flatMap((op) => (op.op === 'create' ? op.id : [])))
  const hasGroup = batch.ops.some(
    ({ op, id }) => op === 'delete' && doc.get(id)?.props.kind === 'group',
  )
  for (const { target, record, withParent } of objects) {
    if (withParent && rootOf.get(target) === target && !hasGroup) continue
    if (!taken.has(target) || !doc.has(target) || held.get(record) || heldCreates.has(target)) {
      continue
    }
    const ops = keptOps(doc, [{ op: 'set', id: target, props: {} }], taken)
    if (!ops) continue
    held.set(record, ops)
    for (const op of ops) if (op.op === 'create') heldCreates.add(op.id)
    made.push({ id: record, target, ops, roots: rootsOf(ops) })
  }
  return extended.length > 0 || made.length > 0 ? { batch, extended, made } : null
}
