// Beats, frames and wall times within one run. The sound of a beat lies `latency` frames after its frame.
import { clamp } from '@vantoro/core'
import { EPS } from '../../render/index.ts'
import type { ChunkReader } from './tap-index.ts'
import { beatsOf, endBeat, lengthOf, msOf } from './tap-runs.ts'
import type { TapRun } from './tap-runs.ts'

/**
 * Converts between the beats, frames and wall times of a run by walking its pieces, each of which
 * has one tempo. Frames are counted from the run's start across all pieces, the silent ones
 * included. frameOfBeat and beatOfFrame leave the latency out, so whoever wants the sound of a
 * beat must add it, as wallsOf and framesOf do. framesOf goes on from there to the chunks that
 * hold the samples.
 */
const runFrames = ({ pieces }: TapRun): number =>
  pieces.reduce((sum, piece) => sum + lengthOf(piece), 0)

/**
 * Beat 2 of a run that starts at beat 0 with 120 BPM and 48,000 Hz is frame 48,000. Beats before
 * the run give negative frames, and beats after it go on at the last tempo.
 */
export function frameOfBeat({ pieces, rate }: TapRun, beat: number): number {
  let before = 0
  for (const [i, piece] of pieces.entries()) {
    if (beat < (pieces[i + 1]?.beat ?? Infinity))
      return before + ((beat - piece.beat) * 60 * rate) / piece.tempo
    before += lengthOf(piece)
  }
  return 0
}

/**
 * The way back from frameOfBeat. Negative frames count back from the first piece at its tempo,
 * which heardSpan relies on.
 */
export function beatOfFrame({ pieces, rate, from }: TapRun, frame: number): number {
  let left = frame
  for (const piece of pieces) {
    if (left < lengthOf(piece) || piece === pieces.at(-1))
      return piece.beat + beatsOf(left, piece.tempo, rate)
    left -= lengthOf(piece)
  }
  return from
}

export function wallAtBeat({ pieces, rate, mode }: TapRun, beat: number): number | null {
  for (const piece of pieces) {
    // A frame of slack on both sides keeps rounding from losing a beat at a piece's edge.
    const [slack, end] = [beatsOf(1, piece.tempo, rate) + EPS, endBeat(piece, rate)]
    if (beat < piece.beat - slack || beat > end + slack) continue
    const { wall, wallEnd } = piece
    // In real time the tempo gives the wall time. Offline, the beats are spread evenly over the
    // time the piece took: with beats 0 to 4 between 1,000 and 1,500 ms, beat 1 was at 1,125.
    if (mode === 'realtime' || wallEnd === undefined)
      return wall + ((beat - piece.beat) * 60_000) / piece.tempo
    const share = end > piece.beat ? clamp((beat - piece.beat) / (end - piece.beat), 0, 1) : 0
    return wall + share * (wallEnd - wall)
  }
  return null
}

export function beatAtWall({ pieces, rate }: TapRun, time: number): number | null {
  // A millisecond of tolerance at both ends; a time outside all pieces gives null.
  const piece = pieces.find(
    (one) => time >= one.wall - 1 && time <= one.wall + msOf(lengthOf(one), rate) + 1,
  )
  return piece ? piece.beat + ((time - piece.wall) / 60_000) * piece.tempo : null
}

/** The beats whose sound the run holds. */
export const heardSpan = (run: TapRun): { from: number; to: number } => ({
  from: beatOfFrame(run, -run.latency),
  to: beatOfFrame(run, runFrames(run) - run.latency),
})

export const beatAfter = (run: TapRun, beat: number, seconds: number): number =>
  beatOfFrame(run, frameOfBeat(run, beat) + seconds * run.rate)

/** When the sound of these beats was heard; undefined unless the run holds it whole. */
export function wallsOf(run: TapRun, from: number, to: number): [number, number] | undefined {
  const heard = heardSpan(run)
  if (heard.from > from + EPS || heard.to < to - EPS) return undefined
  const [start, end] = [from, to].map((beat) =>
    wallAtBeat(run, beatOfFrame(run, frameOfBeat(run, beat) + run.latency)),
  )
  return start == null || end == null ? undefined : [start, end]
}

/** Reads only the frames of these beats. */
export function framesOf(
  run: TapRun,
  b0: number,
  b1: number,
  read: ChunkReader,
): Float32Array | null {
  const [x0, x1] = [frameOfBeat(run, b0) + run.latency, frameOfBeat(run, b1) + run.latency]
  // Refuses an empty or reversed span and one that the run doesn't hold whole, give or take half a
  // frame.
  if (!(b1 > b0) || x0 < -0.5 || x1 > runFrames(run) + 0.5) return null
  const [want, start] = [Math.round(x1 - x0), Math.max(0, Math.round(x0))]
  const frames = new Float32Array(want * 2)
  let [taken, before] = [0, 0]
  for (const piece of run.pieces) {
    // Where in this piece the next wanted frame lies. With pieces of 100 and 200 frames and a
    // start at 150, the first piece is passed over and the second is read from its frame 50.
    const offset = start + taken - before
    const count = Math.min(lengthOf(piece) - offset, want - taken)
    before += lengthOf(piece)
    if (count <= 0) continue
    // Silent pieces have no samples in a chunk; the new array already holds zeros there.
    if (!piece.zeros) {
      const part = read(piece.chunk, piece.f0 + offset, count)
      // One failed or short read refuses the whole span, so no gap is passed off as silence.
      if (part?.length !== count * 2) return null
      frames.set(part, taken * 2)
    }
    taken += count
  }
  // Start and length are rounded apart, so the last frame may lie just outside the run; one
  // missing frame is accepted.
  return taken >= want - 1 ? frames.subarray(0, taken * 2) : null
}
