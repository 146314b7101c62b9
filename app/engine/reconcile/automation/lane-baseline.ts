// The lanes as Live had them at the last read or write. What a read has beyond that is the person's
// doing and becomes operations; what the document has beyond a read is to be written.
import { targetRef } from '@vantoro/core'
import type { ApplyResult, Doc, DocChange, DocNode, DocOp } from '@vantoro/core'
import { haveMoved, ownOnTrack } from '../../context/index.ts'
import type { OwnTime, SongTimes } from '../../context/index.ts'
import { isDefaultPoint, ownPoints } from '../../sets/index.ts'
import type { AutomationSnapshot, LaneRecord } from '../../sets/index.ts'
import { sameCurve, sameLoop } from './compare-lanes.ts'
import {
  clearOps,
  drawnLaneOps,
  drawnSince,
  editOps,
  loopOps,
  newLaneOps,
  toldSince,
  unseenInNew,
  withTime,
} from './lane-edits.ts'
import { hasTwin } from './lane-twins.ts'
import { LanesAhead } from './lanes-ahead.ts'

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

/** Behind the rack's id, a knob inside it without its place there. */
const knobInRack = (target: string): string | undefined =>
  /^[^:]+:[cn]:[0-9a-f]{6}:/.test(target) ? target.replace(/:[0-9a-f]{6}:[^:]+/, '') : undefined

/** Whether Live has the lane under another name, as the person has rearranged its rack. */
function isRenamed(lane: LaneRecord, before: LanesById, now: LanesById): boolean {
  const knob = knobInRack(lane.target)
  return (
    knob !== undefined &&
    now
      .entries()
      .some(
        ([id, one]) =>
          !before.has(id) &&
          one.parent === lane.parent &&
          knobInRack(one.target) === knob &&
          sameCurve(one, lane),
      )
  )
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
  /** Lanes that Live had when it joined, and that the session didn't take. */
  private readonly leftOver = new Set<string>()
  private readonly ahead = new LanesAhead()

  get lanes(): LanesById {
    return this.current
  }

  get refusedCount(): number {
    return this.refused.size
  }

  /** Live is yet to tell of automation that the person has moved. */
  get isAhead(): boolean {
    return this.ahead.isAny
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
    this.ahead.forget()
  }

  /**
   * The person deleted these in Live, or has them anew. When a track or a device comes back, whoever had
   * deleted it, its lanes must count as new, not as lanes that the session has removed since.
   */
  forgetFormer(changes: readonly DocChange[]): void {
    const nodes = changes.flatMap((change) =>
      change.kind === 'delete' || change.kind === 'create' ? change.node : [],
    )
    const ids = new Set(nodes.flatMap(({ id, type }) => (type === 'note' ? [] : id)))
    const isFormer = ({ parent, target }: LaneRecord): boolean =>
      ids.has(parent) || ids.has(targetRef(target) ?? '')
    if (ids.size > 0 && this.current.values().some(isFormer))
      this.current = new Map([...this.current].filter(([, lane]) => !isFormer(lane)))
  }

  /** Live has moved its lanes, and is yet to tell. */
  follow(own: OwnTime): void {
    this.current = withTime(this.current, own)
  }

  hasMoved({ lanes, told }: LaneRead): boolean {
    return [...lanes].some(([id, lane]) => {
      // A new lane may have moved before it is read.
      const before = this.current.get(id) ?? told?.get(lane)?.at(-2)
      return lane.type !== 'envelope' && haveMoved(before?.points ?? [], lane.points)
    })
  }

  /** While the person goes on recording, Live may have dropped the lane with a reload: what it had isn't deleted. */
  private kept(
    before: LaneRecord | undefined,
    now: LaneRecord,
    options: CaptureOptions,
  ): LaneRecord | undefined {
    if (!before || !isSwapped(now, options)) return before
    const pointsIn = ({ points }: LaneRecord): Set<string> => new Set(ownPoints(points).map(String))
    const [was, is] = [pointsIn(before), pointsIn(now)]
    // Points that were moved are as many as before.
    return is.size < was.size && is.isDisjointFrom(was) ? undefined : before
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
    this.ahead.keepOnly(now)

    const ops: DocOp[] = []
    const early: string[] = []
    for (const [id, lane] of now) {
      if (!doc.has(lane.parent)) continue
      const [known, node] = [this.kept(before.get(id), lane, options), doc.get(id)]
      const base = this.ahead.asFollowed(known, id, lane, read, options)
      if (lane.api) ops.push(...(node ? this.apiLoopOps(node, lane, base, options) : []))
      if (lane.api || (base && sameCurve(base, lane))) continue
      const told = toldSince(known, lane, read)
      const last = told.at(-1)!
      // Where Live had no lane just now, what the session has comes from others who drew at the same time.
      const isNew = !base && !options.livesWord && lastOwners.has(lane.parent)
      if (node) {
        const former = base?.points ?? (isNew ? lane.points.filter(isDefaultPoint) : undefined)
        // What was drawn since is where it went with the person's time.
        const { movedAt } = this.ahead
        const moved = { ...last, at: Math.max(last.at, movedAt), movedAt }
        const since = base === known ? told : [moved]
        ops.push(...editOps(node, lane, base, options, since, former))
      }
      // The device may still turn out to be one that the session knows under another id.
      else if (!options.livesWord && lacksDevice(doc, lane)) early.push(id)
      else if (isNew && told.length > 1) ops.push(...drawnLaneOps(id, lane, options, told))
      else {
        const { times } = options
        // Of a lane that others have cleared only what is new stands.
        const isCleared = base && !this.leftOver.has(id)
        const own = ownOnTrack(times?.own, lane.parent)
        const drawn = ownPoints(isCleared ? drawnSince(base, lane, own) : lane.points)
        if (base && drawn.length === 0) continue
        const points = [...lane.points.filter(isDefaultPoint), ...drawn]
        const isCopied = !base && !lastOwners.has(lane.parent)
        const unseen = times && unseenInNew(doc, lane, last, isCopied, times)
        const moved = this.ahead.timeOf(lane, read, options)
        ops.push(...newLaneOps(id, { ...lane, points }, moved, unseen))
      }
    }
    for (const [id, lane] of before) {
      if (lane.api || read.lanes.has(id) || !doc.has(id) || isUnread(read, id)) continue
      // An owner that is listed for the first time can't have lost anything.
      const wasListed = read.owners.has(lane.parent) && lastOwners.has(lane.parent)
      const isOwn = !isSwapped(lane, options) || isRenamed(lane, before, read.lanes)
      if (wasListed && isOwn && !hasTwin(lane, read.lanes))
        ops.push(...clearOps(doc.get(id)!, lane, options))
    }
    ops.push(...this.ahead.moveAll(doc, read, now, options, ops))
    for (const id of this.leftOver) if (doc.has(id)) this.leftOver.delete(id)
    for (const id of this.refused) if (!now.has(id) || doc.has(id)) this.refused.delete(id)
    this.refuse(early)
    return ops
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
      if (lane && this.ahead.isYetToMove(id, lane)) continue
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
