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

interface Stretches {
  free: Stretch[]
  shared: Stretch[]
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
  const stretches = apart(diffPointRanges(base, mine, same), diffPointRanges(base, theirs, same))
  const haveBothMoved = [mine, theirs].every((points) => hasMoved(base, points, same))
  const { free, shared } = haveBothMoved ? fromFirstShared(stretches) : stretches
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

/** Whether the lane ends as before at another beat, as when clips are dragged that have automation. */
function hasMoved(base: Point[], points: Point[], same: PointEquality): boolean {
  const [last, end] = [base.at(-1), points.at(-1)]
  if (!last || !end || points.length !== base.length) return false
  return last[0] !== end[0] && same(last.slice(1), end.slice(1))
}

/** What was moved is one thing: equal points tell nothing of which of them went where. */
function fromFirstShared({ free, shared }: Stretches): Stretches {
  const [first] = shared
  if (!first) return { free, shared }
  const to = Math.max(shared.at(-1)!.to, free.at(-1)?.to ?? first.to)
  return { free: free.filter(({ from }) => from < first.from), shared: [{ from: first.from, to }] }
}

/** The stretches that nobody else changed, and those shared with others, widened to cover theirs. */
function apart(mine: Stretch[], others: Stretch[]): Stretches {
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
