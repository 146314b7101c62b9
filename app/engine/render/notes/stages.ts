// Passes a run of events through the stages of MIDI effects. Where the outcome can't be told, the whole
// clip is given up with a reason: notes are never guessed.
import { dice32 } from '../base/dice.ts'
import type { Dice } from '../base/dice.ts'
import { MAX_LAID_OUT, TOO_MUCH_WHY } from '../base/limits.ts'
import { clampTempo, round6 } from '../base/numbers.ts'
import { HELD_WHY, MEET_ARP_WHY, MEET_WHY, SAME_START_WHY, SCALE_WHY, TURN_WHY } from './reasons.ts'
import { wayEnd, wayNotes, wayOfArp, wayStart } from './run.ts'
import { keyOf, settled } from './settle.ts'
import type { NoteEvent, NoteStage, NoteWay, PlayedNote, StageRun, WayTime } from './types.ts'

/** A stage's rule with its number and the time filled in. */
type Rule = (note: PlayedNote) => PlayedNote[]

/**
 * One tempo holds throughout, so both conversions are plain scaling: at 120 bpm, beats 0 to 4 take
 * 2 seconds, and half a second after beat 1 is beat 2. No scale is given, so `stageForPass` turns
 * down stages that need one.
 */
export function steadyTime(tempo: number): WayTime {
  const bpm = clampTempo(tempo)
  return {
    seconds: (from, to) => ((to - from) * 60) / bpm,
    after: (beat, seconds) => beat + (seconds * bpm) / 60,
  }
}

/**
 * The seed is made of the stage number and the note's pitch, start and duration, so the same note
 * at the same stage asks for the same dice again. Rounding keeps tiny float differences out of it.
 */
export const noteDice = (note: PlayedNote, k: number): Dice =>
  dice32(`fx${k}|${note.pitch}|${round6(note.start)}|${round6(note.duration)}`)

/** The stage as it applies to one clip; undefined when it needs a scale that isn't known. */
export function stageForPass(stage: NoteStage, { scale }: WayTime): NoteStage | undefined {
  if (stage.scaled && !scale) return undefined
  const meet = (stage.scaled && scale?.off && stage.unscaled) || stage.meet
  // `begin` is called once per pass, so what a way remembers from note to note doesn't carry over
  // into the next clip.
  return { ...stage, meet, way: stage.begin?.() ?? stage.way }
}

export function stageThrough(
  run: StageRun,
  stage: NoteStage,
  k: number,
  time: WayTime,
  untold?: string[],
): StageRun | undefined {
  const next = applyStage(run, stage, k, time)
  if (typeof next !== 'string') return next
  untold?.push(next)
  return undefined
}

export const waysInTurn =
  (stages: readonly NoteStage[]): NoteWay =>
  (notes, time, untold, inOrder = false) => {
    // A stage that lacks its scale drops out here, and the shorter list then gives up the whole
    // row instead of playing on without that stage.
    const ready = stages.flatMap((stage) => stageForPass(stage, time) ?? [])
    if (ready.length < stages.length) {
      untold?.push(SCALE_WHY)
      return []
    }
    let run: StageRun | undefined = wayStart(notes, inOrder)
    // Once a stage has failed, `&&=` passes over the rest, so one reason is recorded.
    for (const [k, stage] of ready.entries()) run &&= stageThrough(run, stage, k, time, untold)
    return (run && wayEnd(run, untold)) ?? []
  }

function applyStage(run: StageRun, stage: NoteStage, k: number, time: WayTime): StageRun | string {
  if (stage.gen) {
    const keys = wayNotes(run, true)
    const made = keys ? stage.gen(keys, k, time, run.ordered) : MEET_ARP_WHY
    return typeof made === 'string' ? made : wayOfArp(made)
  }
  const rule: Rule = (note) => stage.way(note, k, time)
  if (stage.meet === 'length') return overWholeNotes(run, stage, rule)
  // A way that keeps state depends on which note comes first. Two note-ons at beat 1 of an
  // unordered run make two starts but a set of one, so the clip is given up.
  if (stage.begin && !run.ordered) {
    const starts = run.events.filter(({ on }) => on).map(({ at }) => at)
    if (new Set(starts).size < starts.length) return TURN_WHY
  }
  return stage.meet === 'tracked' ? tracked(run, stage, rule) : eventByEvent(run, stage, rule)
}

/**
 * With `ons`, the start comes from the event and the length from the note itself, so note-offs
 * play no part. Otherwise whole notes are needed, and notes that meet on a key make that
 * impossible.
 */
function overWholeNotes(run: StageRun, { ons = false }: NoteStage, rule: Rule): StageRun | string {
  const incoming = ons
    ? run.events.filter(({ on }) => on).map(({ note, at }) => ({ ...note, start: at }))
    : wayNotes(run, false)
  if (!incoming) return MEET_WHY
  const ordered = ons && run.ordered
  const { notes, told } = settled(incoming.flatMap(rule), 'length', ordered)
  return told ? wayStart(notes, ordered) : SAME_START_WHY
}

/** The effect follows its own output, and ends a note of its own when another takes the key. */
function tracked(run: StageRun, stage: NoteStage, rule: Rule): StageRun | string {
  type Made = { id: number; note: PlayedNote }
  const { holds = Infinity, leaves } = stage
  const events: NoteEvent[] = []
  const madeOf = new Map<number, Made[]>()
  const holders = new Map<number, Made>()
  const sounding = new Set<Made>()
  let { next } = run
  for (const event of run.events) {
    const { at, cause } = event
    if (!event.on) {
      for (const made of madeOf.get(event.id) ?? []) {
        // False for a note that was already ended early: it must not get a second note-off.
        if (!sounding.delete(made)) continue
        events.push({ ...event, ...made })
        // With `leaves`, a newer note may hold the key by now, and its entry must stay.
        if (holders.get(keyOf(made.note)) === made) holders.delete(keyOf(made.note))
      }
      continue
    }
    const list = rule(event.note).map((note) => ({ id: next++, note }))
    if (next - run.next > MAX_LAID_OUT) return TOO_MUCH_WHY
    madeOf.set(event.id, list)
    for (const made of list) {
      const held = holders.get(keyOf(made.note))
      if (held && !leaves?.(event.note.pitch)) {
        const release = held.note.release === undefined ? undefined : made.note.velocity
        // This goes ahead of the new note-on: the other way round, `wayEnd`, which goes by key,
        // would end the newcomer at once.
        events.push({ on: false, at, ...held, cause, release, early: true })
        sounding.delete(held)
      }
      holders.set(keyOf(made.note), made)
      events.push({ on: true, at, ...made, cause })
      if (sounding.add(made).size > holds) return HELD_WHY
    }
  }
  return { events, ordered: run.ordered, next }
}

/** The effect lets its notes meet. A strummed voice comes late, or never when its note ends first. */
function eventByEvent(run: StageRun, stage: NoteStage, rule: Rule): StageRun | string {
  const { holds = Infinity } = stage
  let events: NoteEvent[] = []
  const begun = new Map<number, { note: PlayedNote; ons: NoteEvent[] }>()
  /** To the id of the incoming note. */
  const late = new Map<NoteEvent, number>()
  const unheard = new Set<NoteEvent>()
  let sounding = 0
  let { next } = run
  for (const event of run.events) {
    const { at, cause, release, early } = event
    if (event.on) {
      // The delay is measured from the incoming note and added to the event's time: a voice at
      // 1.25 from a note at 1 begins 0.25 beats after the event.
      const ons = rule(event.note).map((note) => {
        const delay = note.start - event.note.start
        const on = { on: true, at: delay === 0 ? at : round6(at + delay), id: next++, note, cause }
        if (delay !== 0) late.set(on, event.id)
        return on
      })
      if (next - run.next > MAX_LAID_OUT) return TOO_MUCH_WHY
      events.push(...ons)
      begun.set(event.id, { note: event.note, ons })
      sounding += ons.length
      if (sounding > holds) return HELD_WHY
      continue
    }
    const own = begun.get(event.id)
    if (!own) continue
    begun.delete(event.id)
    sounding -= own.ons.length
    // The release that arrives may differ from the one the note began with. The rule then runs
    // again with the new one, and its results are matched to the voices by index.
    const isOther = release !== undefined && release !== own.note.release
    const again = isOther ? rule({ ...own.note, release }) : []
    for (const [index, on] of own.ons.entries()) {
      const { id, note } = on
      const carried = (again[index] ?? note).release
      // For a note from 0 to 0.1 with a voice due at 0.25, the voice never begins, so neither its
      // note-on nor a note-off may remain.
      if (late.has(on) && on.at > at) unheard.add(on)
      else events.push({ on: false, at, id, note, release: carried, early, cause })
    }
  }

  if (late.size > 0) {
    events = events.filter((event) => !unheard.has(event))
    // Late note-ons were pushed at their incoming note's turn, so they must be moved to their own
    // time. At one beat they go first, which keeps a voice due just as its note ends ahead of its
    // own note-off.
    events.sort((a, b) => a.at - b.at || Number(late.has(b)) - Number(late.has(a)))
    const sources = new Map<string, number>()
    for (const [on, source] of late) {
      if (unheard.has(on)) continue
      const place = `${on.at}|${keyOf(on.note)}`
      // Late voices of one incoming note may share a key and beat; between those of two notes, the
      // order would be a guess.
      if ((sources.get(place) ?? source) !== source) return SAME_START_WHY
      sources.set(place, source)
    }
  }
  return { events, ordered: run.ordered, next }
}
