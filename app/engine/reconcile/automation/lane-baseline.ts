// The lanes as Live had them at the last read or write. What a read has beyond that is the person's
// doing and becomes operations; what the document has beyond a read is to be written.
import {
  SONG_ID,
  applySplice,
  diffPointRanges,
  diffPoints,
  pointsOf,
  targetRef,
} from '@vantoro/core'
import type { ApplyResult, Doc, DocChange, DocNode, DocOp, Point, SpliceOp } from '@vantoro/core'
import { isDefaultPoint, ownPoints } from '../../sets/index.ts'
import type { AutomationSnapshot, LaneRecord, ToldLane } from '../../sets/index.ts'
import {
  LANES_TOLD_MS,
  haveMoved,
  movedPoint,
  movedPoints,
  onTrack,
  ownOnTrack,
  pointsBeside,
  samePoint,
  samePoints,
} from '../../context/index.ts'
import type { ChangedTime, OwnTime, SongTimes } from '../../context/index.ts'
import { sameCurve, sameLoop } from './compare-lanes.ts'
import { createLane, loopOf } from './doc-lanes.ts'
import { hasTwin } from './lane-twins.ts'
import { NEAR, areMoved, copiedLate, drawnSplice, hasMovedWith } from './moved-lane.ts'

export type LanesById = ReadonlyMap<string, LaneRecord>

/** A snapshot with its lanes by id. */
export interface LaneRead extends Omit<AutomationSnapshot, 'lanes'> {
  lanes: LanesById
}

export interface CaptureOptions {
  /** Live's lanes become the session's, whatever that holds. */
  livesWord: boolean
  /** Devices that Live reloaded lately: it drops their automation, which nobody asked for. */
  reloaded: ReadonlySet<string>
  times?: SongTimes | undefined
  /** By lane: points that were written into Live so lately that the person may have moved time before. */
  late?: ReadonlyMap<string, ReadonlySet<string>> | undefined
  /** When others last drew in the lane. */
  drawnAt(id: string): number
  now?: number
}

/** A busy Live may tell so much later what the person has done. */
const TOLD_LATE_MS = 2000
/** Whoever draws so soon after a clip has moved has aimed at where it was. */
const AIMS_MS = 100

type Splice = NonNullable<ReturnType<typeof diffPoints>>

const NO_DEVICE: ReadonlySet<string> = new Set(['mixer', 'clip', 'midi'])

function laneDeviceId(target: string): string {
  const first = target.split(':', 1)[0]!
  return NO_DEVICE.has(first) ? '' : first
}

/** Whether the lane moves a knob of a device that the document lacks. */
export function lacksDevice(doc: Doc, { target }: LaneRecord): boolean {
  const device = laneDeviceId(target)
  return device !== '' && !doc.has(device)
}

/** Whether Live may have dropped the lane by itself. */
export const isSwapped = (
  { parent, target }: LaneRecord,
  { reloaded }: Pick<CaptureOptions, 'reloaded'>,
): boolean => reloaded.has(parent) || reloaded.has(laneDeviceId(target))

const without = (points: readonly Point[], others: ReadonlySet<string> | undefined): Point[] =>
  points.filter((point) => !others?.has(String(point)))

/** Without what was there before, which may have moved with the person's time. */
function drawnSince({ points }: LaneRecord, now: LaneRecord, own?: OwnTime | null): Point[] {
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

/** How others have moved time that Live had yet to show in the new lane of a copied track. */
function unseenInCopy(
  doc: Doc,
  { parent, points }: LaneRecord,
  times: SongTimes | undefined,
): readonly ChangedTime[] | undefined {
  const lately = times?.unseen(parent) ?? []
  if (lately.length === 0) return undefined
  const lanes = doc.children(SONG_ID, 'track').flatMap(({ id }) => doc.children(id, 'lane'))
  return copiedLate(points, lanes.map(pointsOf), lately)
}

/** Drawn just before the person moved time, it stays if the session refuses that. */
function newLaneOps(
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

/** Whether the read can't tell what Live has of this lane. */
export const isUnread = (read: LaneRead, id: string): boolean =>
  read.unreadable?.has(id) === true || (read.incomplete === true && !read.lanes.has(id))

export class LaneBaseline {
  /** Replaced, never changed: its identity tells whether anything moved. */
  private current: LanesById = new Map()
  private lastOwners: ReadonlySet<string> = new Set()
  /** Envelopes of the scripting interface that Live has and the document doesn't have yet. */
  private readonly awaiting = new Set<string>()
  /** Such envelopes once they reached the document: their loop is Live's to tell. */
  private readonly livesFirst = new Set<string>()
  /** Lanes that the document can't take yet. They stay in Live, and each read tries again. */
  private readonly refused = new Set<string>()
  /** The person's latest time, with which the session's lanes have moved. */
  private latest: OwnTime | null = null
  /** By lane: the person's times of which Live is yet to tell there. The session has it behind them already. */
  private readonly ahead = new Map<string, OwnTime[]>()
  /** Lanes that Live had when it joined, and that the session didn't take. */
  private readonly leftOver = new Set<string>()

  get lanes(): LanesById {
    return this.current
  }

  get refusedCount(): number {
    return this.refused.size
  }

  /** Live is yet to tell of automation that the person has moved. */
  get isAhead(): boolean {
    return this.ahead.size > 0
  }

  awaits(id: string): boolean {
    return this.awaiting.has(id)
  }

  rebase(lanes: LanesById, owners: ReadonlySet<string>): void {
    this.current = lanes
    this.lastOwners = owners
  }

  /** The session's lanes are to replace these of Live's. */
  giveWay(doc: Doc, lanes: LanesById, owners: ReadonlySet<string>): void {
    this.rebase(lanes, owners)
    for (const id of lanes.keys()) if (!doc.has(id)) this.leftOver.add(id)
  }

  forgetWaits(): void {
    this.awaiting.clear()
    this.livesFirst.clear()
    this.refused.clear()
    this.leftOver.clear()
    this.ahead.clear()
  }

  /**
   * The person deleted these in Live. When its Undo brings a track or a device back, the lanes that went
   * with it must count as new, not as lanes that the session has removed since.
   */
  forgetDeleted(changes: readonly DocChange[]): void {
    const nodes = changes.flatMap((change) => (change.kind === 'delete' ? change.node : []))
    const gone = new Set(nodes.flatMap(({ id, type }) => (type === 'note' ? [] : id)))
    const isLost = ({ parent, target }: LaneRecord): boolean =>
      gone.has(parent) || gone.has(targetRef(target) ?? '')
    if (gone.size > 0 && this.current.values().some(isLost))
      this.current = new Map([...this.current].filter(([, lane]) => !isLost(lane)))
  }

  hasMoved({ lanes, told }: LaneRead): boolean {
    return [...lanes].some(([id, lane]) => {
      // A new lane may have moved before it is read.
      const before = this.current.get(id) ?? told?.get(lane)?.at(-2)
      return lane.type !== 'envelope' && haveMoved(before?.points ?? [], lane.points)
    })
  }

  /** Takes the read as the new baseline, and gives the operations that share what changed in Live. */
  capture(doc: Doc, read: LaneRead, options: CaptureOptions): DocOp[] {
    const { current: before, lastOwners } = this
    const now = new Map<string, LaneRecord>()
    for (const [id, lane] of read.lanes) {
      if (lane.api && !doc.has(id)) this.awaiting.add(id)
      else {
        if (this.awaiting.delete(id)) this.livesFirst.add(id)
        now.set(id, lane)
      }
    }
    this.agree(doc, read, now)
    this.lastOwners = read.owners
    for (const id of this.ahead.keys()) if (!now.has(id)) this.ahead.delete(id)

    const ops: DocOp[] = []
    const early: string[] = []
    for (const [id, lane] of now) {
      if (!doc.has(lane.parent)) continue
      const [base, node] = [this.asFollowed(before.get(id), id, lane, read, options), doc.get(id)]
      if (lane.api) ops.push(...(node ? this.apiLoopOps(node, lane, base, options) : []))
      else if (!base || !sameCurve(base, lane)) {
        const told = toldSince(before.get(id), lane, read)
        const { at } = told.at(-1)!
        // Where Live had no lane just now, what the session has comes from others who drew at the same time.
        const isNew = !base && !options.livesWord && lastOwners.has(lane.parent)
        const former = base?.points ?? (isNew ? lane.points.filter(isDefaultPoint) : undefined)
        if (node) {
          // What was drawn since is where it went with the person's time.
          const isFollowed = base !== before.get(id)
          const movedAt = this.latest?.at ?? -Infinity
          let since = isFollowed ? [{ ...told.at(-1)!, at: Math.max(at, movedAt), movedAt }] : told
          if (!former && !options.livesWord && options.drawnAt(id) > at)
            since = [{ ...told.at(-1)!, points: drawnOver(lane.points, pointsOf(node)) }]
          ops.push(...editOps(node, lane, base, options, since, former))
        }
        // The device may still turn out to be one that the session knows under another id.
        else if (!options.livesWord && lacksDevice(doc, lane)) early.push(id)
        else {
          // Of a lane that others have cleared only what is new stands.
          const isCleared = base && !this.leftOver.has(id)
          const drawn = ownPoints(
            isCleared
              ? drawnSince(base, lane, ownOnTrack(options.times?.own, lane.parent))
              : lane.points,
          )
          const points = [...lane.points.filter(isDefaultPoint), ...drawn]
          if (isNew && told.length > 1) ops.push(...drawnLaneOps(id, lane, options, told))
          else if (!base || drawn.length > 0) {
            const { times } = options
            const isCopied = !base && !lastOwners.has(lane.parent)
            const unseen =
              (isCopied && unseenInCopy(doc, lane, times)) ||
              times?.unseen(lane.parent, at - AIMS_MS)
            const own = this.timeOf(lane, read, options)
            ops.push(...newLaneOps(id, { ...lane, points }, own, unseen))
          }
        }
      }
    }
    for (const [id, lane] of before) {
      if (lane.api || read.lanes.has(id) || !doc.has(id) || isUnread(read, id)) continue
      // An owner that is listed for the first time can't have lost anything.
      const wasListed = read.owners.has(lane.parent) && lastOwners.has(lane.parent)
      if (wasListed && !isSwapped(lane, options) && !hasTwin(lane, read.lanes))
        ops.push(...clearOps(doc.get(id)!, lane, options))
    }
    ops.push(...this.unseenOps(doc, read, now, options, ops))
    for (const id of this.leftOver) if (doc.has(id)) this.leftOver.delete(id)
    for (const id of this.refused) if (!now.has(id) || doc.has(id)) this.refused.delete(id)
    this.refuse(early)
    return ops
  }

  /** All lanes move with the person's time at once, also where Live is yet to tell of that or to show what others drew. */
  private unseenOps(
    doc: Doc,
    read: LaneRead,
    now: LanesById,
    { times, late }: CaptureOptions,
    told: readonly DocOp[],
  ): DocOp[] {
    const own = times?.own
    if (!own || own === this.latest) return []
    const toldBefore = this.latest?.at ?? -Infinity
    this.latest = own
    const ids = new Set(told.map(({ id }) => id))
    const lanes = [...own.tracks].flatMap((track) => (track ? doc.children(track, 'lane') : []))
    return lanes.flatMap((lane): DocOp | [] => {
      const { id, parent } = lane
      const inLive = now.get(id)
      const points = without(inLive?.points ?? [], late?.get(id))
      const live = onTrack(own.live, parent)
      const isStill = samePoints(movedPoints(points, live), points)
      const versions = (inLive && read.told?.get(inLive)) ?? []
      const isTold = versions.some(
        ({ points: then, at }, i) =>
          i > 0 && at > toldBefore && hasMovedWith(live, versions[i - 1]!.points, then),
      )
      if (ids.has(id) || (!isStill && (isTold || own.live.drags))) return []
      const splice = moveLane(lane, times)
      if (!splice) return []
      this.ahead.set(id, [...(this.ahead.get(id) ?? []), own])
      return { op: 'splice', id, ...splice }
    })
  }

  /** The person's time, if Live has moved the new lane with it: it may tell of that after the clips. */
  private timeOf(lane: LaneRecord, { told }: LaneRead, { times }: CaptureOptions): OwnTime | null {
    const own = ownOnTrack(times?.own, lane.parent)
    if (!own || lane.type === 'envelope') return null
    const hasMoved =
      times?.own === this.latest ||
      told?.get(lane)?.some(({ points }) => samePoints(movedPoints(points, own.live), lane.points))
    return hasMoved ? own : null
  }

  /** Live may tell only now that it has moved the lane, or that it hasn't: its automation may be locked to the song. */
  private asFollowed(
    before: LaneRecord | undefined,
    id: string,
    lane: LaneRecord,
    { told }: LaneRead,
    { now = 0 }: CaptureOptions,
  ): LaneRecord | undefined {
    const times = this.ahead.get(id) ?? []
    const changedAt = told?.get(lane)?.at(-1)?.at ?? -Infinity
    const left = times.filter(({ live, at }) => {
      const time = onTrack(live, lane.parent)
      const isTold = before && hasMovedWith(time, before.points, lane.points)
      if (!isTold && now < at + LANES_TOLD_MS) return true
      // A busy Live may have got the lane only after that.
      if (isTold || changedAt < at - TOLD_LATE_MS)
        before &&= { ...before, points: movedPoints(before.points, time) }
      return false
    })
    if (left.length > 0) this.ahead.set(id, left)
    else this.ahead.delete(id)
    return before
  }

  private isYetToMove(id: string, { points, parent }: LaneRecord): boolean {
    const times = this.ahead.get(id) ?? []
    return times.some(({ live }) => !samePoints(movedPoints(points, onTrack(live, parent)), points))
  }

  noteResults(results: readonly ApplyResult[]): void {
    const dropped = results.filter(({ status, op }) => status === 'dropped' && op.op === 'create')
    this.refuse(dropped.map(({ op }) => op.id))
  }

  private refuse(ids: readonly string[]): void {
    if (ids.length === 0) return
    for (const id of ids) this.refused.add(id)
    this.current = new Map([...this.current].filter(([id]) => !this.refused.has(id)))
  }

  /** Live now has these lanes under the read's owners. */
  agree(doc: Doc, read: LaneRead, lanes: LanesById): void {
    const next = new Map<string, LaneRecord>()
    for (const [id, lane] of this.current) {
      if (!read.owners.has(lane.parent) || (isUnread(read, id) && doc.has(id))) next.set(id, lane)
    }
    for (const [id, lane] of lanes) if (!this.isUnshared(doc, id, lane)) next.set(id, lane)
    this.current = next
  }

  /** Whether the session can't take this lane of Live's yet, and so has no say about it. */
  private isUnshared(doc: Doc, id: string, { parent }: LaneRecord): boolean {
    return !doc.has(id) && (this.refused.has(id) || !doc.has(parent))
  }

  /** Whether a lane that the session lacks is to stay in Live all the same. */
  stays(doc: Doc, id: string, lane: LaneRecord, wanted: LanesById): boolean {
    return this.isUnshared(doc, id, lane) || (this.leftOver.has(id) && hasTwin(lane, wanted))
  }

  /** The ids of the lanes in which Live differs from the document. */
  changedLanes(doc: Doc, read: LaneRead, wanted: LanesById): Set<string> {
    const changed = new Set<string>()
    for (const [id, want] of wanted) {
      const lane = read.lanes.get(id)
      if (lane && this.isYetToMove(id, lane)) continue
      if (!lane) {
        const isWithheld = read.unreadable?.has(id) || (read.incomplete && this.current.has(id))
        if (!want.api && !isWithheld) changed.add(id)
      } else if (want.api ? !sameLoop(want.loop, lane.loop) : !sameCurve(want, lane))
        changed.add(id)
    }
    for (const [id, lane] of read.lanes) {
      if (!wanted.has(id) && !lane.api && !this.stays(doc, id, lane, wanted)) changed.add(id)
    }
    return changed
  }

  private apiLoopOps(
    node: DocNode,
    lane: LaneRecord,
    base: LaneRecord | undefined,
    options: CaptureOptions,
  ): DocOp[] {
    if (lane.loop === undefined) return []
    // No loop is what a reload leaves, and what an envelope starts with that came from the session.
    const cameFromSession = !base && !options.livesWord && !this.livesFirst.has(node.id)
    if (lane.loop === null && (cameFromSession || isSwapped(lane, options))) return []
    this.livesFirst.delete(node.id)
    return loopOps(node, lane, base)
  }
}

/** The lane follows the person's time. */
function moveLane(lane: DocNode, { own, inPlace }: SongTimes): Splice | null {
  const points = pointsOf(lane)
  const time = onTrack(own!.session, lane.parent)
  const others = inPlace.get(lane.id)
  const isOthers = (point: Point): boolean => others?.has(String(point)) === true
  const after = points.flatMap((one) => (isOthers(one) ? [one] : movedPoint(one, time)))
  return diffPoints(
    points,
    after.sort(([a], [b]) => a! - b!),
    samePoint,
  )
}

/** What Live has told of the lane since `base`, or at least what it is now. */
function toldSince(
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
    samePoints(movedPoints(without(former, others), own!.live), without(points, others))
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

function editOps(
  node: DocNode,
  lane: LaneRecord,
  base: LaneRecord | undefined,
  options: CaptureOptions,
  told: readonly ToldLane[],
  former = pointsOf(node),
): DocOp[] {
  const { times } = options
  const isAlone = !times || (!times.own && times.unseen(node.parent).length === 0)
  const ops: SpliceOp[] = []
  let [after, before] = [node, former]
  // Time may have moved between one change and the next.
  for (const one of isAlone ? told.slice(-1) : told) {
    const drawn = drawOps(after, one, before, options)
    for (const op of drawn) times?.inLive.set(op, { ...one, former: before })
    after = drawn.reduce(splicedNode, after)
    before = one.points
    ops.push(...drawn)
  }
  return [...ops, ...loopOps(node, lane, base)]
}

/** Time may have moved between one change of the new lane and the next. */
function drawnLaneOps(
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
function clearOps(node: DocNode, lane: LaneRecord, { times, now = 0 }: CaptureOptions): DocOp[] {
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

function loopOps(node: DocNode, { loop }: LaneRecord, base: LaneRecord | undefined): DocOp[] {
  if (loop === undefined || sameLoop(loop, loopOf(node))) return []
  if (base?.loop !== undefined && sameLoop(loop, base.loop)) return []
  return [{ op: 'set', id: node.id, props: { loop } }]
}
