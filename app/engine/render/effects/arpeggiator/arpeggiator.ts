// Live's Arpeggiator: the held keys become a pattern of notes on a grid of steps.
import type { DocNode } from '@vantoro/core'
import { dice32 } from '../../base/dice.ts'
import { MAX_LAID_OUT, TOO_MUCH_WHY } from '../../base/limits.ts'
import { isSet } from '../../base/nodes.ts'
import { FX_EPS, clampVelocity, round6 } from '../../base/numbers.ts'
import { ARP_GATE_WHY, ARP_LATE_WHY } from '../../notes/reasons.ts'
import { EVERY_NOTE, byDegrees, clipScale } from '../../notes/scales.ts'
import { LIVE_RELEASE } from '../../notes/settle.ts'
import type {
  Generated,
  LiveScale,
  NoteStage,
  PlayedNote,
  Turn,
  WayTime,
} from '../../notes/types.ts'
import { lists, namesOf, readKnobs, unlistedWhy, usesClipScale } from '../knobs.ts'
import { ArpPattern } from './pattern.ts'
import type { Strike } from './pattern.ts'
import { ARP_KNOBS, arpSettings, arpUnfollowed } from './settings.ts'
import type { ArpKnobs, ArpSettings } from './settings.ts'
import { nextOnGrid, phrasesOf, stepsOf } from './steps.ts'
import type { Key, Step } from './steps.ts'
import { STYLE } from './styles.ts'

/**
 * One of these being set is enough for arpWay to turn the device down.
 */
const ARP_OLDER = [
  'x:random_steps_compatibility',
  'x:groove_compatibility',
  'x:pattern_reset_compatibility',
  'x:strict_note_on_timing_compatibility',
]

/** In beats. */
const SHORTEST = 0.01
/** A gate of 200 %. */
const FULL_GATE = 1.99999

/**
 * An array holds the stage to run; a string is the reason why the device can't be followed.
 */
export function arpWay(device: DocNode): NoteStage[] | string {
  if (!lists(device, namesOf(ARP_KNOBS))) return unlistedWhy('Arpeggiator')
  if (ARP_OLDER.some((key) => isSet(device.props[key]))) {
    return "its Arpeggiator plays as an older Live's did (it came with an older Live's Set), which isn't followed here"
  }
  const knobs = { ...readKnobs(device, ARP_KNOBS), scaled: usesClipScale(device) }
  return arpUnfollowed(knobs) ?? [arpStage(knobs)]
}

/** Only for settings that are followed: ask `arpUnfollowed` first. */
export const arpStage = (knobs: ArpKnobs): NoteStage => ({
  meet: 'host',
  scaled: knobs.scaled,
  // A pattern depends on all the keys held together, so single notes pass unchanged and `gen`
  // works on the whole list.
  way: (note) => [note],
  gen: (notes, k, time, ordered) => arpPlay(knobs, notes, k, time, ordered),
})

function scaleOf(knobs: ArpKnobs, time: WayTime): LiveScale | undefined {
  if (knobs.scaled) return time.scale
  // Row 0 means no scale, so the rows of clipScale begin one later. An undefined result makes
  // arpPlay give up with a reason.
  const row = Math.round(knobs.transposeMode)
  return row >= 1 ? clipScale(true, knobs.transposeKey, row - 1) : EVERY_NOTE
}

function arpPlay(
  knobs: ArpKnobs,
  notes: readonly PlayedNote[],
  k: number,
  time: WayTime,
  ordered: boolean,
): Generated | string {
  const scale = scaleOf(knobs, time)
  if (!scale) return "its Arpeggiator goes by a scale this app doesn't know"
  const settings = arpSettings(knobs)
  // One output serves all phrases, because a long note may still sound when the next phrase
  // begins. Pattern and dice are made anew for each phrase.
  const output = new ArpOutput(settings, scale, time)
  const phrases = phrasesOf(notes)
  let stepCount = 0
  for (const [index, phrase] of phrases.entries()) {
    const { keys, from, to } = phrase
    const { pitch } = keys[0]!
    // At full gate only a phrase that repeats a single pitch is followed.
    if (settings.gate >= FULL_GATE && keys.some((key) => key.pitch !== pitch)) return ARP_GATE_WHY
    // The end of the phrase before tells stepsOf whether keys were still down at the step that a
    // late key would join. The first phrase has none before it, hence -Infinity.
    const steps = stepsOf(phrase, phrases[index - 1]?.to ?? -Infinity, settings, time)
    if (typeof steps === 'string') return steps

    const dice = dice32(`arp${k}|${round6(from)}|${pitch}`)
    const pattern = new ArpPattern(keys, { settings, dice, origin: time.origin ?? 0, ordered })
    for (const step of steps) {
      // The pattern moves on with each call, so the steps must be asked for once each and in
      // order.
      const strike = pattern.step(step.at)
      if (typeof strike === 'string') return strike
      if (strike && !output.play(step, strike)) return ARP_LATE_WHY
      // A silent step counts as one, so a long run of silence reaches the limit too; a chord
      // counts each of its keys.
      stepCount += strike?.keys.length ?? 1
      if (stepCount > MAX_LAID_OUT) return TOO_MUCH_WHY
    }

    // Live's own step at the phrase's end finds no key, and ends what still sounds.
    const { syncedStep } = settings
    // True only when the phrase ends on a grid line. With steps of 0.25, an end at 2 qualifies,
    // while one at 2.1 has its next line at 2.25.
    const endsOnStep = syncedStep && nextOnGrid(to, syncedStep, time) <= to + FX_EPS
    // A phrase that begins at that same beat has keys for the step, so then nothing is ended here.
    if (endsOnStep && (phrases[index + 1]?.from ?? Infinity) > to + FX_EPS) output.endAll(to)
  }
  return output
}

interface Struck {
  note: PlayedNote
  turn: Turn
}

/** The notes played so far. What sounds carries over from phrase to phrase. */
class ArpOutput implements Generated {
  readonly notes: PlayedNote[] = []
  /**
   * Runs parallel to `notes`: the turn at an index belongs to the note at that index.
   */
  readonly turns: Turn[] = []
  private readonly settings: ArpSettings
  private readonly scale: LiveScale
  private readonly time: WayTime
  /** By pitch. */
  private readonly latest = new Map<number, Struck>()
  /**
   * One counter numbers beginnings and cuts alike, which keeps their order where they fall on the
   * same beat.
   */
  private nextTurn = 0
  /**
   * The key's own pitch, before transposition, since the chord rule in `play` compares keys.
   */
  private keyBegunLast: number | undefined

  constructor(settings: ArpSettings, scale: LiveScale, time: WayTime) {
    this.settings = settings
    this.scale = scale
    this.time = time
  }

  /** False when the step comes so late that next to nothing is left of its notes. */
  play({ at, grid, extra }: Step, { keys, transposition, retriggered }: Strike): boolean {
    const { style, distance } = this.settings
    // The end is counted from the grid, so a late start shortens the note. With grid 1, a length
    // of 0.125 and a start at 1.01, 0.115 is left.
    const duration = grid + this.lengthAt(grid) - at
    if (duration < SHORTEST / 4) return false
    // Read before the loop, which overwrites the field with each key it strikes.
    const { keyBegunLast } = this
    const struck = new Set<number>()
    let silences = false
    for (const [place, key] of keys.entries()) {
      const pitch = byOctaves(byDegrees(this.scale, key.pitch, transposition * distance))
      const held = this.soundingAt(pitch, at)
      // Two keys can land on one pitch after the scale and the octaves; only the first plays. On
      // an extra step, what began with the chord goes on and only the late key is added.
      if (struck.has(pitch) || (extra && held && held.note.start >= grid - FX_EPS)) continue
      if (held) {
        held.note.duration = round6(at - held.note.start)
        // The cut takes its number before the new note does, so the old note ends first.
        held.turn.cut = this.nextTurn++
        // In a chord that still sounds, Live ends the key begun last and those after it for a step.
        silences ||= style === STYLE.chord && place > 0 && key.pitch === keyBegunLast
        // The old note is already cut, and no new one begins.
        if (silences) continue
      }
      const note = { ...key.note, pitch, start: round6(at), duration: round6(duration) }
      note.velocity = this.velocityOf(key, at, retriggered)
      if (note.release !== undefined) note.release = LIVE_RELEASE
      const turn = { began: this.nextTurn++ }
      this.notes.push(note)
      this.turns.push(turn)
      this.latest.set(pitch, { note, turn })
      struck.add(pitch)
      this.keyBegunLast = key.pitch
    }
    return true
  }

  endAll(at: number): void {
    for (const [pitch, { note }] of this.latest) {
      // Only what lasts beyond this beat is shortened; notes that ended earlier keep their length.
      if (this.soundingAt(pitch, at)) note.duration = round6(at - note.start)
    }
  }

  private soundingAt(pitch: number, at: number): Struck | undefined {
    const last = this.latest.get(pitch)
    // A note that ends exactly at the step no longer sounds, so it needs no cut.
    return last && last.note.start + last.note.duration > at + FX_EPS ? last : undefined
  }

  private lengthAt(step: number): number {
    const { gate, syncedStep, freeSeconds } = this.settings
    // At a free rate the length is in seconds, and how many beats that makes depends on the tempo
    // at this step.
    const beats = syncedStep ? gate * syncedStep : this.time.after(step, gate * freeSeconds) - step
    return Math.max(SHORTEST, beats)
  }

  private velocityOf({ note, from }: Key, at: number, retriggered: number): number {
    const { decay } = this.settings
    if (!decay) return note.velocity
    // The fall starts at the key's press, or at a later retrigger if the knob asks for it.
    const since = decay.retriggers ? Math.max(from, retriggered) : from
    // With a target of 64, a velocity of 100 and 500 ms, a step 125 ms in has 0.75 left and plays
    // at 64 + 36 × 0.75 = 91. Past 500 ms it stays at 64.
    const left = Math.max(0, 1 - (this.time.seconds(since, at) * 1000) / decay.ms)
    return clampVelocity(decay.target + (note.velocity - decay.target) * left)
  }
}

/** Brings a pitch back onto the keyboard. */
function byOctaves(pitch: number): number {
  // It moves by the fewest whole octaves: 130 becomes 118, 140 becomes 116 and -13 becomes 11.
  if (pitch > 127) return pitch - 12 * Math.ceil((pitch - 127) / 12)
  return pitch < 0 ? pitch + 12 * Math.ceil(-pitch / 12) : pitch
}
