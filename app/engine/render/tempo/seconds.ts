// The seconds that pass over a tempo map, integrated exactly, and the time that MIDI effects run on.
import type { DocNode } from '@vantoro/core'
import { clampTempo, countLeading, round6 } from '../base/numbers.ts'
import { LIVE_CURVE_PIECES, curvePiece, lerpLive, pointsAround } from '../curves/points.ts'
import type { CurvePoint, SongTime } from '../curves/types.ts'
import { clipScale } from '../notes/scales.ts'
import { steadyTime } from '../notes/stages.ts'
import type { WayTime } from '../notes/types.ts'

/** Over the part from `lo` to `hi` of a straight ramp. */
function rampSeconds(from: CurvePoint, to: CurvePoint, lo: number, hi: number): number {
  const tempoAt = (beat: number): number =>
    clampTempo(lerpLive(from.value, to.value, (beat - from.beat) / (to.beat - from.beat)))
  const [first, last] = [tempoAt(lo), tempoAt(hi)]
  if (Math.abs(last - first) < 1e-12) return (60 * (hi - lo)) / first
  return ((60 * (hi - lo)) / (last - first)) * Math.log(last / first)
}

/** From beat `a` to beat `b`, added to `seconds`. An empty map gives nothing. */
export function secondsOver(map: readonly CurvePoint[], a: number, b: number, seconds = 0): number {
  for (let x = a; x < b && map.length > 0;) {
    const passed = countLeading(map, ({ beat }) => beat <= x)
    const [from, to] = [map[passed - 1], map[passed]]
    const stop = Math.min(to?.beat ?? b, b)
    if (!from || !to) seconds += (60 * (stop - x)) / clampTempo((from ?? to)!.value)
    else if (!from.shape) seconds += rampSeconds(from, to, x, stop)
    else {
      let left: CurvePoint = from
      for (let k = 1; k <= LIVE_CURVE_PIECES && left.beat < stop; k++) {
        const corner = curvePiece(k, from.value, to.value, from.shape)
        const right = { beat: from.beat + corner.x * (to.beat - from.beat), value: corner.value }
        const [lo, hi] = [Math.max(x, left.beat), Math.min(stop, right.beat)]
        if (hi > lo) seconds += rampSeconds(left, right, lo, hi)
        left = right
      }
    }
    x = stop
  }
  return seconds
}

export const secondsTo = (map: readonly CurvePoint[], beat: number): number =>
  beat < 0 ? -secondsOver(map, beat, 0) : secondsOver(map, 0, beat)

/** A curve's points as signatures take them. */
export const pointsPart = (points: readonly CurvePoint[], origin = 0): unknown[] =>
  points.map(({ beat, value, shape }) => [round6(beat - origin), round6(value), shape ?? null])

/** All of a tempo map that a render from beat `from` on depends on. */
export function tempoPart(map: readonly CurvePoint[], from: number, span: number): unknown[] {
  const points = pointsAround(map, ({ beat }) => beat, from, from + span)
  return [round6(secondsTo(map, from)), pointsPart(points, from)]
}

/** For a clip that starts at song beat `at`; without one, for a Session clip. */
export function wayTimeOf(songTime: SongTime, at: number | undefined, clip?: DocNode): WayTime {
  const props = clip?.props ?? {}
  const scale = clipScale(props['scale.on'], props['scale.root'], props['scale.name'])
  const map = songTime.tempoMap
  if (!map || at === undefined) return { ...steadyTime(songTime.tempo), scale, origin: at ?? 0 }

  // The sum up to the last point before the clip is the same at every question.
  const known = Math.max(0, map[countLeading(map, ({ beat }) => beat <= at) - 1]?.beat ?? 0)
  let knownSeconds: number | undefined
  const secondsAt = (beat: number): number =>
    at + beat < known
      ? secondsTo(map, at + beat)
      : secondsOver(map, known, at + beat, (knownSeconds ??= secondsTo(map, known)))
  return {
    scale,
    origin: at,
    seconds: (from, to) => secondsAt(to) - secondsAt(from),
    after(beat, seconds) {
      const start = secondsAt(beat)
      let lo = beat + (seconds * 20) / 60 - 1e-9
      let hi = beat + (seconds * 999) / 60 + 1e-9
      if (secondsAt(lo) - start >= seconds) return lo
      for (let halvings = 0; halvings < 80 && hi - lo > 1e-10; halvings++) {
        const middle = (lo + hi) / 2
        if (secondsAt(middle) - start < seconds) lo = middle
        else hi = middle
      }
      return (lo + hi) / 2
    },
  }
}
