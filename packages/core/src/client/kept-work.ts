// A collaborator deletes a track on which this person has work that the session doesn't know yet. The
// track then stays here, as part of a held preview, until the person decides.
import type { Doc, DocOp } from '../document/index.ts'
import { keptOps } from '../merge/index.ts'
import type { BatchRecord } from '../protocol/index.ts'
import type { HeldPreviews } from './held-previews.ts'
import type { KeptWork, UnsharedWork } from './types.ts'

export interface Keeping {
  /** What the person saw before the batch. */
  doc: Doc
  /** The session after it. */
  session: Doc
  held: HeldPreviews
  /** Previews made after the batch: they have all they need. */
  upToDate: ReadonlySet<string>
  askUnshared: (() => UnsharedWork | null) | null
}

export function keepWork(batch: BatchRecord, keeping: Keeping): KeptWork | null {
  const { doc, session, held, upToDate, askUnshared } = keeping
  if (!batch.ops.some(({ op }) => op === 'delete')) return null
  const unshared = askUnshared?.()
  const versions = unshared?.versions ?? new Map<string, DocOp[]>()
  const objects = unshared?.objects ?? []
  // After a return thousands of batches come at once, and most often every preview is new.
  const isHeldUpToDate = held.ids().every((id) => upToDate.has(id))
  if (isHeldUpToDate && versions.size === 0 && objects.length === 0) return null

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
  for (const { target, record, withParent } of objects) {
    if (withParent && rootOf.get(target) === target) continue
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
