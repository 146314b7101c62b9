// What the person drew in a lane just as others moved the song's time. Live shows that in the lane sooner or later than
// in the clips above it.
import { diffPoints, pointsWithin } from '@vantoro/core'
import type { Point } from '@vantoro/core'
import { movedPoints, movedThrough, samePoint, samePoints } from '../../context/index.ts'
import type { ChangedTime } from '../../context/index.ts'

type Splice = NonNullable<ReturnType<typeof diffPoints>>

/** Beats that are this close are the same one to Live. */
export const NEAR = 0.001

/** Where the curve jumps, two points lie at one beat: -1 for the first, 1 for the second. */
const sideOf = (points: readonly Point[], i: number): number =>
  Number(points[i - 1]?.[0] === points[i]![0]) - Number(points[i + 1]?.[0] === points[i]![0])

/** Both are sorted. */
function without(points: readonly Point[], others: readonly Point[]): Point[] {
  let first = 0
  return points.filter((point, at) => {
    while (first < others.length && others[first]![0]! < point[0]! - NEAR) first++
    for (let i = first; i < others.length && others[i]![0]! <= point[0]! + NEAR; i++)
      if (samePoint(others[i]!, point) && sideOf(others, i) * sideOf(points, at) >= 0) return false
    return true
  })
}

/** Whether the lane has moved with that time, though somebody has drawn in it as well. */
export function hasMovedWith(
  time: ChangedTime,
  former: readonly Point[],
  now: readonly Point[],
): boolean {
  const moved = movedPoints(former, time)
  const [lacksMoved, lacksFormer] = [moved, former].map((points) => without(points, now).length)
  if (lacksMoved !== lacksFormer) return lacksMoved! < lacksFormer!
  // Where each bar has the same automation, the copies in duplicated time lie where the originals were.
  const fresh = without(moved, former)
  return fresh.length > 0 && without(fresh, now).length === 0
}

/** Whether all that the time moves is where that has put it, whatever else is there. */
export function areMoved(
  former: readonly Point[],
  time: ChangedTime,
  now: readonly Point[],
): boolean {
  const moved = former.filter(([beat]) => ![null, beat].includes(time.placeOf(beat!)))
  return moved.length > 0 && without(movedPoints(moved, time), now).length === 0
}

/** How many of the lane's points the session lacks at the beats to which these times move them. */
const countLacking = (
  inLive: readonly Point[],
  inSession: readonly Point[],
  times: readonly ChangedTime[],
): number => without(times.reduce(movedPoints, [...inLive]), inSession).length

/** Of the times, the first ones may be in Live's lane already: gives those that bring it to where the session has it. */
function timesToCome(
  inLive: readonly Point[],
  inSession: readonly Point[],
  times: readonly ChangedTime[],
): readonly ChangedTime[] {
  let [best, least] = [times, Infinity]
  for (let place = 0; place <= times.length && least > 0; place++) {
    const rest = times.slice(place)
    const count = countLacking(inLive, inSession, rest)
    if (count <= least) [best, least] = [rest, count]
  }
  return best
}

/** A copied track has its automation as Live had it, which may have been yet to follow the clips. */
export function copiedLate(
  copy: Point[],
  originals: readonly Point[][],
  times: readonly ChangedTime[],
): readonly ChangedTime[] | undefined {
  const isInSession = (toCome: readonly ChangedTime[]): boolean => {
    const there = toCome.reduce(movedPoints, copy)
    return originals.some((points) => samePoints(points, there))
  }
  return times.map((_, place) => times.slice(place)).find(isInSession)
}

const within = ([beat]: Point, points: readonly Point[]): boolean =>
  points.length > 0 && points[0]![0]! <= beat! && beat! <= points.at(-1)![0]!

/** How others have moved time lately. */
interface MovedTimes {
  lately: readonly ChangedTime[]
  /** What of that Live had yet to show in the clips when the person drew. */
  unseen: readonly ChangedTime[]
  /** What Live showed only after that. */
  hidden: readonly ChangedTime[]
  /** What came after Live's lane had last changed. */
  unfollowed: readonly ChangedTime[]
  /** Where the session has what was drawn at that beat under a clip, if that is known. */
  underClip?: (beat: number) => number | undefined
}

/** `former` is what Live had before, and `inSession` what the session has. */
export function drawnSplice(
  inSession: Point[],
  former: Point[],
  now: Point[],
  { lately, ...times }: MovedTimes,
): { splice: Splice | null; isInSight: boolean } {
  const change = diffPoints(former, now, samePoint)
  const inRange = (points: Point[]): Point[] => pointsWithin(points, change!.from, change!.to)
  if (!change || (lately.length === 0 && samePoints(inRange(inSession), inRange(former))))
    return { splice: change, isInSight: true }
  const toCome = timesToCome(former, inSession, lately)
  // What others have just drawn or erased there stays so.
  const after = afterwards(inSession, former, now, { toCome, ...times })
  const splice = diffPoints(inSession, after, samePoint)
  const shown = toCome.reduce(movedPoints, former)
  const others = splice && without(pointsWithin(inSession, splice.from, splice.to), shown)
  return { splice, isInSight: !others?.length }
}

/** Up or down, or to the side. */
const isDragged = (before: Point, [beat, ...values]: Point): boolean =>
  before[0] === beat || samePoint(before.slice(1), values)

function afterwards(
  inSession: Point[],
  former: Point[],
  now: Point[],
  {
    toCome,
    unseen,
    hidden,
    unfollowed,
    underClip,
  }: Omit<MovedTimes, 'lately'> & { toCome: readonly ChangedTime[] },
): Point[] {
  const [drawn, taken] = [without(now, former), without(former, now)]
  const follow = (point: Point): Point[] => toCome.reduce(movedPoints, [point])
  // The lane may follow later than the clips, and what was dragged goes along.
  const dragged = new Map(
    (drawn.length === taken.length ? drawn : []).flatMap((point, i): [Point, Point][] =>
      isDragged(taken[i]!, point) ? [[point, taken[i]!]] : [],
    ),
  )
  const held = new Set(dragged.values())
  // Live may have shown a time in the lane before the clips.
  const isStillToCome =
    unfollowed.length > toCome.length &&
    countLacking(former, inSession, unfollowed) <= countLacking(former, inSession, toCome)
  const times = isStillToCome ? unfollowed : toCome
  const place = (point: Point): Point[] => {
    const before = dragged.get(point)
    const [there, here] = (before ? [before, point] : []).map(
      (one) => times.reduce(movedPoints, [one])[0],
    )
    const [beat, ...values] = point
    if (!there) {
      const place = underClip?.(beat!)
      return place === undefined ? movedThrough(point, unseen) : [[place, ...values]]
    }
    const by = there[0]! - before![0]!
    // What went past that time, as with a dragged clip, is where Live had that.
    const isPast = !here || Math.abs(here[0]! - beat! - by) > NEAR
    return isPast ? hidden.reduce(movedPoints, [point]) : [[beat! + by, ...values]]
  }
  const placed = drawn.flatMap(place)
  const gone = taken.flatMap((point) => {
    const there = follow(point)
    // It only seemed to be where the person drew.
    return within(point, drawn) && !held.has(point)
      ? there.filter((one) => within(one, placed))
      : there
  })
  // Where the curve jumps, the first value stays the first.
  const first = new Set(now.filter((_, i) => sideOf(now, i) < 0))
  const [before, behind] = [true, false].map((isFirst) =>
    drawn.filter((point) => first.has(point) === isFirst).flatMap(place),
  )
  // Others may have the same points, as in a lane that came under a new name.
  const others = without(without(inSession, gone), placed)
  return [...before!, ...others, ...behind!].sort(([a], [b]) => a! - b!)
}
