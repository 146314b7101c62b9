// What the person has changed in a lane of Live's, as operations that do the same where the session has it: others may
// have drawn there as well, or moved time that Live had yet to show.
import { SONG_ID, applySplice, diffPointRanges, diffPoints, pointsOf } from '@vantoro/core'
import type { Doc, DocNode, DocOp, Point, SpliceOp } from '@vantoro/core'
import {
  LANES_TOLD_MS,
  SAME_BEAT,
  movedPoint,
  movedPoints,
  onTrack,
  ownOnTrack,
  pointsBeside,
  samePoint,
  samePoints,
} from '../../context/index.ts'
import type { ChangedTime, MovedTime, OwnTime, SongTimes } from '../../context/index.ts'
import { isDefaultPoint, ownPoints } from '../../sets/index.ts'
import type { LaneRecord, ToldLane } from '../../sets/index.ts'
import { sameLoop } from './compare-lanes.ts'
import { createLane, loopOf } from './doc-lanes.ts'
import type { CaptureOptions, LaneRead, LanesById } from './lane-baseline.ts'
import { NEAR, areMoved, copiedLate, drawnSplice } from './moved-lane.ts'

/** Whoever draws so soon after a clip has moved has aimed at where it was. */
const AIMS_MS = 100

type Splice = NonNullable<ReturnType<typeof diffPoints>>

/** `late`: what Live has got so lately that the person may have moved time before. */
export const withoutLate = (
  points: readonly Point[],
  late: ReadonlySet<string> | undefined,
): Point[] => points.filter((point) => !late?.has(String(point)))

/** Without what was there before, which may have moved with the person's time. */
export function drawnSince({ points }: LaneRecord, now: LaneRecord, own?: OwnTime | null): Point[] {
  const before = [points, own ? movedPoints(points, own.live) : []]
  return before.reduce(
    (drawn, old) => diffPointRanges(old, drawn, samePoint).flatMap((range) => range.points),
    now.points,
  )
}

/** What came with a clip or track, where others have drawn in it since. */
function drawnOver(points: readonly Point[], drawn: readonly Point[]): Point[] {
  const others = ownPoints(drawn)
  const [from = Infinity, to = Infinity] = [others.at(0)?.[0], others.at(-1)?.[0]]
  return [
    ...points.filter(([beat]) => beat! < from),
    ...others,
    ...points.filter(([beat]) => beat! > to),
  ]
}

/** How others have moved time that Live had yet to show in the new lane. `isCopied`: it came with its track. */
export function unseenInNew(
  doc: Doc,
  { parent, points }: LaneRecord,
  { at }: ToldLane,
  isCopied: boolean,
  times: SongTimes,
): readonly ChangedTime[] {
  const lately = isCopied ? times.unseen(parent) : []
  const tracks = lately.length > 0 ? doc.children(SONG_ID, 'track') : []
  const lanes = tracks.flatMap(({ id }) => doc.children(id, 'lane'))
  return copiedLate(points, lanes.map(pointsOf), lately) ?? times.unseen(parent, at - AIMS_MS)
}

/** Drawn just before the person moved time, it stays if the session refuses that. */
export function newLaneOps(
  id: string,
  lane: LaneRecord,
  own: OwnTime | null,
  unseen: readonly ChangedTime[] = [],
): DocOp[] {
  const drawn = own ? movedPoints(lane.points, own.back) : lane.points
  const points = unseen.reduce(movedPoints, drawn)
  const splice = own && diffPoints(points, movedPoints(points, own.session), samePoint)
  const create = createLane(id, { ...lane, points })
  return splice ? [create, { op: 'splice', id, ...splice }] : [create]
}

/** Live copies automation along with duplicated time, but not in a lane that it lacks. */
function copiedPoints(points: readonly Point[], { from, by }: MovedTime): Point[] {
  return points
    .filter(([beat]) => beat! > from - by - SAME_BEAT && beat! < from - SAME_BEAT)
    .map(([beat, ...values]) => [beat! + by, ...values])
}

/** `copied`: duplicated time has them twice. `inPlace`: these stay. */
function pointsAfter(
  points: readonly Point[],
  time: ChangedTime,
  copied?: MovedTime,
  inPlace?: ReadonlySet<string>,
): Point[] {
  const after = points.flatMap((one) => (inPlace?.has(String(one)) ? [one] : movedPoint(one, time)))
  if (copied) after.push(...copiedPoints(points, copied))
  return after.sort(([a], [b]) => a! - b!)
}

/** The lane follows the person's time. */
export function moveLane(
  lane: DocNode,
  { own, inPlace }: SongTimes,
  isInLive = true,
): Splice | null {
  const points = pointsOf(lane)
  const time = onTrack(own!.session, lane.parent)
  const copied = isInLive ? undefined : own!.copied
  return diffPoints(points, pointsAfter(points, time, copied, inPlace.get(lane.id)), samePoint)
}

/** All lanes of the session follow it, with copies in duplicated time. */
export const timeOps = (doc: Doc, times: SongTimes): DocOp[] =>
  [...times.own!.tracks].flatMap((track) =>
    (track ? doc.children(track, 'lane') : []).flatMap((lane): DocOp | [] => {
      const splice = moveLane(lane, times, false)
      return splice ? { op: 'splice', id: lane.id, ...splice } : []
    }),
  )

/** The same with Live's lanes. */
export const withTime = (lanes: LanesById, { tracks, live, copied }: OwnTime): LanesById =>
  new Map(
    Array.from(lanes, ([id, lane]) => {
      const { parent, points } = lane
      if (!tracks.has(parent)) return [id, lane]
      return [id, { ...lane, points: pointsAfter(points, onTrack(live, parent), copied) }]
    }),
  )

/** What Live has told of the lane since `base`, or at least what it is now. */
export function toldSince(
  base: LaneRecord | undefined,
  lane: LaneRecord,
  { told, tellsAfterMs = 0 }: LaneRead,
): readonly ToldLane[] {
  const all = told?.get(lane) ?? [{ points: lane.points, at: Infinity, since: Infinity }]
  const start = all.findLastIndex(({ points }) =>
    base ? points === base.points : ownPoints(points).length === 0,
  )
  const isKnown = start >= 0 ? start < all.length - 1 : !base
  return all.slice(isKnown ? start + 1 : -1).map(({ points, at, since }) => ({
    points,
    at: at - tellsAfterMs,
    since: since - tellsAfterMs,
  }))
}

/** Where the person only moved time, that also moves what others have drawn and this Live is yet to show. */
function drawOps(
  node: DocNode,
  { points, at, since, movedAt = -Infinity }: ToldLane & { movedAt?: number },
  former: Point[],
  { times, late }: Pick<CaptureOptions, 'times' | 'late'>,
): SpliceOp[] {
  const asOps = (splice: Splice | null): SpliceOp[] =>
    splice ? [{ op: 'splice', id: node.id, ...splice }] : []
  const own = node.type === 'lane' ? ownOnTrack(times?.own, node.parent) : null
  const isMoved = (others?: ReadonlySet<string>): boolean =>
    samePoints(movedPoints(withoutLate(former, others), own!.live), withoutLate(points, others))
  if (own && (isMoved() || isMoved(late?.get(node.id)))) return asOps(moveLane(node, times!))
  const unseenAt = (when?: number): readonly ChangedTime[] =>
    (node.type === 'lane' && times?.unseen(node.parent, when)) || []
  const hasMoved = (time: ChangedTime): boolean =>
    samePoints(movedPoints(former, time), points) && !samePoints(former, points)
  // The person has moved the same time as others just before, whose apps see to the lane.
  if (!own && unseenAt().some(hasMoved)) return []
  // Nobody aimed before they moved the time themselves.
  const aimedAt = Math.max(at - AIMS_MS, movedAt)
  for (const time of unseenAt(aimedAt))
    times!.noteDeleted(node.id, pointsBeside(points, former), time)
  // Duplicated time both moves what is there and brings copies.
  const move = own && areMoved(former, own.live, points) ? moveLane(node, times!) : null
  const after = move ? splicedNode(node, move) : node
  const seenAt = move ? at : aimedAt
  // The clips have moved with the person's time already, and the lane is yet to.
  const ownSince = own && !move && at < own.at ? own : null
  const { splice, isInSight } = drawnSplice(
    pointsOf(after),
    move ? movedPoints(former, own!.live) : former,
    points,
    {
      lately: unseenAt(),
      unseen: unseenAt(seenAt),
      hidden: unseenAt(at),
      unfollowed: unseenAt(since),
      underClip: (beat) => times?.underClip(node.parent, beat, seenAt, ownSince),
    },
  )
  const ops = asOps(
    move
      ? diffPoints(pointsOf(node), pointsOf(splice ? splicedNode(after, splice) : after), samePoint)
      : splice,
  )
  if (isInSight) for (const op of ops) times?.inSight.set(op, at)
  return ops
}

/** `former`: what Live had there before. It came with a clip or track if that isn't known. */
export function editOps(
  node: DocNode,
  lane: LaneRecord,
  base: LaneRecord | undefined,
  options: CaptureOptions,
  told: readonly ToldLane[],
  former?: Point[],
): DocOp[] {
  const { times } = options
  const present = pointsOf(node)
  const last = told.at(-1)!
  const isDrawnOver = !former && !options.livesWord && options.drawnAt(node.id) > last.at
  const news = isDrawnOver ? [{ ...last, points: drawnOver(lane.points, present) }] : told
  const isAlone = !times || (!times.own && times.unseen(node.parent).length === 0)
  const ops: SpliceOp[] = []
  let [after, before] = [node, former ?? present]
  // Time may have moved between one change and the next.
  for (const one of isAlone ? news.slice(-1) : news) {
    const drawn = drawOps(after, one, before, options)
    for (const op of drawn) times?.inLive.set(op, { ...one, former: before })
    after = drawn.reduce(splicedNode, after)
    before = one.points
    ops.push(...drawn)
  }
  return [...ops, ...loopOps(node, lane, base)]
}

/** Time may have moved between one change of the new lane and the next. */
export function drawnLaneOps(
  id: string,
  lane: LaneRecord,
  options: CaptureOptions,
  told: readonly ToldLane[],
): DocOp[] {
  const before = lane.points.filter(isDefaultPoint)
  const create = createLane(id, { ...lane, points: before })
  const node: DocNode = { ...create, order: null }
  return [create, ...editOps(node, lane, undefined, options, told, before)]
}

function splicedNode(node: DocNode, splice: Splice): DocNode {
  const points = [...pointsOf(node)]
  applySplice(points, splice)
  return { ...node, props: { ...node.props, points } }
}

/** What others have added to the points that Live had, also where they have moved or changed those. */
function drawnBeside(inLive: Point[], present: Point[]): Point[] {
  const known = pointsBeside(inLive, present)
  const isKnown = (test: (one: Point) => boolean): boolean => {
    const at = known.findIndex(test)
    if (at >= 0) known.splice(at, 1)
    return at >= 0
  }
  const others = new Set(
    pointsBeside(present, inLive)
      .filter((point) => !isKnown(([, ...values]) => samePoint(values, point.slice(1))))
      .filter(([beat]) => !isKnown(([before]) => Math.abs(before! - beat!) < NEAR)),
  )
  return present.filter((point) => isDefaultPoint(point) || others.has(point))
}

/** The relay keeps the lane if others have drawn there by then. */
export function clearOps(
  node: DocNode,
  lane: LaneRecord,
  { times, now = 0 }: CaptureOptions,
): DocOp[] {
  const { id } = node
  const own = node.type === 'lane' ? ownOnTrack(times?.own, node.parent) : null
  const isCut = own && ownPoints(movedPoints(lane.points, own.live)).length === 0
  const followed = isCut ? moveLane(node, times!) : null
  const present = pointsOf(followed ? splicedNode(node, followed) : node)
  const left = drawnBeside(lane.points, present)
  const isEmpty = ownPoints(left).length === 0
  const clear = isEmpty ? diffPoints(ownPoints(pointsOf(node)), []) : null
  const ranges = isEmpty ? (clear ? [clear] : []) : diffPointRanges(pointsOf(node), left)
  const ops = ranges.map((range): SpliceOp => ({ op: 'splice', id, ...range }))
  for (const op of ops) {
    times?.inSight.set(op, -Infinity)
    times?.inLive.set(op, { former: lane.points, points: [], at: now - LANES_TOLD_MS })
  }
  // It may all have gone with clips whose change the session has refused.
  const isGone = isEmpty && !ops.some((op) => times?.goesBack(op))
  return isGone ? [...ops, { op: 'delete', id }] : ops
}

export function loopOps(
  node: DocNode,
  { loop }: LaneRecord,
  base: LaneRecord | undefined,
): DocOp[] {
  if (loop === undefined || sameLoop(loop, loopOf(node))) return []
  if (base?.loop !== undefined && sameLoop(loop, base.loop)) return []
  return [{ op: 'set', id: node.id, props: { loop } }]
}
