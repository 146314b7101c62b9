// The song's tempo, time signature and loop, with the main track's automation of the first two.
import { MASTER_ID, isFiniteNumber } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { songProps, storedPoints, targetOf } from '../base/nodes.ts'
import { numberOr, round6 } from '../base/numbers.ts'
import { LIVE_FIRST_POINT, curvePoints, shifted } from './points.ts'
import type { CurvePoint, SignatureChange, SongTime, SongTiming } from './types.ts'

/**
 * Both spellings name the tempo. masterLane takes the first matching lane in the document's order,
 * not in the order of this list.
 */
export const TEMPO_TARGETS: readonly string[] = ['mixer:Tempo', 'song:tempo']
export const SIGNATURE_TARGETS: readonly string[] = ['mixer:TimeSignature']

/** How long a render may ring on after its clip. */
const RING_SECONDS = 8

/**
 * The seconds are fixed, so the beats grow with the tempo: 16 beats at 120, 12 at 90.
 */
export const ringBeatsAt = (tempo: number): number => (RING_SECONDS * tempo) / 60

export const masterLane = (doc: Doc, targets: readonly string[]): DocNode | undefined =>
  doc.children(MASTER_ID, 'lane').find((lane) => targets.includes(targetOf(lane)))

/** The song node's own values, whatever is automated. */
export function timingOf(doc: Doc): SongTiming {
  const { tempo, sigNum, sigDen } = songProps(doc)
  return { tempo: numberOr(tempo, 120), sigNum: numberOr(sigNum, 4), sigDen: numberOr(sigDen, 4) }
}

export function songTimeOf(doc: Doc): SongTime {
  const timing = timingOf(doc)
  const tempoMap = tempoMapOf(masterLane(doc, TEMPO_TARGETS))
  const sigMap = sigMapOf(masterLane(doc, SIGNATURE_TARGETS), timing)
  return {
    tempo: tempoMap?.[0]?.value ?? timing.tempo,
    sigNum: sigMap?.[0]?.num ?? timing.sigNum,
    sigDen: sigMap?.[0]?.den ?? timing.sigDen,
    tempoMap,
    sigMap,
    loop: songLoopOf(doc),
  }
}

export function songLoopOf(doc: Doc): SongTime['loop'] {
  const { loopStart, loopLength, loop } = songProps(doc)
  // Both bounds must be numbers, or there is no loop at all. A loop that is switched off still
  // keeps its bounds.
  if (!isFiniteNumber(loopStart) || !isFiniteNumber(loopLength)) return undefined
  return { start: loopStart, end: loopStart + loopLength, on: loop === true }
}

/**
 * A change exactly at the end is kept.
 */
export const signaturesUpTo = (sigMap: SignatureChange[], end: number): SignatureChange[] =>
  sigMap.filter(({ beat }) => beat <= end)

function tempoMapOf(lane: DocNode | undefined): CurvePoint[] | undefined {
  const points = curvePoints(lane?.props.points)
  // A lane whose points all share one value gives no map. On an empty list the test never runs, so
  // points[0] isn't read.
  return points.some(({ value }) => value !== points[0]!.value) ? shifted(points, 0) : undefined
}

function sigMapOf(lane: DocNode | undefined, timing: SongTiming): SignatureChange[] | undefined {
  const points = curvePoints(lane?.props.points)
  if (!lane || points.length === 0) return undefined
  // The value stored before LIVE_FIRST_POINT is the signature at the song's start. It is compared
  // with undefined below because 0 is a valid code, for 1/1.
  const opening = storedPoints(lane).find(([beat = 0]) => beat < LIVE_FIRST_POINT)?.[1]
  return [
    opening === undefined
      ? { beat: 0, num: timing.sigNum, den: timing.sigDen }
      : signatureAt(0, opening),
    ...points.map(({ beat, value }) => signatureAt(round6(beat), value)),
  ]
}

/** Live stores a signature as (numerator − 1) + 99 × log2(denominator). */
function signatureAt(beat: number, value: number): SignatureChange {
  // For example, 302 gives 302 % 99 + 1 = 6 over 2 ** 3 = 8, so 6/8, and 201 gives 4/4. A negative
  // code would make a numerator below 1, so it counts as 0.
  const code = Math.max(0, Math.round(value))
  return { beat, num: (code % 99) + 1, den: 2 ** Math.floor(code / 99) }
}
