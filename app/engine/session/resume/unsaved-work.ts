// Work of the person's that was never saved, so that the Set they have opened lacks it. Not saving can be meant: it
// isn't merged. They are told of it, and can have it from a record that is decided for the session's version.
import { Doc, merge3, valuesEqual } from '@vantoro/core'
import type { DocOp } from '@vantoro/core'
import { samePoint, textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { carrierOf } from '../../return/index.ts'
import type { Conflicts, Me } from '../../return/index.ts'
import type { ResumePoint } from '../store/index.ts'
import { same } from './corrections.ts'

const WHAT = 'the work that was never saved'

/**
 * The computer died after its person had worked offline. `point`: the last of a run of Live that has ended; `resumed`:
 * that of the Set, if it was merged.
 */
export function keepUnsaved(
  { client, problem }: Pick<SyncContext, 'client' | 'problem'>,
  conflicts: Pick<Conflicts, 'recordUnsaved'>,
  point: ResumePoint,
  author: Me,
  resumed?: ResumePoint,
): void {
  if (!point.offline || client.role === 'viewer') return
  // All of it was saved. The session has some of that only later, or as it was changed at home.
  const isSaved = resumed && valuesEqual(point.pending, resumed.pending)
  if (isSaved && valuesEqual(point.live, resumed.live)) return
  const base = Doc.fromSnapshot(point.doc)
  const mine = base.clone()
  for (const op of point.pending) mine.apply(op)
  const merged = merge3(base, mine, client.doc, { author, same, samePoint, carrier: carrierOf })
  const records = new Set(merged.conflicts.map(({ id }) => id))
  const ops = [
    ...merged.ops.filter(({ id }) => !records.has(id)),
    ...merged.conflicts.flatMap((conflict) => conflict.mine),
  ]
  if (ops.length === 0) return
  conflicts.recordUnsaved(WHAT, ops, point.at)
  const message = `Live opened a Set from before your last offline work, which was never saved. Vantoro still has it: to bring it into the session, restore “${WHAT}” under Conflicts.`
  problem({ nodeId: '', code: 'unsaved', message })
}

/**
 * The person opened a Set from before their version of an open conflict, and worked on the same things there: the
 * record has that now. `former`: what stood in the records that the return opened anew.
 */
export function keepFormer(
  { client, clock, problem }: Pick<SyncContext, 'client' | 'clock' | 'problem'>,
  conflicts: Pick<Conflicts, 'recordUnsaved'>,
  { previews = {}, ids }: Pick<ResumePoint, 'previews' | 'ids'>,
  former: readonly (readonly [record: string, version: DocOp[]])[],
): void {
  const inSet = new Set(former.length > 0 ? ids.map(([, docId]) => docId) : [])
  const replaced = former.filter(([id, ops]) => {
    const wasInSet = id in previews && ops.every((op) => op.op !== 'create' || inSet.has(op.id))
    return !wasInSet && !valuesEqual(ops, client.heldOps(id))
  })
  if (replaced.length === 0) return
  const names = replaced.map(([id]) => textProp(client.doc.get(id), 'what'))
  const what = `${names.join(', ')} as it was before`
  const ops = replaced.flatMap(([, version]) => version)
  conflicts.recordUnsaved(what, ops, clock.now())
  const message = `Live opened a Set from before your version of an open conflict, and you changed the same thing there. Vantoro still has that version: to bring it into the session, go to Conflicts and restore ${what}.`
  problem({ nodeId: '', code: 'unsaved', message })
}
