// Siblings that both sides put in order: the session's order may keep what the person meant.
import { compareOrdered } from '../base/index.ts'
import type { Doc } from '../document/index.ts'
import type { NodeType } from '../schema/index.ts'
import type { MergeState } from './merge-state.ts'
import { placeClash } from './places.ts'

/** Makes a conflict of each node that ends up in another relative order than the person left it. */
export function reorders(merge: MergeState, trial: Doc): void {
  const { mine, current, bothMoved } = merge
  const inPlace = new Map<string, ReadonlySet<string>>()
  for (const id of bothMoved) {
    const node = mine.get(id)!
    const now = current.get(id)
    if (!now || !trial.has(id) || node.parent === null) continue
    const row = `${node.type} ${node.parent}`
    let kept = inPlace.get(row)
    if (!kept) inPlace.set(row, (kept = inSameSpot(mine, trial, node.parent, node.type)))
    if (!kept.has(id)) merge.drafts.add(placeClash(merge, node, now))
  }
}

/** The siblings that `trial` has before and after the same others as `mine` has. */
function inSameSpot(mine: Doc, trial: Doc, parent: string, type: NodeType): Set<string> {
  const siblings = mine.children(parent, type)
  const placed = siblings.map(({ id, order }) => {
    const there = trial.get(id)
    return { id, order: there?.parent === parent ? there.order : order }
  })
  const ranks = new Map(placed.sort(compareOrdered).map(({ id }, rank) => [id, rank]))
  const kept = new Set<string>()
  let highest = -1
  siblings.forEach(({ id }, i) => {
    const rank = ranks.get(id)!
    // With nothing from behind in front of it and its own rank, all others are on their sides.
    if (highest < i && rank === i && trial.get(id)?.parent === parent) kept.add(id)
    highest = Math.max(highest, rank)
  })
  return kept
}
