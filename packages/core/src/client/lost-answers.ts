// The relay committed a batch, but the line broke before its answer came. The session's log then shows
// what took effect, not what was dropped: that is read off the document as it was right after it.
import { pointListsEqual, pointsWithin, valuesEqual } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import type { Doc, DocOp } from '../document/index.ts'
import type { DroppedOp } from '../protocol/index.ts'

/** The operations that the document shows no trace of. */
export function findDropped(ops: DocOp[], after: Doc): DroppedOp[] {
  return ops.flatMap((op, i): DroppedOp[] => {
    const later = ops.slice(i + 1).filter(({ id }) => id === op.id)
    if (isVisible(op, later, after)) return []
    return after.has(op.id) && (op.op !== 'move' || after.has(op.parent))
      ? [{ i, code: 'busy', reason: 'someone else was editing this' }]
      : [{ i, code: 'missing', reason: `node ${op.id} does not exist` }]
  })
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
      return Object.entries(op.props).some(
        ([key, value]) =>
          valuesEqual(node?.props[key], value) ||
          later.some((next) => next.op === 'set' && Object.hasOwn(next.props, key)),
      )
  }
}
