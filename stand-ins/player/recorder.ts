// What a Player writes while the song plays: an instrument its notes log, any other, while it is armed,
// chunks of what passes through it. The sound is a function of the beat and of what plays, so that a test
// can tell whether a cut is right to the frame.
import { appendFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { NOTE_LEVEL } from '../render/index.ts'
import type { Wav } from '../render/index.ts'

export const TAP_RATE = 8000
/** How long a note rings after its end. */
export const TAP_RING_S = 0.25

/** In beats of the song, or of a render's pass. */
export interface SongNote {
  pitch: number
  start: number
  duration: number
  velocity: number
}

/** Something that plays on a track: notes, or a Player's file. */
export interface Voice {
  notes: readonly SongNote[]
  /** Beside the notes' own tone. */
  overtone?: number
  /** Heard from its `start` on, but only between `from` and `to`, in beats. */
  file?: Wav & { start: number; from: number; to: number }
  level?: number
}

/** A stretch that was played without a break. */
export interface Played {
  voices: readonly Voice[]
  beat: number
  tempo: number
  wall: number
  frames: number
}

const lines = (rows: readonly (string | number)[][]): string =>
  rows.map((row) => `${row.join('\t')}\n`).join('')

/** Their mean is the sound. */
const [LEFT, RIGHT] = [1.25, 0.75]

/** Left and right, interleaved. */
export function tapSound({ voices, beat, tempo, frames }: Omit<Played, 'wall'>): Float32Array {
  const sound = new Float32Array(frames * 2)
  const frameOf = (at: number): number => Math.round(((at - beat) * 60 * TAP_RATE) / tempo)
  const add = (i: number, sample: number): void => {
    sound[2 * i]! += LEFT * sample
    sound[2 * i + 1]! += RIGHT * sample
  }
  for (const { notes, overtone = 0, file, level = 1 } of voices) {
    for (const { pitch, start, duration, velocity } of notes) {
      const [first, end] = [frameOf(start), frameOf(start + duration) + TAP_RING_S * TAP_RATE]
      const step = (2 * Math.PI * 440 * 2 ** ((pitch - 69) / 12)) / TAP_RATE
      const loudness = (level * NOTE_LEVEL * velocity) / 127
      for (let i = Math.max(0, first); i < Math.min(frames, end); i++) {
        const wave = Math.cos(step * (i - first))
        add(i, loudness * (wave + overtone * (2 * wave * wave - 1)))
      }
    }
    if (!file) continue
    const { samples, rate } = file
    const first = frameOf(file.start)
    for (let i = Math.max(0, frameOf(file.from)); i < Math.min(frames, frameOf(file.to)); i++) {
      const at = ((i - first) * rate) / TAP_RATE
      const [before, after] = [samples[Math.floor(at)] ?? 0, samples[Math.ceil(at)] ?? 0]
      add(i, level * (before + (after - before) * (at % 1)))
    }
  }
  return sound
}

function floatWav(sound: Float32Array): Buffer {
  const head = Buffer.from('RIFF....WAVEfmt ....................data....')
  // The size, then the format chunk: floats in two channels, eight bytes a frame.
  const words = {
    4: 36 + sound.byteLength,
    16: 16,
    20: 0x2_0003,
    24: TAP_RATE,
    28: TAP_RATE * 8,
    32: 0x20_0008,
    40: sound.byteLength,
  }
  for (const [at, word] of Object.entries(words)) head.writeUInt32LE(word, Number(at))
  return Buffer.concat([head, Buffer.from(sound.buffer)])
}

export class Recorder {
  private readonly folder: string
  private readonly link: number
  private readonly wrote: (path: string) => void
  private logging = false
  private renders = 0

  constructor(folder: string, link: number, wrote: (path: string) => void) {
    this.folder = folder
    this.link = link
    this.wrote = wrote
  }

  /** `stops`: the song stops or jumps at its end. */
  logNotes(
    notes: readonly SongNote[],
    { beat, tempo, wall, frames }: Omit<Played, 'voices'>,
    stops: boolean,
  ): void {
    const path = join(this.folder, 'notes', `${this.link}.txt`)
    const end = beat + (frames * tempo) / 60 / TAP_RATE
    const wallAt = (at: number): number => Math.round(wall + ((at - beat) * 60_000) / tempo)
    const events = notes
      .flatMap(({ pitch, start, duration, velocity }) => [
        { kind: 'off', at: start + duration, pitch, velocity: 64 },
        { kind: 'on', at: start, pitch, velocity },
      ])
      .filter(({ at }) => at >= beat && at < end)
      .sort((a, b) => a.at - b.at || a.kind.localeCompare(b.kind))
    const rows = [
      ...(existsSync(path) ? [] : [['ktnotes', 1, 0, this.link]]),
      ...(this.logging ? [] : [['run', beat, 0, wallAt(beat)]]),
      ...events.map(({ kind, at, pitch, velocity }) => [kind, at, pitch, velocity, 0, wallAt(at)]),
      [stops ? 'stop' : 'at', end, wallAt(end)],
    ]
    this.logging = !stops
    mkdirSync(join(this.folder, 'notes'), { recursive: true })
    appendFileSync(path, lines(rows))
    this.wrote(path)
  }

  /** What Live's side notes beside the chunks: which slot of its track plays, and since which beat. */
  logLaunch(wall: number, slot: number, start: number | '-'): void {
    const dir = join(this.folder, 'taps', String(this.link))
    if (!this.isArmed) return
    const row = [wall, 'playing', slot, start, 'fired', -1, 'arrangement', 0]
    appendFileSync(join(dir, 'session.log'), lines([row]))
  }

  get hasLog(): boolean {
    return existsSync(join(this.folder, 'taps', String(this.link), 'session.log'))
  }

  get isArmed(): boolean {
    return existsSync(join(this.folder, 'taps', String(this.link), 'arm'))
  }

  record(played: Played): void {
    if (played.frames > 0) this.writeChunk(played, '', 'realtime', [])
  }

  /** Live's freeze: the song stands still before each pass. */
  render(passes: readonly Played[]): void {
    this.renders++
    passes.forEach((pass, i) => {
      const name = `-${this.renders}-${String(i).padStart(3, '0')}`
      this.writeChunk(pass, name, 'offline', [['hold', 0, pass.beat, pass.tempo, pass.wall, 512]])
    })
  }

  private writeChunk(
    played: Played,
    ending: string,
    mode: string,
    marks: (string | number)[][],
  ): void {
    const dir = join(this.folder, 'taps', String(this.link))
    if (!this.isArmed) return
    const { beat, tempo, wall, frames } = played
    const base = join(dir, `${String(Math.round(wall)).padStart(15, '0')}${ending}`)
    const endWall = mode === 'offline' ? wall : wall + (frames / TAP_RATE) * 1000
    const head = [
      ['kttap', 1],
      ['link', this.link],
      ['rate', TAP_RATE],
      ['mode', mode],
      ['latency', 0],
    ]
    if (!existsSync(join(dir, 'session.log'))) {
      writeFileSync(
        join(dir, 'session.log'),
        lines([[wall, 'playing', -1, '-', 'fired', -1, 'arrangement', 1]]),
      )
    }
    writeFileSync(`${base}.wav`, floatWav(tapSound(played)))
    writeFileSync(
      `${base}.idx`,
      lines([...head, ...marks, ['pos', 0, beat, tempo, wall], ['end', frames, endWall]]),
    )
    this.wrote(`${base}.idx`)
  }
}
