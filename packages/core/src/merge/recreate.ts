// Operations that recreate nodes or invert operations, read from a document that still has what they
// need.
import { cloneValue, deriveId, envelopeId, pointsWithin, textOf } from '../base/index.ts'
import { pointsOf } from '../document/index.ts'
import type { CreateOp, Doc, DocNode, DocOp, MoveOp, Props, SetOp } from '../document/index.ts'
import { SCHEMA, isNestedSoundKey } from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import { collateralKeys, splitRefs, withWholeGroove } from './references.ts'

/** Among nodes of one depth, what others need comes first. */
export const TYPE_RANK: Readonly<Record<NodeType, number>> = {
  song: 0,
  master: 0,
  track: 1,
  return: 1,
  scene: 1,
  locator: 1,
  groove: 1,
  device: 2,
  take: 2,
  clip: 3,
  lane: 3,
  note: 4,
  envelope: 4,
  conflict: 5,
}

export const parentOf = (doc: Doc, node: DocNode): DocNode | undefined =>
  node.parent === null ? undefined : doc.get(node.parent)

/** Every parent, scene, take lane and device before what needs it; ties keep their order. */
export function inCreationOrder(doc: Doc, nodes: Iterable<DocNode>): DocNode[] {
  /** The number of a node's ancestors, by its parent: thousands of notes share one. */
  const depths = new Map<string | null, number>([[null, 0]])
  const depthBelow = (parent: string | null): number => {
    let depth = depths.get(parent)
    if (depth === undefined) {
      const node = doc.get(parent!)
      depths.set(parent, (depth = node ? depthBelow(node.parent) + 1 : 0))
    }
    return depth
  }
  const ranked = Array.from(nodes, (node) => ({ node, depth: depthBelow(node.parent) }))
  ranked.sort((a, b) => a.depth - b.depth || TYPE_RANK[a.node.type] - TYPE_RANK[b.node.type])
  return ranked.map(({ node }) => node)
}

const orderOf = (node: DocNode): { order?: string | null } =>
  SCHEMA[node.type].ordered ? { order: node.order } : {}

export const createOpOf = (node: DocNode): CreateOp => ({
  op: 'create',
  id: node.id,
  type: node.type,
  parent: node.parent!,
  ...orderOf(node),
  props: cloneValue(node.props),
})

export const moveOpOf = (node: DocNode, parent: string): MoveOp => ({
  op: 'move',
  id: node.id,
  parent,
  ...orderOf(node),
})

/**
 * Gives a node those of the keys that it has now, or null when it has none of them. A sound inside a rack that it
 * lacks is removed: it would be taken for one that was picked in a former layout.
 */
export function setOpOf(node: DocNode, keys: Iterable<string>): SetOp | null {
  const props: Props = {}
  for (const key of withWholeGroove(node.type, keys)) {
    if (Object.hasOwn(node.props, key)) props[key] = cloneValue(node.props[key]!)
    else if (isNestedSoundKey(key)) props[key] = null
  }
  return Object.keys(props).length > 0 ? { op: 'set', id: node.id, props } : null
}

/** Creates of the nodes, then the references that need all of them. */
export function createOpsOf(nodes: readonly DocNode[]): DocOp[] {
  const creates = nodes.map(createOpOf)
  const refs = creates.flatMap((create): SetOp[] => {
    const props = splitRefs(create)
    return props ? [{ op: 'set', id: create.id, props }] : []
  })
  return [...creates, ...refs]
}

/** The operations that undo a delete of `root`: its nodes, and the references that it clears. */
export function recreateOps(doc: Doc, rootId: string, skip?: (node: DocNode) => boolean): DocOp[] {
  const root = doc.get(rootId)
  if (!root) return []
  const { deleted, changed } = doc.deletionEffects(rootId)
  const nodes = nodesOf(doc, deleted).filter((node) => !skip?.(node))
  const restored = nodesOf(doc, changed).flatMap(
    (node) => setOpOf(node, collateralKeys(root.type, root.id, node.type)) ?? [],
  )
  return [...createOpsOf(inCreationOrder(doc, nodes)), ...restored]
}

/** Creates a copy of the clip, with its notes and envelopes and some other `props`. */
export function copyOps(doc: Doc, clip: DocNode, id: string, props: Props): DocOp[] {
  return recreateOps(doc, clip.id).flatMap((op): CreateOp[] => {
    if (op.op !== 'create') return []
    if (op.id === clip.id) return [{ ...op, id, props: { ...op.props, ...props } }]
    if (op.parent !== clip.id) return []
    const child =
      op.type === 'envelope' ? envelopeId(id, textOf(op.props.target)) : deriveId(id, 'copy', op.id)
    return [{ ...op, id: child, parent: id }]
  })
}

/** Those of the ids that the document has. */
export const nodesOf = (doc: Doc, ids: Iterable<string>): DocNode[] =>
  Array.from(ids, (id) => doc.get(id)).filter((node) => node !== undefined)

/** What was deleted is back before things return into it; what was made goes once they have left it. */
const TAKEN_BACK: Readonly<Record<DocOp['op'], number>> = {
  delete: 0,
  set: 1,
  move: 1,
  splice: 1,
  create: 2,
}

/** The inverse of the operations; `doc` is the document before them. */
export function inverseOps(doc: Doc, ops: readonly DocOp[]): DocOp[] {
  const creates = ops.filter(({ op, id }) => op === 'create' && !doc.has(id))
  const made = new Set(creates.map(({ id }) => id))
  return ops
    .toSorted((a, b) => TAKEN_BACK[a.op] - TAKEN_BACK[b.op])
    .flatMap((op) => inverseOf(doc, op, made))
}

function inverseOf(doc: Doc, op: DocOp, made: ReadonlySet<string>): DocOp[] {
  if (op.op === 'create') {
    // What hangs under another new node goes with it.
    return doc.has(op.id) || made.has(op.parent) ? [] : [{ op: 'delete', id: op.id }]
  }
  const node = doc.get(op.id)
  if (!node) return []
  switch (op.op) {
    case 'set': {
      const set = setOpOf(node, Object.keys(op.props))
      return set ? [set] : []
    }
    case 'splice': {
      const points = cloneValue(pointsWithin(pointsOf(node), op.from, op.to))
      return [{ ...op, points }]
    }
    case 'move':
      return node.parent === null ? [] : [moveOpOf(node, node.parent)]
    case 'delete':
      return recreateOps(doc, node.id)
  }
}
