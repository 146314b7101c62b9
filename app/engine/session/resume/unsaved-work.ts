// The computer died after its person had worked offline, and their Set was never saved: only the last point
// still has that work. Not saving can be meant, so it isn't merged. They are told of it, and can have it
// from a record that is decided for the session's version.
import { Doc, merge3 } from '@vantoro/core'
import { samePoint } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { carrierOf } from '../../return/index.ts'
import type { Conflicts, Me } from '../../return/index.ts'
import type { ResumePoint } from '../store/index.ts'
import { same } from './corrections.ts'

const WHAT = 'the work that was never saved'

/** `point`: the last of a run of Live that has ended. */
export function keepUnsaved(
  { client, problem }: Pick<SyncContext, 'client' | 'problem'>,
  conflicts: Pick<Conflicts, 'recordUnsaved'>,
  point: ResumePoint,
  author: Me,
): void {
  if (!point.offline || client.role === 'viewer') return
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
