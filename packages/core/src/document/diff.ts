// The difference between two documents, as records of changes.
import { valuesEqual } from '../base/index.ts'
import type { Doc } from './doc.ts'
import { cloneNode, setChange } from './results.ts'
import type { DocChange, DocNode } from './types.ts'

/**
 * Lists deletes first, then moves, prop changes and creates in the order that unlike yields its
 * pairs. A pair lacks its first node when the node is new and its second when it is gone.
 */
export function diffDocs(from: Doc, to: Doc): DocChange[] {
  const changes: DocChange[] = []
  const unlike = from.unlike(to)
  for (const [before, after] of unlike)
    if (before && !after) changes.push({ kind: 'delete', node: cloneNode(before) })
  const made = new Set<string>()
  // A new parent comes before its new children.
  const make = (node: DocNode): void => {
    // A parent made early for its child has its own pair too, which must not create it again.
    if (made.has(node.id)) return
    made.add(node.id)
    const parent = node.parent === null ? undefined : to.get(node.parent)
    // Climbs until a parent that the old document already has.
    if (parent && !from.has(parent.id)) make(parent)
    changes.push({ kind: 'create', node: cloneNode(node) })
  }
  for (const [before, after] of unlike) {
    if (before && after) diffNodes(before, after, changes)
    else if (after) make(after)
  }
  return changes
}

/**
 * Reports a move before the props. A key missing on one side is passed as undefined.
 */
function diffNodes(from: DocNode, to: DocNode, changes: DocChange[]): void {
  const { id, parent, order } = to
  if (from.parent !== parent || from.order !== order) {
    changes.push({
      kind: 'move',
      id,
      parent: parent!,
      order,
      prevParent: from.parent!,
      prevOrder: from.order,
    })
  }
  for (const key of Object.keys(from.props)) {
    const prev = from.props[key]
    const value = Object.hasOwn(to.props, key) ? to.props[key] : undefined
    if (!valuesEqual(prev, value)) changes.push(setChange(id, key, value, prev))
  }
  // Shared keys were compared above, so just the added ones are left.
  for (const key of Object.keys(to.props)) {
    if (!Object.hasOwn(from.props, key)) changes.push(setChange(id, key, to.props[key], undefined))
  }
}
