// The relay refused a batch for coming too fast, but took one that was made after it. Sent again as it
// is, the first would bring old values back and miss what the second has deleted. So both are replaced
// by what is still missing: the way from what the session holds to what it would hold, had it taken
// them in their order.
import type { Doc, DocOp } from '../document/index.ts'
import { merge3 } from '../merge/index.ts'
import type { MergeAuthor } from '../merge/index.ts'
import type { DroppedOp } from '../protocol/index.ts'
import type { Returned } from './outbox.ts'

export interface ReorderedBatches {
  /** What came back, then the batch that overtook it. */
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
    // Whoever held what was edited still has the last word.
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
