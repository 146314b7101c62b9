// Live's Chord effect: up to six voices beside each note, together or strummed.
import type { DocNode } from '@vantoro/core'
import { clampVelocity, round6 } from '../base/numbers.ts'
import { EVERY_NOTE, byDegrees, isOnKeyboard, onKeyboard } from '../notes/scales.ts'
import { noteDice } from '../notes/stages.ts'
import type { LiveScale, NoteStage, PlayedNote, StageWay } from '../notes/types.ts'
import { lists, namesOf, paramByName, readKnobs, unlistedWhy, usesClipScale } from './knobs.ts'

export interface ChordVoice {
  /** In semitones, or in degrees of the clip's scale. */
  shift: number
  /** A factor. */
  velocity: number
  /**
   * The voice joins a note when that note's draw is below this.
   */
  chance: number
}

export interface ChordKnobs {
  voices: readonly ChordVoice[]
  scaled: boolean
  /** Its square is the time between two voices in milliseconds; below 0 it strums downward. */
  strum: number
  /** In percent. */
  tension: number
  /**
   * In percent. Above 0 the strum starts quieter and grows to full loudness; below 0 it starts
   * full and fades.
   */
  crescendo: number
}

const CHORD_HOLDS = 120
/**
 * Kept apart from the voices' knobs because the device must list them only when the strummed way
 * may be needed.
 */
const STRUM_KNOBS = { tension: ['Strum Tension', 0], crescendo: ['Strum Crescendo', 0] } as const

const isStrummed = (strum: number): boolean => Math.abs(strum) > 1e-9

export function chordWay(device: DocNode): NoteStage[] | string {
  const scaled = usesClipScale(device)
  const needed = ['Strum']
  const voices = [1, 2, 3, 4, 5, 6].map((n) => {
    const table = {
      shift: [scaled ? `Shift${n} Scale Degrees` : `Shift${n}`, 0],
      velocity: [`Velocity${n}`, 1],
      chance: [`Chance${n}`, 1],
    } as const
    // The plain shift is required even when the one in scale degrees is read.
    needed.push(`Shift${n}`, ...namesOf(table))
    return readKnobs(device, table)
  })
  const strum = paramByName(device, 'Strum', 0)
  // A voice with shift 0 is dropped later, so its chance doesn't call for the strum knobs.
  if (isStrummed(strum) || voices.some((voice) => Math.round(voice.shift) && voice.chance < 1)) {
    needed.push(...namesOf(STRUM_KNOBS))
  }
  if (!lists(device, needed)) return unlistedWhy('Chord')
  return chordStages({ voices, scaled, strum, ...readKnobs(device, STRUM_KNOBS) })
}

/**
 * The first voice with a shift wins; the velocity and chance of later ones with the same shift are
 * lost.
 */
const distinct = (voices: readonly ChordVoice[]): ChordVoice[] =>
  voices.filter(({ shift }, i) => voices.findIndex((other) => other.shift === shift) === i)

export function chordStages(knobs: ChordKnobs): NoteStage[] {
  const { scaled } = knobs
  // Rounding comes before the comparison, so shifts of 6.6 and 7.2 are one voice at 7. A shift of
  // 0 would only double the note itself.
  const rounded = knobs.voices.map((voice) => ({ ...voice, shift: Math.round(voice.shift) }))
  const voices = distinct(rounded.filter(({ shift }) => shift !== 0))
  const tracking = { meet: 'tracked', scaled: true, unscaled: 'host' } as const
  // Chances below 1 take the strummed way even without a strum, since only that way draws the
  // dice.
  if ((isStrummed(knobs.strum) && voices.length > 0) || voices.some(({ chance }) => chance < 1)) {
    const way = chordStrummed({ ...knobs, voices })
    const stage: NoteStage = { meet: 'host', holds: CHORD_HOLDS, scaled, way }
    return scaled ? [stage, { ...tracking, way: (note) => [note] }] : [stage]
  }
  // Without a scale and without voices there is nothing to add, so no stage is made.
  if (!scaled) return voices.length > 0 ? [chordRule(voices)] : []
  const way: StageWay = (note, _, time) => together(note, voices, time.scale ?? EVERY_NOTE)
  return [{ ...tracking, holds: CHORD_HOLDS, way }]
}

/** The voices together, by semitones. */
export function chordRule(voices: readonly ChordVoice[]): NoteStage {
  // Duplicates go here too, but shifts are taken as given, without rounding.
  const kept = distinct(voices)
  return { meet: 'host', holds: CHORD_HOLDS, way: (note) => together(note, kept, EVERY_NOTE) }
}

/** The note itself, then its voices. On a scale they stop at the keyboard's ends; else they go. */
function pitchesOf(
  note: PlayedNote,
  voices: readonly ChordVoice[],
  scale: LiveScale,
): { pitch: number; factor: number }[] {
  // The note goes through the same steps as its voices, with shift 0 and factor 1, and stays first
  // in the list.
  return [{ shift: 0, velocity: 1 }, ...voices].flatMap(({ shift, velocity: factor }) => {
    const pitch = scale.off ? note.pitch + shift : onKeyboard(byDegrees(scale, note.pitch, shift))
    return isOnKeyboard(pitch) ? [{ pitch, factor }] : []
  })
}

const together = (
  note: PlayedNote,
  voices: readonly ChordVoice[],
  scale: LiveScale,
): PlayedNote[] =>
  pitchesOf(note, voices, scale).map(({ pitch, factor }) => ({
    ...note,
    pitch,
    velocity: clampVelocity(note.velocity * factor),
  }))

function chordStrummed({ voices, scaled, strum, ...knobs }: ChordKnobs): StageWay {
  // The sign of the strum only sets the direction: 5 and -5 both make 25 ms.
  const stepMs = strum ** 2
  const tension = knobs.tension / 100
  const crescendo = stepMs > 0 ? knobs.crescendo / 100 : 0
  // No tension gives 1, an even strum; 100 % either way gives 3.
  const power = 1 + 2 * tension ** 2
  return (note, k, time) => {
    const dice = noteDice(note, k)
    // Each voice takes a draw, whatever its chance.
    const joining = voices.filter(({ chance }) => dice() < chance)
    const entries = pitchesOf(note, joining, (scaled && time.scale) || EVERY_NOTE)
    // Downward, the last voice leads and the played note comes last, so it is the one delayed
    // most. The order is that of the voices, not of their pitches.
    if (strum < 0) entries.reverse()
    const steps = entries.length - 1
    return entries.flatMap(({ pitch, factor }, index) => {
      // A note left alone would divide 0 by 0.
      const x = steps === 0 ? 0 : index / steps
      // Positive tension bunches the voices towards the end, negative towards the start. Of three
      // entries at 25 ms and power 3, the middle one comes after 43.75 or 6.25 ms instead of 25;
      // the last comes after 50 ms either way.
      const along = tension >= 0 ? 1 - (1 - x) ** power : x ** power
      const delay = (along * steps * stepMs) / 1000
      const start = index > 0 && stepMs > 0 ? round6(time.after(note.start, delay)) : note.start
      // All voices end together with the played note, so a later start means a shorter voice. One
      // that would start after that end is dropped.
      const duration = round6(note.start + note.duration - start)
      // With a crescendo of 0.5, three entries play at 0.5, 0.75 and 1 of their loudness; with
      // -0.5 at 1, 0.75 and 0.5.
      const loudness = crescendo >= 0 ? 1 - crescendo * (1 - x) : 1 + crescendo * x
      const velocity = clampVelocity(note.velocity * factor * loudness)
      return duration >= 0 ? [{ ...note, pitch, start, duration, velocity }] : []
    })
  }
}
