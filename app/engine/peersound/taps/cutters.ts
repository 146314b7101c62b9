// Cuts one clip's sound out of a run, as Live played it. Each cutter says why a run doesn't hold the clip.
import { EPS } from '../../render/index.ts'
import type { Sound } from '../sound/wav.ts'
import {
  beatAfter,
  beatAtWall,
  beatOfFrame,
  frameOfBeat,
  framesOf,
  heardSpan,
  wallAtBeat,
} from './run-maps.ts'
import type { ChunkReader, SessionLaunch } from './tap-index.ts'
import type { TapRun } from './tap-runs.ts'

/** A tail ends with the first `holdSeconds` below `floor`. */
export const SLICE = { maxTailSeconds: 6, floor: 10 ** (-90 / 20), holdSeconds: 0.3 }

/**
 * arrangementSound compares reasons with this very text, so cut must pass it on unchanged.
 */
const UNREADABLE = "its frames couldn't be read (the chunk's WAV is shorter than its index says)"

export interface ClipSlice {
  id: string
  where: { arr: number } | { slot: number }
  length: number
  loop: boolean
  /** The beat at which another sound takes over. */
  next: number | null
  /** Of launches, in beats. */
  grid: number
}

export interface CutSound extends Sound {
  wall0: number
  wall1: number
  /** The tap stopped hearing while the tail still rang. */
  tailCut: boolean
}

/**
 * Told the reason when a run that touches the clip can't give its sound. A null without a call
 * means that the run has nothing to do with the clip.
 */
type Why = (reason: string) => void

export const beatText = (beat: number): string => String(Math.round(beat * 1000) / 1000)

/**
 * Returns how many frames to keep: up to the first of `hold` quiet frames in a row, looking from
 * `from` on. With a hold of 3 and quiet from frame 10, the count is full at frame 12 and the
 * result is 10. Both channels must be below the floor, and without such a stretch all frames are
 * kept.
 */
function silentAfter(frames: Float32Array, from: number, floor: number, hold: number): number {
  const count = frames.length / 2
  for (let i = Math.max(0, from), quiet = 0; i < count; i++) {
    quiet = Math.abs(frames[2 * i]!) < floor && Math.abs(frames[2 * i + 1]!) < floor ? quiet + 1 : 0
    if (quiet >= hold) return i - quiet + 1
  }
  return count
}

/** Live reports a launch a little late. */
function onGrid(start: number, grid: number): number {
  // A grid of 0 leaves the start as it is.
  const nearest = grid > 0 ? Math.round(start / grid) * grid : start
  // On a grid of 4, a start at 8.1 becomes 8, while 8.3 is too far off and stays. On fine grids a
  // quarter of the step is the limit, so 0.25 allows 0.0625 beats.
  return Math.abs(start - nearest) <= Math.min(0.15, grid / 4) ? nearest : start
}

function refuse(why: Why | undefined, reason: string): null {
  why?.(reason)
  return null
}

const lateStart = (from: number, start: number): string =>
  `the tap heard it from beat ${beatText(from)} on only, not from its start at beat ${beatText(start)}`

/**
 * The furthest beat a tail may reach: at a steady 120 BPM, 6 seconds are 12 beats.
 */
const ringEnd = (run: TapRun, beat: number): number => beatAfter(run, beat, SLICE.maxTailSeconds)

interface Span {
  from: number
  to: number
  /** From this beat on silence ends the sound; without it every frame is kept. */
  tailFrom: number | undefined
  /** The tap's hearing ends at `to`. */
  short?: boolean
  /** The words for a sound that has no wall times. */
  untimed?: string
}

/**
 * Reads the span's frames, trims the tail and adds the wall times. It is the last step for
 * Arrangement, Session and rendered clips alike, which differ only in the span they ask for.
 */
function cut(run: TapRun, span: Span, read: ChunkReader, why?: Why): CutSound | null {
  const { rate, latency } = run
  const { from, to, tailFrom, short = false, untimed } = span
  const all = framesOf(run, from, to, read)
  if (!all) return refuse(why, UNREADABLE)
  // Where the sound of `from` lies in the run, `latency` frames after its position, just where
  // framesOf starts reading.
  const first = frameOfBeat(run, from) + latency
  let kept = all.length / 2
  if (tailFrom !== undefined) {
    // Frames before the tail. The search for silence starts there, so a pause within the clip's
    // own length doesn't end it: 8 beats at 120 BPM and 48,000 Hz protect 192,000 frames.
    const main = Math.round(frameOfBeat(run, tailFrom) + latency - first)
    kept = silentAfter(all, main, SLICE.floor, Math.round(SLICE.holdSeconds * rate))
  }
  const wall0 = wallAtBeat(run, beatOfFrame(run, first))
  const wall1 = wallAtBeat(run, beatOfFrame(run, first + kept))
  // `tailCut` holds only when the hearing ended early and no silence shortened the sound before
  // that.
  if (wall0 !== null && wall1 !== null) {
    return {
      frames: all.subarray(0, kept * 2),
      rate,
      wall0,
      wall1,
      tailCut: short && kept * 2 === all.length,
    }
  }
  const heard = heardSpan(run)
  // Takes the latency off again, since the message speaks of the song's beats and not of when
  // their sound arrived.
  const last = beatOfFrame(run, first + kept - latency)
  return refuse(
    why,
    untimed ??
      `its first or last beat (${beatText(from)}, ${beatText(last)}) isn't in what the tap heard (beats ${beatText(heard.from)} to ${beatText(heard.to)})`,
  )
}

export function arrangementSound(
  run: TapRun,
  clip: ClipSlice,
  read: ChunkReader,
  why?: Why,
): CutSound | null {
  if (!('arr' in clip.where)) return null
  const [from, next] = [clip.where.arr, clip.next ?? Infinity]
  const [end, heard] = [from + clip.length, heardSpan(run)]
  // A run that doesn't overlap the clip is no failure, so no reason is given.
  if (heard.to <= from || heard.from >= end) return null
  if (next < end - EPS) {
    return refuse(
      why,
      `the next clip starts at beat ${beatText(next)}, before its end at beat ${beatText(end)}`,
    )
  }
  if (heard.to < end - EPS) {
    return refuse(
      why,
      `the tap heard it until beat ${beatText(heard.to)} only, not to its end at beat ${beatText(end)}`,
    )
  }
  // `full` is where the tail would have to end, `to` where the hearing lets it. For a clip over
  // beats 0 to 8 at 120 BPM with the next one at 12, `full` is 12; if the tap heard until 10, the
  // span ends there and is short.
  const full = Math.min(next, ringEnd(run, end))
  const to = Math.min(heard.to, full)
  // When the cut reaches the next clip, every frame up to it is kept, silence included.
  const span = { from, to, tailFrom: to >= next - EPS ? undefined : end, short: to < full - EPS }
  // No check above refuses a run that began too late. framesOf then finds no frames before the
  // run, and the reason is replaced by the real one.
  const isLate = heard.from > from + 1e-6
  return cut(run, span, read, (reason) =>
    why?.(reason === UNREADABLE && isLate ? lateStart(heard.from, from) : reason),
  )
}

/** A looping clip is cut from its second round, into which the first one rings. */
function launchedSpan(
  run: TapRun,
  clip: ClipSlice,
  start: number,
  playEnd: number,
  stopped: boolean,
): Span | string {
  const heard = heardSpan(run)
  const end = start + clip.length
  const played = `it played from beat ${beatText(start)}`
  if (clip.loop) {
    // A 4-beat loop launched at beat 0 is cut from 4 to 8, and must have played until 7.95 at
    // least.
    const to = end + clip.length
    if (playEnd < to - 0.05)
      return `${played} until beat ${beatText(playEnd)}: not two rounds (its second is cut)`
    if (heard.to < to - EPS) {
      return `the tap heard it until beat ${beatText(heard.to)} only, not to the end of its second round at beat ${beatText(to)}`
    }
    // The first round itself needn't have been heard, only the second from its start.
    if (heard.from > end + EPS) {
      return `the tap heard it from beat ${beatText(heard.from)} on only, after its second round began at beat ${beatText(end)}`
    }
    return { from: end, to, tailFrom: undefined }
  }
  // After a stop the sound may ring on; when another slot takes over, it ends right there.
  const stop = Math.min(heard.to, stopped ? ringEnd(run, playEnd) : playEnd)
  if (stop < end - EPS)
    return `${played} and was cut at beat ${beatText(stop)}, before its end at beat ${beatText(end)}`
  if (heard.from > start + EPS) return lateStart(heard.from, start)
  return { from: start, to: Math.min(ringEnd(run, end), stop), tailFrom: end }
}

export function sessionSound(
  run: TapRun,
  clip: ClipSlice,
  log: readonly SessionLaunch[],
  read: ChunkReader,
  why?: Why,
): CutSound | null {
  if (!('slot' in clip.where)) return null
  const { slot } = clip.where
  const heard = heardSpan(run)
  // The first launch that can be cut wins. Reasons may already have been told for earlier ones, so
  // a call of `why` doesn't mean that the result is null.
  for (const [i, launch] of log.entries()) {
    if (launch.playing !== slot || launch.start === null) continue
    const start = onGrid(launch.start, clip.grid)
    // Another line for the same slot doesn't end the play; a different slot or a negative one
    // does.
    const ending = log.find(({ playing }, j) => j > i && playing !== slot)
    const playEnd = ending ? beatAtWall(run, ending.wall) : heard.to
    // The play ended at a time outside this run, so its end has no beat here.
    if (playEnd === null) continue
    // Launches that were over before the run's hearing, or began after it, are refused without a
    // word.
    const tell = start < heard.to && playEnd > heard.from ? why : undefined
    const span = launchedSpan(run, clip, start, playEnd, ending !== undefined && ending.playing < 0)
    const sound = typeof span === 'string' ? refuse(tell, span) : cut(run, span, read, tell)
    if (sound) return sound
  }
  return null
}

/** The beats that Live's offline render plays of a Session clip. */
export const sessionRenderLength = ({ length, loop }: ClipSlice): number =>
  loop ? 2 * length : length

export function renderedSessionSound(
  run: TapRun,
  clip: ClipSlice,
  read: ChunkReader,
  why?: Why,
): CutSound | null {
  const { from } = run
  const [heard, length] = [heardSpan(run), sessionRenderLength(clip)]
  const end = from + length
  if (heard.to < end - EPS) {
    const what = clip.loop ? 'its two rounds' : 'its length'
    return refuse(
      why,
      `the render's pass has ${beatText(heard.to - from)} beats of it, not ${what} (${beatText(length)})`,
    )
  }
  // The render starts at the run's first beat, so a 4-beat loop rendered from beat 0 is cut from 4
  // to 8, as in launchedSpan.
  const span = clip.loop
    ? { from: from + clip.length, to: end, tailFrom: undefined }
    : { from, to: Math.min(heard.to, ringEnd(run, end)), tailFrom: end }
  const untimed = "its first or last beat isn't in what the tap heard of the render"
  return cut(run, { ...span, untimed }, read, why)
}
