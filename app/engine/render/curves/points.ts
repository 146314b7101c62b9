// Automation curves, evaluated as Live does it: partly in single precision, and a curved segment as
// sixteen straight pieces.
import { clamp, isFiniteNumber } from '@vantoro/core'
import { countLeading, round6 } from '../base/numbers.ts'
import type { Pass } from '../notes/types.ts'
import type { CurvePoint, CurveShape } from './types.ts'

/** A point before this beat is the one that Live gives every envelope by default. */
export const LIVE_FIRST_POINT = -1_000_000
export const LIVE_CURVE_PIECES = 16

/** From points as the document stores them. */
export function curvePoints(stored: unknown): CurvePoint[] {
  const points: CurvePoint[] = []
  for (const entry of Array.isArray(stored) ? (stored as unknown[]) : []) {
    if (!Array.isArray(entry)) continue
    const [beat, value] = entry as unknown[]
    if (!isFiniteNumber(beat) || !isFiniteNumber(value) || beat < LIVE_FIRST_POINT) continue
    const shape = shapeOf(entry)
    points.push(shape ? { beat, value, shape } : { beat, value })
  }
  return points.sort((a, b) => a.beat - b.beat)
}

function shapeOf(entry: unknown[]): CurveShape | undefined {
  if (entry.length < 6) return undefined
  const [c1x = 0, c1y = 0, c2x = 0, c2y] = entry.slice(2, 6).filter(isFiniteNumber)
  return c2y === undefined || (c1x === c1y && c2x === c2y) ? undefined : [c1x, c1y, c2x, c2y]
}

export const lerpLive = (a: number, b: number, fraction: number): number =>
  a + Math.fround(b - a) * fraction

const bezier = (t: number, c1: number, c2: number): number =>
  3 * (1 - t) * (1 - t) * t * c1 + 3 * (1 - t) * t * t * c2 + t * t * t

/** Where piece `k` ends, of a curved segment from the value `start` to `end`; `x` is the part of the segment. */
export function curvePiece(
  k: number,
  start: number,
  end: number,
  [c1x, c1y, c2x, c2y]: CurveShape,
): { x: number; value: number } {
  if (k === 0) return { x: 0, value: start }
  if (k === LIVE_CURVE_PIECES) return { x: 1, value: end }
  const t = k / LIVE_CURVE_PIECES
  const x = bezier(t, clamp(c1x, 0, 1), clamp(c2x, 0, 1))
  return { x, value: Math.fround(lerpLive(start, end, bezier(t, c1y, c2y))) }
}

export function curvedValue(u: number, start: number, end: number, shape: CurveShape): number {
  let from = curvePiece(0, start, end, shape)
  for (let k = 1; ; k++) {
    const to = curvePiece(k, start, end, shape)
    if (u <= to.x || k === LIVE_CURVE_PIECES) {
      return to.x > from.x
        ? lerpLive(from.value, to.value, (u - from.x) / (to.x - from.x))
        : to.value
    }
    from = to
  }
}

/** `hold` takes the points as steps; `left` gives the value just before the beat. */
export function valueAt(
  points: readonly CurvePoint[],
  beat: number,
  hold = false,
  left = false,
): number {
  const passed = countLeading(points, (point) => (left ? point.beat < beat : point.beat <= beat))
  const [last, next] = [points[passed - 1], points[passed]]
  if (!last) return next?.value ?? 0
  if (!next || hold) return last.value
  const u = (beat - last.beat) / (next.beat - last.beat)
  const { value, shape } = last
  return shape ? curvedValue(u, value, next.value, shape) : lerpLive(value, next.value, u)
}

/** The points from `from` to `to`, with the last one before and the first one after them. */
export function pointsAround<P>(
  points: readonly P[],
  beatOf: (point: P) => number,
  from: number,
  to: number,
): P[] {
  const first = countLeading(points, (point) => beatOf(point) < from)
  const last = countLeading(points, (point) => beatOf(point) <= to)
  return points.slice(Math.max(0, first - 1), last + 1)
}

export const shifted = (points: readonly CurvePoint[], by: number): CurvePoint[] =>
  points.map((point) => ({ ...point, beat: round6(point.beat + by) }))

export function pointsInside(points: readonly CurvePoint[], { from, to }: Pass): CurvePoint[] {
  const first = countLeading(points, ({ beat }) => beat <= from)
  const last = countLeading(points, ({ beat }) => beat < to)
  return points.slice(first, last)
}

/** Each pass begins and ends with a point of its own, so that a loop's seam is a jump. */
export function unrollEnvelope(
  points: readonly CurvePoint[],
  passes: readonly Pass[],
  hold = false,
): CurvePoint[] {
  if (points.length === 0) return []
  return passes.flatMap((pass) => {
    const { from, to, at } = pass
    return [
      { beat: round6(at), value: valueAt(points, from, hold) },
      ...shifted(pointsInside(points, pass), at - from),
      { beat: round6(to + (at - from)), value: valueAt(points, to, hold, true) },
    ]
  })
}
