// The person's work inside what others deleted. Nothing of it is applied: each group of deleted things
// becomes one conflict, which can make them again as the person has them.
import { sendKeys } from '../document/index.ts'
import type { CreateOp, DocNode, DocOp, SetOp } from '../document/index.ts'
import { conflictLabel } from '../words/index.ts'
import type { MergeState } from './merge-state.ts'
import { OrphanRoots } from './orphan-roots.ts'
import type { Root } from './orphan-roots.ts'
import { automatedBy, outermost, placeAsMine, placeOps } from './places.ts'
import { NODE_KEY } from './provenance.ts'
import { collateralKeys, splitRefs } from './references.ts'
import { createOpOf, inCreationOrder, nodesOf, setOpOf } from './recreate.ts'

export function orphans(merge: MergeState): void {
  const roots = new OrphanRoots(merge)
  for (const group of roots.groups()) restore(merge, roots, group)
}

function restore(merge: MergeState, roots: OrphanRoots, group: Root[]): void {
  const { mine } = merge
  const [first, ...others] = outermost(mine, new Set(group.map(({ id }) => id)))
  const nodes = restoredNodes(merge, roots, group)
  const placing = placeInside(merge, nodes)
  const creates: DocOp[] = []
  const refs: SetOp[] = []
  for (const node of nodes) {
    for (const op of placing.get(node.id) ?? []) creates.push(op)
    // The session may still have the node. Its create is refused then, and needed once it is gone.
    const create = createOpOf(node)
    for (const key of roots.cutKeys(node.id)) delete create.props[key]
    addSendsOfBase(merge, create)
    creates.push(create)
    const props = splitRefs(create)
    if (props) refs.push({ op: 'set', id: node.id, props })
  }
  const labels = others.map((id) => conflictLabel(mine, id, [], 'orphan'))
  const references = group.flatMap((root) => restoredReferences(merge, root))
  merge.drafts.add({
    target: first!,
    kind: 'orphan',
    mine: [...creates, ...refs, ...references],
    theirs: group.map(({ id }) => ({ op: 'delete', id })),
    other: merge.writerName(first!, NODE_KEY),
    where: mine,
    ...(labels.length > 0 && { reason: `with ${labels.join(', ')}` }),
  })
}

function restoredNodes({ mine, skip }: MergeState, roots: OrphanRoots, group: Root[]): DocNode[] {
  const members = new Set(group)
  const ids = new Set(group.flatMap(({ effects }) => [...effects.deleted]))
  const nodes = nodesOf(mine, ids).filter((node) => !skip(node) && roots.isWhole(node, members))
  return inCreationOrder(mine, nodes)
}

/** Where the session still has one of the nodes: what puts it inside, as the person has it. */
function placeInside(merge: MergeState, nodes: DocNode[]): Map<string, DocOp[]> {
  const placing = new Map<string, DocOp[]>()
  // Automation only works beside what it automates.
  const automated = new Set(nodes.map(automatedBy))
  for (const node of nodes) {
    if (!merge.inSession(node.id)) continue
    const { ops, keys } = placeOps(merge, node)
    const place = automated.has(node.id) ? placeAsMine(merge, node.id) : ops
    if (place.length === 0) continue
    placing.set(node.id, place)
    merge.placed.add(node.id)
    merge.holdKeys(node.id, keys)
  }
  return placing
}

/** Sends to returns that the person deleted: those returns may stay in the session. */
function addSendsOfBase({ base, deletedReturns }: MergeState, create: CreateOp): void {
  const before =
    create.type === 'track' || create.type === 'return' ? base.get(create.id) : undefined
  if (!before) return
  for (const key of deletedReturns.flatMap(sendKeys)) {
    const value = before.props[key]
    if (value !== undefined) create.props[key] ??= value
  }
}

/** Other nodes' references to the root, once it is recreated. */
function restoredReferences(merge: MergeState, { id, effects, refs }: Root): DocOp[] {
  const { base, mine, current } = merge
  const { type } = mine.get(id)!
  const keysOf = new Map<DocNode, Set<string>>()
  const add = (holder: DocNode, keys: Iterable<string>): void => {
    keysOf.set(holder, new Set([...(keysOf.get(holder) ?? []), ...keys]))
  }
  for (const holder of nodesOf(mine, effects.changed)) {
    add(holder, collateralKeys(type, id, holder.type))
  }
  if (type === 'return') {
    for (const node of base.all()) {
      // The person deleted these, and the session may keep them.
      const isSender = node.type === 'track' || node.type === 'return'
      if (isSender && !mine.has(node.id) && current.has(node.id)) add(node, sendKeys(id))
    }
  }
  for (const { holder, keys } of refs) {
    merge.holdKeys(holder, keys)
    add(mine.get(holder)!, keys)
  }
  return Array.from(keysOf, ([holder, keys]) => setOpOf(holder, keys)).filter((op) => op !== null)
}
