// What turns one document into another, as records of changes.
import { valuesEqual } from '../base/index.ts'
import type { Doc } from './doc.ts'
import { cloneNode, setChange } from './results.ts'
import type { DocChange, DocNode } from './types.ts'

export function diffDocs(from: Doc, to: Doc): DocChange[] {
  const changes: DocChange[] = []
  for (const node of from.all()) {
    if (!to.has(node.id)) changes.push({ kind: 'delete', node: cloneNode(node) })
  }
  const made = new Set<string>()
  // A new parent comes before its new children.
  const make = (node: DocNode): void => {
    if (made.has(node.id)) return
    made.add(node.id)
    const parent = node.parent === null ? undefined : to.get(node.parent)
    if (parent && !from.has(parent.id)) make(parent)
    changes.push({ kind: 'create', node: cloneNode(node) })
  }
  for (const node of to.all()) {
    const before = from.get(node.id)
    if (!before) make(node)
    // Documents share the nodes that neither has changed since one was cloned from the other.
    else if (before !== node) diffNodes(before, node, changes)
  }
  return changes
}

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
  const own = (node: DocNode, key: string) =>
    Object.hasOwn(node.props, key) ? node.props[key] : undefined
  for (const key of new Set([...Object.keys(from.props), ...Object.keys(to.props)])) {
    const prev = own(from, key)
    const value = own(to, key)
    if (!valuesEqual(prev, value)) changes.push(setChange(id, key, value, prev))
  }
}
