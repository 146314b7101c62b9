// The relay refused a batch for coming too fast, but took one that was made after it. When the first
// goes out again, it must not bring old values back; and what the second lost only because the first
// was missing must follow it.
import type { DocOp, Props } from '../document/index.ts'
import type { DroppedOp } from '../protocol/index.ts'
import type { Batch, Returned } from './outbox.ts'

/** What a later batch lost for a reason that has nothing to do with the order. */
const LOST_ANYWAY: ReadonlySet<DroppedOp['code']> = new Set(['busy', 'exists', 'limit'])

export interface Overtaking {
  /** Drops that stand; the others go out again. */
  dropped: DroppedOp[]
  /** Operations to be sent after what came back. */
  again: DocOp[]
}

/** `earlier` are the returned batches made before `batch`; their stale writes are taken out of them. */
export function settleOvertaking(
  earlier: Returned[],
  batch: Batch,
  effective: DocOp[],
  dropped: DroppedOp[],
): Overtaking {
  const lost = new Set<number>()
  for (const { i, code } of dropped) if (!LOST_ANYWAY.has(code)) lost.add(i)
  const again: DocOp[] = []
  batch.ops.forEach((op, i) => {
    if (lost.has(i)) again.push(op)
    else if (!dropped.some((drop) => drop.i === i)) {
      removeStaleWrites(earlier, op)
      const more = stillMissing(earlier, op, effective)
      if (more) again.push(more)
    }
  })
  return { dropped: dropped.filter(({ i }) => !lost.has(i)), again }
}

function removeStaleWrites(earlier: Returned[], newer: DocOp): void {
  for (const batch of earlier) {
    batch.ops = batch.ops.flatMap((op): DocOp[] => {
      if (op.id !== newer.id) return [op]
      if (newer.op === 'move' && op.op === 'move') return []
      if (newer.op !== 'set' || op.op !== 'set') return [op]
      const left = Object.entries(op.props).filter(([key]) => !Object.hasOwn(newer.props, key))
      return left.length === 0 ? [] : [{ ...op, props: Object.fromEntries(left) }]
    })
  }
}

/** What has to be said again after the returned operations, although the relay took the batch. */
function stillMissing(earlier: Returned[], op: DocOp, effective: DocOp[]): DocOp | null {
  if (op.op === 'splice') {
    const drawnBefore = earlier.some(({ ops }) =>
      ops.some(
        (old) =>
          old.id === op.id &&
          (old.op === 'splice' || (old.op === 'set' && Object.hasOwn(old.props, 'points'))),
      ),
    )
    return drawnBefore ? op : null
  }
  if (op.op !== 'set' && op.op !== 'create') return null
  // The relay leaves out sends and groups whose other end it doesn't know yet.
  const taken = effective.filter((done) => done.id === op.id)
  const told = (key: string): boolean =>
    taken.some((done) => (done.op === 'set' || done.op === 'create') && key in done.props)
  const made = new Set(
    earlier.flatMap(({ ops }) => ops.flatMap((old) => (old.op === 'create' ? old.id : []))),
  )
  const names = (key: string, value: unknown): boolean =>
    (key === 'group' && made.has(value as string)) || made.has(key.slice(key.lastIndexOf(':') + 1))
  const left: Props = Object.fromEntries(
    Object.entries(op.props).filter(([key, value]) => !told(key) && names(key, value)),
  )
  return Object.keys(left).length > 0 ? { op: 'set', id: op.id, props: left } : null
}
