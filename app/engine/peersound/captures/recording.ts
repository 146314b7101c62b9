// What one tap has recorded, and what can be told of it without reading its sound.
import type { Sound } from '../sound/wav.ts'
import { SLICE, beatText } from '../taps/cutters.ts'
import type { ClipSlice, CutSound } from '../taps/cutters.ts'
import { renderRoles } from '../taps/render-passes.ts'
import { beatAfter, wallAtBeat, wallsOf } from '../taps/run-maps.ts'
import { arrangementOff, chunkReader } from '../taps/tap-index.ts'
import type { ChunkReader, SessionLaunch } from '../taps/tap-index.ts'
import { endBeat, runsOf } from '../taps/tap-runs.ts'
import type { TapRun } from '../taps/tap-runs.ts'
import { timeOfDay } from './scope.ts'
import type { TapFolders } from './tap-folders.ts'

export interface Recording {
  runs: TapRun[]
  read: ChunkReader
  log: SessionLaunch[]
  roles: Map<TapRun, string>
  /** Those of its chunks that hold something of the clip. */
  chunksOf: (run: TapRun, slice?: ClipSlice) => string
  /** The rest of its tail is still to be recorded. */
  stillRings: (run: TapRun, sound: CutSound) => boolean
}

const SILENCE_WHY =
  "the tap heard only exact silence over it, and Vantoro in this Live doesn't say whether the track played its Arrangement clips"

/** When a run heard an Arrangement clip in real time, told without reading a frame. */
export const arrangementWalls = (
  run: TapRun,
  { where, length }: ClipSlice,
): [number, number] | undefined =>
  'arr' in where && run.mode === 'realtime'
    ? wallsOf(run, where.arr, where.arr + length)
    : undefined

/** Why a sound that was heard in real time is not the Arrangement's. */
export function whyNotArrangement(
  log: readonly SessionLaunch[],
  { frames, wall0, wall1 }: CutSound,
): string | undefined {
  const { why, known } = arrangementOff(log, wall0, wall1)
  return why ?? (!known && frames.every((sample) => sample === 0) ? SILENCE_WHY : undefined)
}

export function spanText(
  { where }: ClipSlice,
  run: TapRun,
  seconds: number,
  { wall0, wall1, tailCut }: Omit<CutSound, keyof Sound>,
): string {
  const length = (seconds * run.pieces[0]!.tempo) / 60
  const beats =
    'arr' in where ? `beats ${beatText(where.arr)} to ${beatText(where.arr + length)}, ` : ''
  return `${beats}${seconds.toFixed(3)} s heard ${timeOfDay(wall0)} to ${timeOfDay(wall1)}${tailCut ? ', its tail cut' : ''}`
}

interface Sources {
  folders: TapFolders
  link: number
  /** The names of its chunks. */
  listed: string[]
  /** Of the track's clips. */
  slices: ClipSlice[]
  /** The song plays, or its last chunk may not be written yet. */
  rolling: boolean
  decide: (text: string) => void
}

export function readRecording(sources: Sources): Recording {
  const { folders, link, listed, slices, rolling, decide } = sources
  const chunks = folders.readChunks(link, listed)
  const names = chunks.map(({ name }) => name)
  const runs = runsOf(chunks.map(({ index }) => index))
  const chunksOf: Recording['chunksOf'] = (run, slice) => {
    const [from, to] =
      slice && 'arr' in slice.where
        ? [slice.where.arr, beatAfter(run, slice.where.arr + slice.length, SLICE.maxTailSeconds)]
        : [-Infinity, Infinity]
    const pieces = run.pieces.filter((one) => one.beat < to && endBeat(one, run.rate) > from)
    const own = [...new Set(pieces.map(({ chunk }) => names[chunk]))]
    return `${own.length > 1 ? 'chunks' : 'chunk'} ${own.join(', ')}`
  }
  const roles = renderRoles(slices, runs, names, (run, text) =>
    decide(`Live's render in ${chunksOf(run)}: ${text}`),
  )
  // A capture is never replaced under its fingerprint: one taken too early would lack its tail for good.
  const stillRings = (run: TapRun, { wall1 }: CutSound): boolean =>
    rolling &&
    run.mode === 'realtime' &&
    run === runs.at(-1) &&
    wall1 >= wallAtBeat(run, run.to)! - 1
  return {
    runs,
    roles,
    chunksOf,
    stillRings,
    log: folders.sessionLog(link),
    read: chunkReader(chunks.map(({ wav }) => wav)),
  }
}
