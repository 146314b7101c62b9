// Moving a node to another parent or another place among its siblings.
import { isValidOrderKey } from '../base/index.ts'
import { SCHEMA } from '../schema/index.ts'
import type { NodeStore } from './node-store.ts'
import { takeClips } from './references.ts'
import { drop, setChange } from './results.ts'
import type { Refusal } from './results.ts'
import { resolveSlot } from './session-slots.ts'
import type { ApplyResult, DocChange, DocNode, MoveOp } from './types.ts'

export function applyMove(store: NodeStore, op: MoveOp): ApplyResult {
  const { id } = op
  const node = store.get(id)
  if (!node) return drop(op, ['missing', `node ${id} does not exist`])
  // Taken out before the store changes: `reparent` may write to this same node in place, and the
  // changes need the former values.
  const { type, parent: prevParent, order: prevOrder } = node
  const { parents, ordered, singleton } = SCHEMA[type]
  if (singleton !== undefined) return drop(op, ['singleton', `${type} cannot be moved`])
  const parent = store.get(op.parent)
  if (!parent) return drop(op, ['parent_missing', `parent ${op.parent} does not exist`])
  if (!parents.includes(parent.type)) {
    return drop(op, ['bad_parent', `${type} cannot be a child of ${parent.type}`])
  }
  // Without an order in the operation the node keeps its key, also under a new parent. Types that
  // aren't ordered get null, whatever the operation says.
  const order = ordered ? (op.order ?? prevOrder) : null
  if (ordered && op.order != null && !isValidOrderKey(op.order)) {
    return drop(op, ['invalid', 'invalid order key'])
  }
  let scene: string | undefined
  // Refusals and clip slots matter only when the parent changes; a reorder among siblings skips
  // them.
  if (parent.id !== prevParent) {
    const refusal = moveRefused(store, node, parent)
    if (refusal) return drop(op, refusal)
    if (type === 'clip' && node.props['view'] === 'session') {
      const wanted = node.props['scene'] as string
      const free = resolveSlot(store, parent.id, wanted, id)
      if (free === null) return drop(op, ['slot_occupied', 'no free clip slot on the target track'])
      // When the wanted scene's slot can't be had, the clip lands in the scene that `resolveSlot`
      // found, and its `scene` prop changes along with the move.
      if (free !== wanted) scene = free
    }
  } else if (order === prevOrder) return { status: 'noop', op }

  // Built before `reparent`, since `node.props['scene']` could already hold the new scene
  // afterwards.
  const changes: DocChange[] = [
    { kind: 'move', id, parent: parent.id, order, prevParent: prevParent!, prevOrder },
  ]
  if (scene !== undefined) changes.push(setChange(id, 'scene', scene, node.props['scene']))
  store.reparent(id, parent.id, order, scene)
  // Carries the order that was settled on, even if the operation named none. A changed scene shows
  // only in `changes`.
  const effective: MoveOp = { op: 'move', id, parent: parent.id, ...(ordered && { order }) }
  return { status: 'applied', op: effective, changes }
}

/**
 * Asked only when the parent changes, after its type was found to fit. Returns null when the move
 * may go on.
 */
function moveRefused(store: NodeStore, node: DocNode, track: DocNode): Refusal | null {
  const { type, props } = node
  switch (type) {
    case 'clip':
      if (props['kind'] !== track.props['kind']) {
        return ['kind_mismatch', 'clip type does not match the target track']
      }
      return props['take'] === undefined
        ? null
        : ['invalid', "a take lane's clip stays on its track"]
    case 'take':
      // Its clips would stay behind and name a lane of another track.
      return takeClips(store, node).length === 0
        ? null
        : ['invalid', 'a take lane with clips stays on its track']
    case 'envelope':
    case 'lane':
      return ['invalid', `${type} nodes cannot be moved`]
    default:
      return null
  }
}
