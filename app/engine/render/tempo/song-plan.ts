// Live doesn't play a tempo map smoothly: it runs in blocks of samples and moves the tempo on a grid of
// quarter beats. A render lines up with Live only where it follows the same plan.
import { clampTempo, countLeading } from '../base/numbers.ts'
import { valueAt } from '../curves/points.ts'
import type { CurvePoint, SongTime } from '../curves/types.ts'
import { secondsOver } from './seconds.ts'
import type { Anchor, TempoBlock } from './types.ts'

export const RATE = 44_100
export const LIVE_BLOCK = 256
export const LIVE_TEMPO_GRID = 0.25
/** The blocks of standing time at a render's start. */
export const LIVE_HOLD_BLOCKS = 18
/** In seconds: how long a note may sound past a rendered clip. */
export const RENDER_MAXTAIL = 6

const MAX_ANCHORS = 200_000
const HOPS_BETWEEN_MARKS = 256
/** A song has as many as it has plug-in tracks; moving a track's first clip leaves one behind. */
const MAX_GRIDS = 256

const cellOf = (beat: number): number =>
  Math.floor(beat / LIVE_TEMPO_GRID + 1e-12) * LIVE_TEMPO_GRID
const beatsOf = (samples: number, tempo: number): number => (samples * tempo) / (60 * RATE)
const samplesOf = (beats: number, tempo: number): number => (beats * 60 * RATE) / tempo

export class SongPlan {
  private readonly tempo: number
  private readonly map: readonly CurvePoint[]
  /** By the beat where a walk begins: some of its blocks, from which it can go on. */
  private readonly marks = new Map<number, TempoBlock[]>()

  constructor({ tempo, tempoMap = [] }: Pick<SongTime, 'tempo' | 'tempoMap'>) {
    this.tempo = clampTempo(tempo)
    this.map = tempoMap.map((point) => ({ ...point, value: Math.fround(point.value) }))
  }

  start(beat: number): TempoBlock {
    return this.block(beat, this.cellTempo(cellOf(beat)))
  }

  next(block: TempoBlock): TempoBlock {
    return this.block(this.end(block), block.T2)
  }

  end({ B, T, f, G, T2 }: TempoBlock): number {
    return f < 0 ? B + beatsOf(LIVE_BLOCK, T) : G + beatsOf(LIVE_BLOCK - f, T2)
  }

  /** The sample of a beat, counted from the block's start. */
  offset({ B, T, f, G, T2 }: TempoBlock, beat: number): number {
    if (f >= 0 && beat >= G) return f + Math.round(samplesOf(beat - G, T2))
    return Math.round(samplesOf(beat - B, T))
  }

  /** Ties a clip's beats to seconds at every block and every change of tempo. */
  anchors(startBeat: number, grid: number, span: number, max = MAX_ANCHORS): Anchor[] {
    const anchors: Anchor[] = []
    let block = this.blockAt(Math.min(grid, startBeat), startBeat)
    for (let n = 0 - this.offset(block, startBeat); anchors.length < max; n += LIVE_BLOCK) {
      const { B, f, G } = block
      anchors.push([B - startBeat, n / RATE])
      if (f >= 0 && f < LIVE_BLOCK) anchors.push([G - startBeat, (n + f) / RATE])
      if (B > startBeat + span) break
      block = this.next(block)
    }
    return anchors
  }

  /**
   * The block that holds `beat` when Live plays from `from`. The hops up to the last are the same
   * whichever beat is asked for, so the answer doesn't depend on what was asked before.
   */
  private blockAt(from: number, beat: number): TempoBlock {
    if (this.marks.size > MAX_GRIDS) this.marks.clear()
    const marks = this.marks.get(from) ?? [this.start(from)]
    this.marks.set(from, marks)
    let block = marks[countLeading(marks, ({ B }) => B <= beat) - 1] ?? marks[0]!
    for (let hops = 1; ; hops++) {
      const next = this.hop(block, Infinity)
      if (!(next.B <= beat)) break
      block = next
      if (hops % HOPS_BETWEEN_MARKS === 0 && block.B > marks.at(-1)!.B) marks.push(block)
    }
    while (this.end(block) <= beat + 1e-12) block = this.hop(block, beat)
    return block
  }

  /** Passes at once the blocks before `limit` in which the tempo stays, and one block at least. */
  private hop(block: TempoBlock, limit: number): TempoBlock {
    const { B, T, f } = block
    if (f >= 0) return this.next(block)
    const length = beatsOf(LIVE_BLOCK, T)
    const until = Math.min(limit, this.steadyUntil(cellOf(B) + LIVE_TEMPO_GRID, T))
    const blocks = Math.floor((until - B) / length) - 1
    return blocks > 1 ? this.block(B + blocks * length, T) : this.next(block)
  }

  /** The first grid line from `line` on at which the tempo may stop being `tempo`. */
  private steadyUntil(line: number, tempo: number): number {
    const passed = countLeading(this.map, ({ beat }) => beat <= line)
    const [from, to] = [this.map[passed - 1], this.map[passed]]
    const isFlat = !from || !to || from.value === to.value
    if (!isFlat || this.cellTempo(line) !== tempo) return line
    return to ? Math.max(line, cellOf(to.beat)) : Infinity
  }

  private block(B: number, T: number): TempoBlock {
    const G = cellOf(B) + LIVE_TEMPO_GRID
    const f = Math.max(1, Math.ceil(samplesOf(G - B, T) - 1e-7))
    const T2 = f <= LIVE_BLOCK ? this.cellTempo(G) : T
    return Math.abs(T2 - T) < 1e-9 ? { B, T, f: -1, G: 0, T2: T } : { B, T, f, G, T2 }
  }

  /** The average over the cell that begins at a grid line. */
  private cellTempo(line: number): number {
    const { map } = this
    if (map.length === 0) return this.tempo
    const seconds = secondsOver(map, line, line + LIVE_TEMPO_GRID)
    const tempo = seconds > 0 ? (LIVE_TEMPO_GRID * 60) / seconds : valueAt(map, line)
    return Math.fround(clampTempo(tempo))
  }
}
