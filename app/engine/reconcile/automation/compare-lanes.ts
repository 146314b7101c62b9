// When two lanes count as the same.
import { samePoints, sameValue } from '../../context/index.ts'
import type { LaneRecord } from '../../sets/index.ts'

type Curve = Pick<LaneRecord, 'points' | 'loop'>

/** A loop that isn't known matches anything; null matches only null. */
export const sameLoop = (a: Curve['loop'], b: Curve['loop']): boolean =>
  a === undefined || b === undefined || sameValue(a, b, 'loop')

export const sameCurve = (a: Curve, b: Curve): boolean =>
  sameLoop(a.loop, b.loop) && samePoints(a.points, b.points)
