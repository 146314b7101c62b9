// The relay committed a batch, but the connection broke before its ack arrived. The session's log then
// shows what took effect, not what was dropped: that is what neither the log nor the document right
// after it shows.
import { pointListsEqual, pointsWithin, valuesEqual } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import type { Doc, DocOp, SetOp } from '../document/index.ts'
import type { DroppedOp } from '../protocol/index.ts'

/** `effective` are the operations as the log has them, `after` is the document right after them. */
export function findDropped(ops: DocOp[], effective: DocOp[], after: Doc): DroppedOp[] {
  return ops.flatMap((op, i): DroppedOp[] => {
    const later = ops.slice(i + 1).filter(({ id }) => id === op.id)
    const busy = { i, code: 'busy', reason: 'someone else was editing this' } as const
    if (op.op === 'set' && after.has(op.id)) {
      const keys = refusedKeys(op, [...effective.filter(({ id }) => id === op.id), ...later], after)
      return keys.length > 0 ? [{ ...busy, keys }] : []
    }
    if (isVisible(op, later, after)) return []
    return after.has(op.id) && (op.op !== 'move' || after.has(op.parent))
      ? [busy]
      : [{ i, code: 'missing', reason: `node ${op.id} does not exist` }]
  })
}

/** What the document shows of the operations, where the session's log is no longer known. */
export function shownOps(ops: readonly DocOp[], doc: Doc): DocOp[] {
  return ops.flatMap((op): DocOp[] => {
    if (op.op !== 'set') return isVisible(op, [], doc) ? [op] : []
    const now = doc.get(op.id)?.props ?? {}
    const shown = Object.entries(op.props).filter(([key, value]) => valuesEqual(now[key], value))
    return shown.length > 0 ? [{ ...op, props: Object.fromEntries(shown) }] : []
  })
}

/** The keys that neither hold the value nor were written by what the session took or by later work. */
function refusedKeys(op: SetOp, others: DocOp[], after: Doc): string[] {
  const written = others.flatMap((other) => ('props' in other ? Object.keys(other.props) : []))
  return Object.keys(op.props).filter(
    (key) => !written.includes(key) && !valuesEqual(after.get(op.id)?.props[key], op.props[key]),
  )
}

/** Whether the operation took effect, or was undone by a later one of the same batch. */
function isVisible(op: DocOp, later: DocOp[], after: Doc): boolean {
  const node = after.get(op.id)
  if (later.some(({ op: kind }) => kind === 'delete')) return true
  switch (op.op) {
    case 'create':
      return node !== undefined
    case 'delete':
      return node === undefined
    case 'move':
      return node?.parent === op.parent || later.some(({ op: kind }) => kind === 'move')
    case 'splice': {
      if (later.some(({ op: kind }) => kind === 'splice' || kind === 'set')) return true
      const points = (node?.props['points'] ?? []) as Point[]
      return pointListsEqual(pointsWithin(points, op.from, op.to), op.points)
    }
    case 'set':
      return false
  }
}
