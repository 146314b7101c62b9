// Joins a tap's chunks into runs: stretches in which the song went on without a break.
import { EPS } from '../../render/index.ts'
import { halfFrame } from './tap-index.ts'
import type { TapIndex, TapPosition } from './tap-index.ts'

/** Live changes its tempo on this grid of beats. */
const TEMPO_GRID = 0.25
const STAND_MAX_FRAMES = 8192

/** The frames `f0` to `f1` of a chunk at one tempo, or `zeros` frames of silence that no chunk holds. */
export interface TapPiece {
  chunk: number
  f0: number
  f1: number
  zeros?: number
  beat: number
  tempo: number
  wall: number
  wallEnd?: number
}

export interface TapRun extends Pick<TapIndex, 'rate' | 'latency' | 'mode'> {
  /** Never empty. */
  pieces: TapPiece[]
  from: number
  to: number
  /** It began right after the song stood still. */
  held: boolean
}

export const lengthOf = ({ f0, f1, zeros = 0 }: TapPiece): number => f1 - f0 + zeros
export const beatsOf = (frames: number, tempo: number, rate: number): number =>
  (frames * tempo) / 60 / rate
export const endBeat = (piece: TapPiece, rate: number): number =>
  piece.beat + beatsOf(lengthOf(piece), piece.tempo, rate)
export const msOf = (frames: number, rate: number): number => (frames / rate) * 1000

/** Where on the grid the tempo changed between two pieces, and how many frames of the first lie after it. */
function reanchored(
  last: TapPiece,
  next: TapPiece,
  rate: number,
): { beat: number; after: number } | undefined {
  const beat = Math.floor(next.beat / TEMPO_GRID + EPS) * TEMPO_GRID
  const exact = ((next.beat - beat) * 60 * rate) / next.tempo
  const after = Math.round(exact)
  if (Math.abs(exact - after) > 0.01 || after < 0 || after >= lengthOf(last)) return undefined
  const late = last.beat + beatsOf(lengthOf(last) - after, last.tempo, rate) - beat
  return late >= -1e-7 && late < beatsOf(1, last.tempo, rate) + 1e-7 ? { beat, after } : undefined
}

/** Takes the last frames off a piece, and returns them as one of their own. */
function splitPiece(last: TapPiece, after: number, rate: number): TapPiece {
  const kept = lengthOf(last) - after
  const span = last.wallEnd === undefined ? msOf(lengthOf(last), rate) : last.wallEnd - last.wall
  const tail = { ...last, wall: last.wall + (span * kept) / lengthOf(last) }
  if (last.zeros) [last.zeros, tail.zeros] = [kept, after]
  else last.f1 = tail.f0 = last.f1 - after
  last.wallEnd = tail.wall
  return tail
}

class RunJoiner {
  readonly runs: TapRun[] = []
  /** The next piece can't go on in the last run. */
  private broken = false
  private held = false
  /** The pieces whose end has no wall time yet. */
  private open: TapPiece[] = []

  read(index: TapIndex, chunk: number): void {
    const { rate, frames, endWall } = index
    let anchor: TapPosition | undefined
    let cursor = 0
    const positionAfter = (
      { beat, tempo, wall }: TapPosition,
      count: number,
    ): Omit<TapPosition, 'frame'> => ({
      beat: beat + beatsOf(count, tempo, rate),
      tempo,
      wall: wall + msOf(count, rate),
    })
    const take = (frame: number): void => {
      const end = Math.min(frame, frames)
      if (anchor && end > cursor) {
        this.add(
          { chunk, f0: cursor, f1: end, ...positionAfter(anchor, cursor - anchor.frame) },
          index,
        )
      }
      cursor = Math.max(cursor, end)
    }
    const stands = ({ frame, beat, tempo }: TapPosition): boolean =>
      anchor !== undefined &&
      frame > anchor.frame &&
      frame - anchor.frame <= STAND_MAX_FRAMES &&
      Math.abs(beat - anchor.beat) <= halfFrame(rate, tempo)

    for (const mark of index.marks) {
      const stood = mark.kind === 'pos' && stands(mark)
      if (stood) cursor = mark.frame
      else take(mark.frame)
      if (mark.kind === 'gap') {
        this.broken = true
        continue
      }
      this.close(() => mark.wall)
      if (stood || mark.kind === 'hold') this.broken = this.held = true
      if (mark.kind === 'pos') anchor = mark
      if (mark.kind === 'rest') {
        this.add(
          { chunk, f0: cursor, f1: cursor, zeros: mark.frames, ...positionAfter(mark, 0) },
          index,
        )
        anchor = { frame: cursor, ...positionAfter(mark, mark.frames) }
      }
    }
    take(frames)
    this.close((piece) => (endWall > 0 ? endWall : piece.wall + msOf(lengthOf(piece), rate)))
  }

  private close(wallOf: (piece: TapPiece) => number): void {
    for (const piece of this.open) piece.wallEnd = Math.max(piece.wall, wallOf(piece))
    this.open = []
  }

  private add(piece: TapPiece, index: TapIndex): void {
    const { rate, latency, mode } = index
    let run = this.runs.at(-1)
    if (!run || !this.goesOn(run, piece, index)) {
      run = { pieces: [], rate, latency, mode, from: piece.beat, to: piece.beat, held: this.held }
      this.runs.push(run)
    }
    run.pieces.push(piece)
    run.to = endBeat(piece, rate)
    this.open.push(piece)
    this.broken = this.held = false
  }

  private goesOn(run: TapRun, piece: TapPiece, { rate, latency, mode }: TapIndex): boolean {
    const last = run.pieces.at(-1)!
    if (this.broken || run.rate !== rate || run.latency !== latency || run.mode !== mode)
      return false
    if (piece.f0 !== (last.chunk === piece.chunk ? last.f1 : 0)) return false
    const change = last.tempo === piece.tempo ? undefined : reanchored(last, piece, rate)
    if (!change) return Math.abs(endBeat(last, rate) - piece.beat) <= halfFrame(rate, piece.tempo)
    if (change.after > 0) {
      const tail = {
        ...splitPiece(last, change.after, rate),
        beat: change.beat,
        tempo: piece.tempo,
      }
      run.pieces.push(tail)
      this.open = this.open.map((open) => (open === last ? tail : open))
    }
    return true
  }
}

/** The chunks come in the order of recording. */
export function runsOf(indexes: readonly TapIndex[]): TapRun[] {
  const joiner = new RunJoiner()
  indexes.forEach((index, chunk) => joiner.read(index, chunk))
  return joiner.runs
}
