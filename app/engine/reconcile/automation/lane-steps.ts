// The next thing to ask of the helper, to bring one of Live's lanes to what the session wants.
import { upperBound } from '@vantoro/core'
import type { Point } from '@vantoro/core'
import { KEPT_LANES, isTrivial, withDefaultPoint } from '../../sets/index.ts'
import type { LaneRecord } from '../../sets/index.ts'
import { samePoint } from '../../context/index.ts'
import { sameLoop } from './compare-lanes.ts'
import type { Grants, LaneName, LiveLane, WriteOp } from './helper-protocol.ts'

export const MAX_REQUEST_POINTS = 8000

export interface Step {
  op: WriteOp
  /** The lane may need another step after this one. */
  more: boolean
}

export interface StepGoal extends LaneName {
  api: boolean
  /** Null when the lane is to go. */
  want: LaneRecord | null
  /** Its "create" was sent already. */
  created: boolean
}

/** An envelope with a loop of its own is worth keeping even without points of its own. */
export const isEmpty = (
  { points, loop }: Pick<LaneRecord, 'points' | 'loop'>,
  { loopsOn }: Grants,
): boolean => isTrivial(points) && !(loopsOn && loop && points.length === 1)

export function nextStep(goal: StepGoal, lane: LiveLane | undefined, grants: Grants): Step | null {
  const { parent, target, clip, want } = goal
  if (goal.api) return lane && want ? loopStep(lane, want, grants) : null
  if (!want || isEmpty(want, grants)) {
    return lane && !isEmpty(lane, grants) ? clearStep(lane, grants) : null
  }
  if (lane) return loopStep(lane, want, grants) ?? spliceStep(lane, want)
  if (goal.created) return null
  return { op: { o: 'create', parent, target, ...(clip && { clip }) }, more: true }
}

function clearStep({ parent, target, ver, clip, points }: LiveLane, { removeOn }: Grants): Step {
  const op: WriteOp =
    clip || (removeOn && !KEPT_LANES.has(target))
      ? { o: 'remove', parent, target, ver }
      : { o: 'splice', parent, target, ver, i0: 1, del: points.length - 1, points: [] }
  return { op, more: false }
}

function loopStep(lane: LiveLane, { loop }: LaneRecord, { loopsOn }: Grants): Step | null {
  const { parent, target, ver, clip } = lane
  if (!clip || !loopsOn || loop === undefined || sameLoop(lane.loop, loop)) return null
  return { op: { o: 'loop', parent, target, ver, loop }, more: true }
}

function spliceStep(
  { parent, target, ver, points: present }: LiveLane,
  want: LaneRecord,
): Step | null {
  const splice = indexSplice(present, withDefaultPoint(want.points, present))
  if (!splice) return null
  const { i0 } = splice
  let { del, points } = splice
  const more = points.length > MAX_REQUEST_POINTS
  if (more) {
    points = points.slice(0, MAX_REQUEST_POINTS)
    // Old points before the piece's end go with it, however many: Live's list must stay sorted.
    const overtaken = upperBound(present, points.at(-1)![0]!) - i0
    del = Math.min(del, Math.max(MAX_REQUEST_POINTS, overtaken))
  }
  return { op: { o: 'splice', parent, target, ver, i0, del, points }, more }
}

/** The middle of `to` that replaces the middle of `from`; null when they are equal. */
function indexSplice(
  from: Point[],
  to: Point[],
): { i0: number; del: number; points: Point[] } | null {
  const shorter = Math.min(from.length, to.length)
  let i0 = 0
  while (i0 < shorter && samePoint(from[i0]!, to[i0]!)) i0++
  if (i0 === from.length && i0 === to.length) return null
  let tail = 0
  while (tail < shorter - i0 && samePoint(from.at(-1 - tail)!, to.at(-1 - tail)!)) tail++
  return { i0, del: from.length - tail - i0, points: to.slice(i0, to.length - tail) }
}
