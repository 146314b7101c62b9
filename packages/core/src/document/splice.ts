// Drawing automation: a splice replaces the points in one stretch of time.
import { MAX_POINTS, cloneValue, pointListsEqual, spliceRange } from '../base/index.ts'
import { hasPoints, pointsOf } from './checksum.ts'
import type { NodeStore } from './node-store.ts'
import { drop } from './results.ts'
import type { ApplyResult, SpliceOp } from './types.ts'

export function applySplice(store: NodeStore, op: SpliceOp): ApplyResult {
  const { id, from, to, points } = op
  const node = store.get(id)
  if (!node) return drop(op, ['missing', `node ${id} does not exist`])
  if (!hasPoints(node.type)) return drop(op, ['invalid', `${node.type} has no automation points`])
  const current = pointsOf(node)
  const [start, end] = spliceRange(current, op)
  if (pointListsEqual(current.slice(start, end), points)) return { status: 'noop', op }
  if (current.length - (end - start) + points.length > MAX_POINTS) {
    return drop(op, ['limit', `automation is limited to ${MAX_POINTS} points`])
  }
  const removed = store.splicePoints(id, op)
  return {
    status: 'applied',
    op,
    changes: [{ kind: 'splice', id, from, to, points: cloneValue(points), removed }],
  }
}
