// A clip's move into a take lane arrives as a copy in a new lane and a delete: described as the one
// move that it is.
import type { Doc, DocChange, DocNode } from '../document/index.ts'
import { place, quoted } from './node-labels.ts'
import { isArrangementClip, takeLaneIds } from './take-lanes.ts'

export interface TakeLaneMoves {
  /** The moved clip, by the id of its copy. */
  copies: ReadonlyMap<string, DocNode>
  originals: ReadonlySet<string>
  /** The lanes that hold the copies. */
  lanes: ReadonlySet<unknown>
}

export function findTakeLaneMoves(changes: readonly DocChange[]): TakeLaneMoves {
  const inLanes = new Map<string, DocNode>()
  for (const change of changes) {
    if (change.kind === 'create' && isArrangementClip(change.node) && change.node.props.take) {
      inLanes.set(change.node.id, change.node)
    }
  }
  const copies = new Map<string, DocNode>()
  const originals = new Set<string>()
  const lanes = new Set<unknown>()
  // Without a clip in a take lane nothing moved: a batch of deletes needs no ids derived.
  for (const change of inLanes.size > 0 ? changes : []) {
    if (change.kind !== 'delete' || !isArrangementClip(change.node)) continue
    const copy = inLanes.get(takeLaneIds(change.node.id).clip)
    if (!copy) continue
    copies.set(copy.id, change.node)
    originals.add(change.node.id)
    lanes.add(copy.props.take)
  }
  return { copies, originals, lanes }
}

export function takeLaneMoveLine(doc: Doc, original: DocNode, copy: DocNode): string {
  const clip = quoted(original, '')
  const lane = quoted(doc.get(copy.props.take as string), '')
  const track = place(copy.parent === null ? null : doc.get(copy.parent))
  return (
    `moved ${clip ? `clip ${clip}` : 'a take'} ` +
    `into ${lane ? `the take lane ${lane}` : 'a take lane'} on ${track}`
  )
}
