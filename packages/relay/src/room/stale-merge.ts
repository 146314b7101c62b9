// A merge of offline work was computed against one point of the session. When others have changed
// the same nodes since, it is refused and the client merges again.
import { type Doc, type DocOp, targetRef } from '@vantoro/core'
import type { BatchWindow } from './batch-window.ts'

/** Why the merge no longer fits, or null. `base` is the point it was made at. */
export function* staleMerge(
  doc: Doc,
  seq: number,
  window: BatchWindow,
  clientId: string,
  ops: readonly DocOp[],
  base: number,
): Generator<void, string | null> {
  if (base > seq) return 'the session is not at that point'
  if (base === seq) return null
  const nodes = yield* nodesOf(doc, ops)
  // From here on at once: another session may need the window's memory.
  if (!window.reachesBackTo(base)) return 'too much changed since'
  const changed = window.firstChange(nodes, base, clientId)
  return changed === null ? null : `changed by someone else since (#${changed})`
}

/** Every node the operations change, name or take with them. */
function* nodesOf(doc: Doc, ops: readonly DocOp[]): Generator<void, Set<string>> {
  const nodes = new Set<string>()
  for (const op of ops) {
    yield
    nodes.add(op.id)
    for (const id of refsOf(op)) nodes.add(id)
    if (op.op !== 'delete') continue
    const { deleted, changed } = doc.deletionEffects(op.id)
    for (const id of deleted) nodes.add(id)
    for (const id of changed) nodes.add(id)
  }
  return nodes
}

function refsOf(op: DocOp): string[] {
  const refs: string[] = []
  if (op.op === 'create' || op.op === 'move') refs.push(op.parent)
  if (op.op === 'create' || op.op === 'set') {
    if (typeof op.props.scene === 'string') refs.push(op.props.scene)
    const automated = targetRef(op.props.target)
    if (automated !== null) refs.push(automated)
  }
  return refs
}
