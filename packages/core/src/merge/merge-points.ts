// Automation merges by time: only a range that both sides changed is a conflict.
import { cloneValue, diffPointRanges, pointListsEqual, pointsWithin } from '../base/index.ts'
import type { Point, PointEquality, Splice } from '../base/index.ts'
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
  // What both have in a lane that is new to both is nobody's work, such as the point that Live keeps before the song.
  const alike = points.mine.filter((point) =>
    pointsWithin(points.theirs, point[0]!, point[0]!).some((other) =>
      merge.samePoint(point, other),
    ),
  )
  const base = isOwn ? points.theirs : before ? pointsOf(before) : alike
  const { free, clashes } = compareDrawn({ base, ...points }, merge.samePoint)
  const op = (splice: Splice): SpliceOp => ({ op: 'splice', id, ...cloneValue(splice) })
  for (const splice of free) merge.splices.push(op(splice))
  if (clashes.length === 0) return
  merge.drafts.add({
    target: id,
    kind: 'value',
    keys: ['points'],
    mine: clashes.map(([ours]) => op(ours)),
    theirs: clashes.map(([, theirs]) => op(theirs)),
    other: merge.writerName(id, 'points'),
    where: merge.mine,
  })
}

/** What only the person has drawn, and in which stretches the sides have drawn differently. */
function compareDrawn(
  { base, mine, theirs }: Record<'base' | 'mine' | 'theirs', Point[]>,
  same: PointEquality,
): { free: Splice[]; clashes: [mine: Splice, theirs: Splice][] } {
  const { free, shared } = apart(
    diffPointRanges(base, mine, same),
    diffPointRanges(base, theirs, same),
  )
  const within = ({ from, to }: Stretch, list: Point[]): Splice => ({
    from,
    to,
    points: pointsWithin(list, from, to),
  })
  return {
    free: free.map((stretch) => within(stretch, mine)),
    clashes: shared
      .map((stretch): [Splice, Splice] => [within(stretch, mine), within(stretch, theirs)])
      .filter(([ours, others]) => !pointListsEqual(ours.points, others.points, same)),
  }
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
