// The relay rate-limited a batch but committed a later one. Resent unchanged, the first would restore
// old values and miss what the second deleted. So both are replaced by the difference between the
// session's state and the state it would have had with both applied in order.
import type { Doc, DocOp } from '../document/index.ts'
import { merge3 } from '../merge/index.ts'
import type { MergeAuthor } from '../merge/index.ts'
import type { DroppedOp } from '../protocol/index.ts'
import type { Returned } from './outbox.ts'

export interface ReorderedBatches {
  /** The rate-limited batches, then the batch that overtook them. */
  batches: Returned[]
  /** What the relay dropped of the latter. */
  dropped: DroppedOp[]
  /** The session before the latter arrived there. */
  before: Doc
  session: Doc
  author: MergeAuthor
}

export function restoreOrder({ batches, dropped, before, session, author }: ReorderedBatches): {
  /** To be sent instead of the batches. */
  again: DocOp[]
  /** What is lost in their order as well, for each of them. */
  lost: DroppedOp[][]
} {
  const wanted = before.clone()
  const lost = batches.map(({ ops }, at) => {
    // The lease holder's value wins over a resent edit.
    const busy = at < batches.length - 1 ? [] : dropped.filter(({ code }) => code === 'busy')
    return [...busy, ...applyAll(wanted, ops, busy)]
  })
  const { ops, applied, conflicts } = merge3(session, wanted, session, { author })
  // The relay says itself what it refuses of them.
  const refused = conflicts.flatMap(({ mine }) => mine)
  return { again: [...ops.slice(0, applied), ...refused], lost }
}

function applyAll(doc: Doc, ops: DocOp[], busy: DroppedOp[]): DroppedOp[] {
  return ops.flatMap((op, i): DroppedOp[] => {
    const held = busy.find((drop) => drop.i === i)
    const left = held ? withoutKeys(op, held.keys) : op
    const result = left && doc.apply(left)
    return result?.status === 'dropped' ? [{ i, code: result.code, reason: result.reason }] : []
  })
}

/** What others' leases left of the operation. */
function withoutKeys(op: DocOp, keys: string[] = []): DocOp | null {
  if (op.op !== 'set') return null
  const left = Object.entries(op.props).filter(([key]) => !keys.includes(key))
  return left.length > 0 ? { ...op, props: Object.fromEntries(left) } : null
}
