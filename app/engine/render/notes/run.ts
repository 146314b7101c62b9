// A run carries notes from stage to stage as note-ons and note-offs, the way Live's devices get them.
// Here notes become a run, and a run becomes notes again.
import { round6 } from '../base/numbers.ts'
import { SAME_START_WHY } from './reasons.ts'
import { LIVE_RELEASE, endedNote, keyOf, settled } from './settle.ts'
import type { Generated, NoteEvent, PlayedNote, StageRun } from './types.ts'

const eventsOf = (note: PlayedNote, id: number): NoteEvent[] => [
  { on: true, at: round6(note.start), id, note, cause: id },
  { on: false, at: round6(note.start + note.duration), id, note, release: note.release },
]

export function wayStart(notes: readonly PlayedNote[], ordered: boolean): StageRun {
  const events = notes.flatMap(eventsOf)
  events.sort((a, b) => a.at - b.at || Number(a.on) - Number(b.on) || a.id - b.id)
  return { events, ordered, next: notes.length }
}

/** At one moment, notes that end by themselves come first; the rest goes by the generator's turns. */
export function wayOfArp({ notes, turns }: Generated): StageRun {
  const rank = ({ on, id }: NoteEvent): number => {
    const { began, cut } = turns[id]!
    return on ? began : (cut ?? began - notes.length - 1)
  }
  const events = notes.flatMap(eventsOf).sort((a, b) => a.at - b.at || rank(a) - rank(b))
  return { events, ordered: true, next: notes.length }
}

/**
 * The run's whole notes, or undefined when they can't be told. As `keys`, notes of no length are
 * dropped: they hold no key down.
 */
export function wayNotes(run: StageRun, keys: boolean): PlayedNote[] | undefined {
  const notes: (PlayedNote | undefined)[] = []
  const open = new Map<number, { begin: NoteEvent; place: number }>()
  const lastBegun = new Map<number, number>()
  for (const event of run.events) {
    if (event.on) {
      open.set(event.id, { begin: event, place: notes.push(undefined) - 1 })
      lastBegun.set(keyOf(event.note), event.at)
      continue
    }
    const own = open.get(event.id)
    if (!own) return undefined
    open.delete(event.id)
    const length = round6(event.at - own.begin.at)
    if (keys && length <= 0) continue
    if (length <= 0 || (event.early && lastBegun.get(keyOf(event.note)) === event.at)) {
      return undefined
    }
    notes[own.place] = endedNote(own.begin.note, length, event.release)
  }
  const whole = notes.filter((note) => note !== undefined)
  return open.size > 0 || settled(whole, 'clip').met ? undefined : whole
}

/** Whether two events fall on one key at one moment, so that their order would decide what sounds. */
function hasRace(events: readonly NoteEvent[]): boolean {
  const firsts = new Map<number, NoteEvent>()
  for (const event of events) {
    if (event.cause === undefined) continue
    const first = firsts.get(keyOf(event.note))
    if (first?.at !== event.at) firsts.set(keyOf(event.note), event)
    else if (first.cause !== event.cause) {
      if (!(first.on && event.on && first.note.velocity === event.note.velocity)) return true
    }
  }
  return false
}

/** What a plug-in hears of the run: it knows keys only, so any note-off ends what sounds on its key. */
export function wayEnd(run: StageRun, untold?: string[]): PlayedNote[] | undefined {
  if (!run.ordered && hasRace(run.events)) {
    untold?.push(SAME_START_WHY)
    return undefined
  }
  const notes: (PlayedNote | undefined)[] = []
  const sounding = new Map<number, { begin: NoteEvent; place: number }>()
  for (const event of run.events) {
    const key = keyOf(event.note)
    const held = sounding.get(key)
    if (event.on && held?.begin.at === event.at) continue
    if (held) {
      const { note } = held.begin
      const duration = Math.max(0, round6(event.at - note.start))
      notes[held.place] = endedNote(note, duration, event.on ? LIVE_RELEASE : event.release)
      sounding.delete(key)
    }
    if (event.on) sounding.set(key, { begin: event, place: notes.push(undefined) - 1 })
  }
  return notes.filter((note) => note !== undefined)
}
