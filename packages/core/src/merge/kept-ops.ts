// Held operations must still find their nodes after someone else's delete: what they need is made
// again before them.
import type { Json } from '../base/index.ts'
import { sendReturn } from '../document/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { SCHEMA } from '../schema/index.ts'
import { targetRef } from './references.ts'
import { createOpsOf, inCreationOrder, nodesOf } from './recreate.ts'

/** What must exist before a node can: its parent, group, scene and take lane, and what it automates. */
export function needsOf({
  type,
  parent,
  props,
}: Pick<DocNode, 'parent' | 'props'> & { type: string }): unknown[] {
  const { group, scene, take, target } = props
  return [parent, group, scene, take, type === 'conflict' ? null : targetRef(target)]
}

export const madeBy = (ops: readonly DocOp[]): Set<string> =>
  new Set(ops.flatMap(({ op, id }) => (op === 'create' ? id : [])))

/** With what operations make come others' references to it, such as send levels. Those are no work on the others. */
export const onlyRefers = (op: DocOp, made: ReadonlySet<Json | undefined>): boolean =>
  op.op === 'set' &&
  Object.entries(op.props).every(([key, value]) => made.has(sendReturn(key) ?? value)) &&
  Object.keys(op.props).length > 0

/**
 * What has to be made again so that `ops` still apply once the nodes `taken` are gone, or null when
 * they need none of them. `view` is the document before the delete.
 */
export function keptOps(
  view: Doc,
  ops: readonly DocOp[],
  taken: ReadonlySet<string>,
): DocOp[] | null {
  const made = madeBy(ops)
  const isLost = (id: unknown): id is string =>
    typeof id === 'string' && taken.has(id) && !made.has(id)
  /** Needed as they are, without what is inside them. */
  const alone = new Set<string>()
  /** Needed with everything that went with them. */
  const whole = new Set<string>()
  const need = (ids: unknown[]): void => {
    for (const id of ids) if (isLost(id) && !whole.has(id)) alone.add(id)
  }

  for (const op of ops) {
    if (op.op === 'delete') continue
    if (op.op === 'create') need(needsOf(op))
    else if (isLost(op.id) && !onlyRefers(op, made)) whole.add(op.id)
    if (op.op === 'move') need([op.parent])
    if (op.op === 'set') need([op.props.group, op.props.scene])
  }
  // A set's walk reaches what is added to it meanwhile, here and below.
  for (const id of whole) {
    const { deleted, changed } = view.deletionEffects(id)
    // Live has no group track without tracks.
    const grouped = [...changed].filter((other) => view.get(other)!.props.group === id)
    for (const inside of [...deleted, ...grouped]) if (isLost(inside)) whole.add(inside)
  }
  for (const ids of [whole, made, alone]) {
    for (const id of ids) {
      const node = view.get(id)
      // What is on a track, or in a group track, sounds through its devices.
      if (node) need([...needsOf(node), ...view.children(id, 'device').map((device) => device.id)])
    }
  }

  const needed = nodesOf(view, new Set([...alone, ...whole])).filter(
    (node) => SCHEMA[node.type].singleton === undefined,
  )
  return needed.length > 0 ? createOpsOf(inCreationOrder(view, needed)) : null
}
