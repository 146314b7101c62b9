// What the person drew in a lane just as others moved the song's time. Live shows that in the lane sooner or later than
// in the clips above it.
import { diffPoints, pointsWithin } from '@vantoro/core'
import type { Point } from '@vantoro/core'
import { SAME_BEAT, movedPoints, samePoint } from '../../context/index.ts'
import type { ChangedTime } from '../../context/index.ts'

type Splice = NonNullable<ReturnType<typeof diffPoints>>

/** Both are sorted. */
function without(points: readonly Point[], others: readonly Point[]): Point[] {
  let first = 0
  return points.filter((point) => {
    while (first < others.length && others[first]![0]! < point[0]! - SAME_BEAT) first++
    for (let i = first; i < others.length && others[i]![0]! <= point[0]! + SAME_BEAT; i++)
      if (samePoint(others[i]!, point)) return false
    return true
  })
}

/** Of the times, the first ones may be in Live's lane already: gives those that bring it to where the session has it. */
function timesToCome(
  inLive: readonly Point[],
  inSession: readonly Point[],
  times: readonly ChangedTime[],
): readonly ChangedTime[] {
  let [best, least] = [times, Infinity]
  for (let place = 0; place <= times.length && least > 0; place++) {
    const rest = times.slice(place)
    const unmatched = without(rest.reduce(movedPoints, [...inLive]), inSession).length
    if (unmatched <= least) [best, least] = [rest, unmatched]
  }
  return best
}

const within = ([beat]: Point, points: readonly Point[]): boolean =>
  points.length > 0 && points[0]![0]! <= beat! && beat! <= points.at(-1)![0]!

/**
 * `former` is what Live had before, and `inSession` what the session has. `lately`: how others have moved time.
 * `unseen`: what of that Live had yet to show in the clips when the person drew.
 */
export function drawnSplice(
  inSession: Point[],
  former: Point[],
  now: Point[],
  lately: readonly ChangedTime[],
  unseen: readonly ChangedTime[],
): { splice: Splice | null; isInSight: boolean } {
  const toCome = timesToCome(former, inSession, lately)
  const shown = toCome.reduce(movedPoints, former)
  const isInSight = (splice: Splice | null): boolean =>
    !splice || without(pointsWithin(inSession, splice.from, splice.to), shown).length === 0
  if (lately.length === 0) {
    const splice = diffPoints(former, now, samePoint)
    if (isInSight(splice)) return { splice, isInSight: true }
  }
  // What others have just drawn there stays.
  const after = afterwards(inSession, former, now, toCome, unseen)
  const splice = diffPoints(inSession, after, samePoint)
  return { splice, isInSight: isInSight(splice) }
}

function afterwards(
  inSession: Point[],
  former: Point[],
  now: Point[],
  toCome: readonly ChangedTime[],
  unseen: readonly ChangedTime[],
): Point[] {
  const drawn = without(now, former)
  const placed = unseen.reduce(movedPoints, drawn)
  const gone = without(former, now).flatMap((point) => {
    const there = toCome.reduce(movedPoints, [point])
    // It only seemed to be where the person drew.
    return within(point, drawn) ? there.filter((one) => within(one, placed)) : there
  })
  return [...without(inSession, gone), ...placed].sort(([a], [b]) => a! - b!)
}
