// Automation merges by time: only a range that both sides changed is a conflict.
import { cloneValue, diffPointRanges, pointsWithin } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import { pointsOf } from '../document/index.ts'
import type { SpliceOp } from '../document/index.ts'
import type { Sides } from './versions.ts'
import type { MergeState } from './merge-state.ts'

interface Stretch {
  from: number
  to: number
}

export function mergePoints(merge: MergeState, { before, mine, now }: Sides): void {
  const { id } = mine
  const points = { mine: pointsOf(mine), theirs: pointsOf(now) }
  if (merge.samePoints(points.mine, points.theirs)) return
  // Where only the person drew since the base, nothing of the session's stands against them.
  const isOwn = merge.own(id, 'points')
  const base = isOwn ? points.theirs : before ? pointsOf(before) : []
  const changes = diffPointRanges(base, points.mine, merge.samePoint)
  const others = isOwn ? [] : diffPointRanges(base, points.theirs, merge.samePoint)

  const splice = ({ from, to }: Stretch, list: Point[]): SpliceOp => ({
    op: 'splice',
    id,
    from,
    to,
    points: cloneValue(pointsWithin(list, from, to)),
  })
  const { free, shared } = apart(changes, others)
  for (const stretch of free) merge.splices.push(splice(stretch, points.mine))
  const clashes = shared
    .map((stretch) => [splice(stretch, points.mine), splice(stretch, points.theirs)] as const)
    .filter(([ours, theirs]) => !merge.samePoints(ours.points, theirs.points))
  if (clashes.length === 0) return
  merge.drafts.add({
    target: id,
    kind: 'value',
    keys: ['points'],
    mine: clashes.map(([ours]) => ours),
    theirs: clashes.map(([, theirs]) => theirs),
    other: merge.writerName(id, 'points'),
    where: merge.mine,
  })
}

/** The stretches that nobody else changed, and those shared with others, widened to cover theirs. */
function apart(mine: Stretch[], others: Stretch[]): { free: Stretch[]; shared: Stretch[] } {
  const free: Stretch[] = []
  const shared: Stretch[] = []
  // Both lists rise in time, so each is walked once.
  let first = 0
  for (const { from, to } of mine) {
    while (first < others.length && others[first]!.to < from) first++
    let end = first
    while (end < others.length && others[end]!.from <= to) end++
    if (end === first) {
      free.push({ from, to })
      continue
    }
    const wide = {
      from: Math.min(from, others[first]!.from),
      to: Math.max(to, others[end - 1]!.to),
    }
    // One long stretch of theirs may cover hundreds of mine: it must not be copied for each.
    const last = shared.at(-1)
    if (last && wide.from <= last.to) last.to = Math.max(last.to, wide.to)
    else shared.push(wide)
  }
  return { free, shared }
}
