// What a recording Player writes: chunks of sound, each with an index that ties its frames to the song's
// beats and to wall time, and beside them the log of the track's launches.
import { closeSync, openSync, readSync } from 'node:fs'
import { EPS } from '../../render/index.ts'
import { WAV_HEADER } from '../sound/wav.ts'

export const CHUNK_FRAME = 8
/** A line of the session log may come this long after what it tells. */
const LOG_LATE_MS = 500

export interface TapPosition {
  frame: number
  beat: number
  tempo: number
  wall: number
}

/** The chunk holds neither the silence of a "rest" nor the standstill of a "hold". */
export type TapMark =
  | (TapPosition & { kind: 'pos' | 'rest' | 'hold'; frames: number })
  | { kind: 'gap'; frame: number }

export interface TapIndex {
  link: number
  rate: number
  mode: 'realtime' | 'offline'
  /** By so many frames the sound lags the positions. */
  latency: number
  marks: TapMark[]
  frames: number
  endWall: number
}

/** Gives `count` stereo frames of a chunk, or null. */
export type ChunkReader = (chunk: number, first: number, count: number) => Float32Array | null

export const fieldNumber = (field = ''): number => (field.trim() === '' ? NaN : Number(field))

export const fieldLines = (text: string): string[][] =>
  text.split(/\r?\n/).flatMap((line) => (line ? [line.split('\t')] : []))

export const halfFrame = (rate: number, tempo: number): number => ((0.5 / rate) * tempo) / 60 + EPS

function markOf(kind: string | undefined, numbers: number[]): TapMark | undefined {
  const [frame = NaN, beat = NaN, tempo = NaN, wall = NaN, frames = NaN] = numbers
  if (kind === 'gap') return Number.isFinite(frame + beat) ? { kind, frame } : undefined
  if (!Number.isFinite(frame + beat + tempo + wall) || frame < 0 || tempo <= 0) return undefined
  if (kind === 'pos') return { kind, frame, beat, tempo, wall, frames: 0 }
  const isSpan = (kind === 'rest' || kind === 'hold') && Number.isFinite(frames) && frames > 0
  return isSpan ? { kind, frame, beat, tempo, wall, frames } : undefined
}

export function parseTapIndex(text: string): TapIndex | null {
  const [head, ...lines] = fieldLines(text)
  if (head?.[0] !== 'kttap' || head[1] !== '1') return null
  const index: TapIndex = {
    link: 0,
    rate: 0,
    mode: 'realtime',
    latency: 0,
    marks: [],
    frames: -1,
    endWall: 0,
  }
  for (const [kind, ...fields] of lines) {
    const numbers = fields.map((field) => fieldNumber(field))
    const [first = NaN, second = NaN] = numbers
    if (kind === 'link' || kind === 'rate' || kind === 'latency') index[kind] = first
    else if (kind === 'mode') index.mode = fields[0] === 'offline' ? 'offline' : 'realtime'
    else if (kind === 'end') {
      index.frames = first
      if (Number.isFinite(second)) index.endWall = second
    } else {
      const mark = markOf(kind, numbers)
      if (mark) index.marks.push(mark)
    }
  }
  const { rate, frames, latency, marks } = index
  if (!(rate >= 1000 && rate <= 768_000 && frames >= 0 && latency >= 0 && latency < Infinity))
    return null
  let reached = 0
  for (const [i, mark] of marks.entries()) {
    if (mark.kind === 'gap') continue
    if (mark.frame < reached || mark.frame > frames) return null
    reached = mark.frame
    const next = marks[i + 1]
    if (mark.kind !== 'rest' || !next || next.kind === 'gap' || next.frame !== mark.frame) continue
    if (Math.abs(next.beat - mark.beat) <= halfFrame(rate, mark.tempo)) mark.kind = 'hold'
  }
  return frames === 0 || marks.find(({ kind }) => kind === 'pos')?.frame === 0 ? index : null
}

export const chunkReader =
  (paths: readonly string[]): ChunkReader =>
  (chunk, first, count) => {
    const path = paths[chunk]
    if (path === undefined || first < 0 || count <= 0) return null
    let file: number | undefined
    try {
      file = openSync(path, 'r')
      const frames = new Float32Array(count * 2)
      const read = readSync(file, frames, 0, frames.byteLength, WAV_HEADER + CHUNK_FRAME * first)
      return read === frames.byteLength ? frames : null
    } catch {
      return null
    } finally {
      if (file !== undefined) closeSync(file)
    }
  }

/** What a track plays from `wall` on. */
export interface SessionLaunch {
  wall: number
  /** A slot; negative for none. */
  playing: number
  start: number | null
  arrangement: boolean | undefined
}

export function parseSessionLog(text: string): SessionLaunch[] {
  return fieldLines(text).flatMap(([time, plays, slot, beat, fires, fired, tag, flag]) => {
    const [wall, playing] = [fieldNumber(time), fieldNumber(slot)]
    const start = beat === '-' ? null : fieldNumber(beat)
    if (plays !== 'playing' || fires !== 'fired' || !Number.isFinite(wall + (start ?? 0))) return []
    if (!Number.isInteger(playing) || !Number.isInteger(fieldNumber(fired))) return []
    const tells = tag === 'arrangement' && (flag === '1' || flag === '0')
    return [{ wall, playing, start, arrangement: tells ? flag === '1' : undefined }]
  })
}

/** Why the track did not play its Arrangement between two times, and whether the log can tell. */
export function arrangementOff(
  log: readonly SessionLaunch[],
  wall0: number,
  wall1: number,
): { why: string | undefined; known: boolean } {
  const before = log.findLast(({ wall }) => wall <= wall0)
  const lines = log.filter(
    (line) => line === before || (line.wall > wall0 && line.wall <= wall1 + LOG_LATE_MS),
  )
  const known = lines.length > 0 && lines.every(({ arrangement }) => arrangement !== undefined)
  const off = lines.find(({ playing, arrangement }) => playing >= 0 || arrangement === false)
  if (!off) return { why: undefined, known }
  const why =
    off.playing >= 0
      ? `a Session clip of the track (slot ${off.playing + 1}) played then, not its Arrangement clips`
      : `the track didn't play its Arrangement clips then (a Session clip had been launched on it: Live's "Back to Arrangement")`
  return { why, known }
}
