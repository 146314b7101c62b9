// Bringing a list into the document's order with the fewest moves.
import { SONG_ID } from '@vantoro/core'
import { ORDER_NOT_APPLIED } from './messages.ts'
import { planned } from './plan-result.ts'
import type { PlannedCommand } from './plan-result.ts'
import type { Planning } from './planning.ts'

/** The indexes of the heaviest subsequence whose ranks rise; the earliest of equally heavy ones. */
function keepers(ranks: readonly number[], weights: readonly number[]): Set<number> {
  const totals: number[] = []
  const previous: number[] = []
  let last = -1
  for (const [i, rank] of ranks.entries()) {
    let best = -1
    for (let j = 0; j < i; j++) {
      if (ranks[j]! < rank && (best < 0 || totals[j]! > totals[best]!)) best = j
    }
    previous.push(best)
    totals.push(weights[i]! + (best < 0 ? 0 : totals[best]!))
    if (last < 0 || totals[i]! > totals[last]!) last = i
  }
  const kept = new Set<number>()
  for (let i = last; i >= 0; i = previous[i]!) kept.add(i)
  return kept
}

/** The wanted items that must move, or enter the list, for all of them to stand in the wanted order. */
export function outOfOrder(
  list: readonly string[],
  wanted: readonly string[],
  weightOf: (id: string) => number = () => 1,
): Set<string> {
  const ranks = new Map(wanted.map((id, rank) => [id, rank]))
  const present = list.filter((id) => ranks.has(id))
  if (wanted.every((id, rank) => present[rank] === id)) return new Set()
  const movers = new Set(wanted)
  const kept = keepers(
    present.map((id) => ranks.get(id)!),
    present.map(weightOf),
  )
  for (const index of kept) movers.delete(present[index]!)
  return movers
}

export function orderCommands(p: Planning, type: 'scene' | 'return'): PlannedCommand[] {
  const list = p.shadow.orders.get(`${type}s`) ?? []
  const listed = new Set(list)
  const wanted = p.doc
    .children(SONG_ID, type)
    .map(({ id }) => p.ids.toLive(id))
    .filter((id) => listed.has(id) && p.shadow.has(id) && !p.deleting.has(id))
  const movers = outOfOrder(list, wanted)
  if (movers.size === 0) return []
  if (!(type === 'scene' ? p.deps.sceneMoves : p.deps.returnMoves)) {
    p.notice({ docId: '', code: 'order_native', message: ORDER_NOT_APPLIED })
    return []
  }
  // From the last to the first, so that each goes before one that is in its place.
  return wanted
    .flatMap((id, rank) => {
      if (!movers.has(id) || p.hasFailed(p.docOf(id)!)) return []
      const before = wanted[rank + 1] ?? null
      return planned(p.ids.toDoc(id), { c: 'reorder', id, before, group: null })
    })
    .reverse()
}
