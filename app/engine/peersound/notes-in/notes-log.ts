// The notes that really reached an instrument Player: its log, and the file that holds one clip's.
import { isFiniteNumber, isPlainObject, parseJson } from '@vantoro/core'
import {
  LIVE_RELEASE,
  arrangementStart,
  isTake,
  liveStepSig,
  round6,
  shortDigest,
} from '../../render/index.ts'
import type { ExactNote, LiveClipRenders, OkLiveChain } from '../../render/index.ts'
import { isMuted } from '../sound/clip-captures.ts'
import { fieldLines, fieldNumber } from '../taps/tap-index.ts'

const NOTES_IN_VERSION = 1
const TOL = 1e-4
const NO_LENGTH_HEARD = 1e-6
/** A clip that ends so shortly before another may leave notes in the MIDI effects. */
const NEIGHBOUR_BEATS = 8

interface NoteEvent {
  on: boolean
  beat: number
  pitch: number
  velocity: number
  channel: number
}

/** From one start of the song to its stop. */
export interface NotesRun {
  from: number
  to: number
  marks: [beat: number, wall: number][]
  events: NoteEvent[]
  lost: boolean
  ended: boolean
}

export function parseNotesLog(text: string): { id: string; runs: NotesRun[] } | null {
  const [head, ...lines] = fieldLines(text.slice(0, text.lastIndexOf('\n') + 1))
  if (head?.[0] !== 'ktnotes' || head[1] !== '1') return null
  const runs: NotesRun[] = []
  for (const [kind, ...fields] of lines) {
    const [beat = NaN, second = NaN, third = NaN, channel = NaN, wall = NaN] = fields.map((field) =>
      fieldNumber(field),
    )
    const run = runs.at(-1)?.ended === false ? runs.at(-1) : undefined
    if (kind === 'run' && Number.isFinite(beat + third)) {
      if (run) run.ended = true
      runs.push({
        from: beat,
        to: beat,
        marks: [[beat, third]],
        events: [],
        lost: false,
        ended: false,
      })
    } else if (!run) continue
    else if (kind === 'lost') run.lost = true
    else if (kind === 'on' || kind === 'off') {
      if (!Number.isFinite(beat + third + channel + wall) || !(second >= 0 && second <= 127))
        continue
      run.events.push({ on: kind === 'on', beat, pitch: second, velocity: third, channel })
      run.marks.push([beat, wall])
    } else if ((kind === 'at' || kind === 'stop') && Number.isFinite(beat + second)) {
      run.to = Math.max(run.to, beat)
      run.marks.push([beat, second])
      run.ended = kind === 'stop'
    }
  }
  return { id: head[3] ?? '', runs }
}

/** The notes that start between two beats; null unless the run holds them all to their ends. */
export function notesOfSpan(run: NotesRun, from: number, to: number): ExactNote[] | null {
  if (run.lost || run.from > from + TOL || run.to < to - TOL) return null
  const inSpan = ({ beat }: NoteEvent): boolean => beat >= from - TOL && beat < to - TOL
  const noteOf = (
    { beat, pitch, velocity, channel }: NoteEvent,
    end: number,
    release: number,
  ): ExactNote => ({
    pitch,
    start: round6(beat - from),
    duration: round6(Math.max(NO_LENGTH_HEARD, end - beat)),
    velocity,
    channel,
    release,
  })
  const notes: ExactNote[] = []
  const held: NoteEvent[] = []
  for (const event of run.events) {
    if (event.on) {
      held.push(event)
      continue
    }
    const at = held.findIndex(
      ({ pitch, channel }) => pitch === event.pitch && channel === event.channel,
    )
    const [on] = at < 0 ? [] : held.splice(at, 1)
    if (on && inSpan(on)) notes.push(noteOf(on, event.beat, event.velocity))
  }
  const open = held.filter(inSpan)
  if (open.length > 0 && !run.ended) return null
  for (const on of open) notes.push(noteOf(on, run.to, LIVE_RELEASE))
  return notes.sort((a, b) => a.start - b.start || a.pitch - b.pitch)
}

export function wallAt({ marks }: NotesRun, beat: number): number | null {
  const after = marks.findIndex(([at]) => at > beat + TOL)
  return marks[(after < 0 ? marks.length : after) - 1]?.[1] ?? null
}

/** The unit whose capture keys hold the notes that arrive at the instrument, and their signature. */
export function arrivalOf(
  chain: OkLiveChain,
  one: LiveClipRenders,
  clips: readonly LiveClipRenders[],
): { key: string; sig: string } {
  const start = arrangementStart(one.clip)
  let before: [part: string, start: number, length: number] | null = null
  for (const { clip, playback, parts } of clips) {
    const at = arrangementStart(clip)
    if (
      start === undefined ||
      at === undefined ||
      clip.id === one.clip.id ||
      isMuted(clip) ||
      isTake(clip)
    )
      continue
    const end = at + playback.length
    const latest: number = before ? before[1] + before[2] : start - NEIGHBOUR_BEATS
    if (end <= start + TOL && end > latest) before = [parts.clip, at, playback.length]
  }
  const step = liveStepSig(chain, chain.first - 1, one.parts.clip, one.parts.drives)
  return {
    key: chain.units[chain.first - 1]?.deviceId ?? chain.trackId,
    sig: shortDigest(['arrival', 1, step, [start ?? null, before]]),
  }
}

export const notesInText = (notes: readonly ExactNote[]): string =>
  JSON.stringify({
    ktnotesin: NOTES_IN_VERSION,
    notes: notes.map((n) => [n.pitch, n.start, n.duration, n.velocity, n.channel, n.release]),
  })

type NoteRow = [number, number, number, number, number, number]

const isNoteRow = (row: unknown): row is NoteRow =>
  Array.isArray(row) && row.length >= 6 && row.slice(0, 6).every(isFiniteNumber)

export function readNotesIn(text: string): ExactNote[] | null {
  const file = parseJson(text)
  const rows: unknown = isPlainObject(file) && file.ktnotesin === NOTES_IN_VERSION && file.notes
  if (!Array.isArray(rows) || !rows.every(isNoteRow)) return null
  return rows.map(([pitch, start, duration, velocity, channel, release]) => ({
    pitch,
    start,
    duration,
    velocity,
    channel,
    release,
  }))
}

/** `plays`: the render program can play a note without length. */
export function heardDuration(duration: number, plays: boolean): number {
  if (duration > NO_LENGTH_HEARD) return duration
  return plays ? 0 : NO_LENGTH_HEARD
}
