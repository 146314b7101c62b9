// Automation goes along when the person moves time. The session's does so at once; Live tells of its own lane by lane, and
// later. Until then the session is ahead.
import type { Doc, DocOp } from '@vantoro/core'
import { LANES_TOLD_MS, movedPoints, onTrack, ownOnTrack, samePoints } from '../../context/index.ts'
import type { OwnTime } from '../../context/index.ts'
import type { LaneRecord } from '../../sets/index.ts'
import type { CaptureOptions, LaneRead, LanesById } from './lane-baseline.ts'
import { moveLane, withoutLate } from './lane-edits.ts'
import { hasMovedWith } from './moved-lane.ts'

/** A busy Live may tell so much later what the person has done. */
const TOLD_LATE_MS = 2000

export class LanesAhead {
  /** The person's latest time, with which the session's lanes have moved. */
  private latest: OwnTime | null = null
  /** By lane: the person's times of which Live is yet to tell there. The session has it behind them already. */
  private readonly times = new Map<string, OwnTime[]>()

  get isAny(): boolean {
    return this.times.size > 0
  }

  /** When the person last moved time. */
  get movedAt(): number {
    return this.latest?.at ?? -Infinity
  }

  forget(): void {
    this.times.clear()
  }

  /** The others are gone from Live. */
  keepOnly(lanes: LanesById): void {
    for (const id of this.times.keys()) if (!lanes.has(id)) this.times.delete(id)
  }

  isYetToMove(id: string, { points, parent }: LaneRecord): boolean {
    const times = this.times.get(id) ?? []
    return times.some(({ live }) => !samePoints(movedPoints(points, onTrack(live, parent)), points))
  }

  /** Live may tell only now that it has moved the lane, or that it hasn't: its automation may be locked to the song. */
  asFollowed(
    before: LaneRecord | undefined,
    id: string,
    lane: LaneRecord,
    { told }: LaneRead,
    { now = 0 }: CaptureOptions,
  ): LaneRecord | undefined {
    const times = this.times.get(id) ?? []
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
    if (left.length > 0) this.times.set(id, left)
    else this.times.delete(id)
    return before
  }

  /** The person's time, if Live has moved the new lane with it: it may tell of that after the clips. */
  timeOf(lane: LaneRecord, { told }: LaneRead, { times }: CaptureOptions): OwnTime | null {
    const own = ownOnTrack(times?.own, lane.parent)
    if (!own || lane.type === 'envelope') return null
    const hasMoved =
      times?.own === this.latest ||
      told?.get(lane)?.some(({ points }) => samePoints(movedPoints(points, own.live), lane.points))
    return hasMoved ? own : null
  }

  /** All lanes move with the person's time at once, also where Live is yet to tell of that or to show what others drew. */
  moveAll(
    doc: Doc,
    read: LaneRead,
    now: LanesById,
    { times, late }: CaptureOptions,
    told: readonly DocOp[],
  ): DocOp[] {
    const own = times?.own
    if (!own || own === this.latest) return []
    const toldBefore = this.movedAt
    this.latest = own
    const ids = new Set(told.map(({ id }) => id))
    const lanes = [...own.tracks].flatMap((track) => (track ? doc.children(track, 'lane') : []))
    return lanes.flatMap((lane): DocOp | [] => {
      const { id, parent } = lane
      const inLive = now.get(id)
      const points = withoutLate(inLive?.points ?? [], late?.get(id))
      const live = onTrack(own.live, parent)
      const isStill = samePoints(movedPoints(points, live), points)
      const versions = (inLive && read.told?.get(inLive)) ?? []
      const isTold = versions.some(
        ({ points: then, at }, i) =>
          i > 0 && at > toldBefore && hasMovedWith(live, versions[i - 1]!.points, then),
      )
      if (ids.has(id) || (!isStill && (isTold || own.live.drags))) return []
      const splice = moveLane(lane, times, inLive !== undefined)
      if (!splice) return []
      this.times.set(id, [...(this.times.get(id) ?? []), own])
      return { op: 'splice', id, ...splice }
    })
  }
}
