// Live's Pitch and Scale effects: each note goes to one other pitch, or is dropped.
import { clamp } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { mod } from '../base/numbers.ts'
import {
  EVERY_NOTE,
  LIVE_SCALES,
  byDegrees,
  isOnKeyboard,
  onKeyboard,
  onScale,
} from '../notes/scales.ts'
import type { LiveScale, NoteStage, StageWay } from '../notes/types.ts'
import { isOn, lists, paramByName, readKnobs, unlistedWhy, usesClipScale } from './knobs.ts'
import type { Knobs } from './knobs.ts'

/** In the order of a route's word. */
export const PITCH_KNOBS = {
  shift: ['Pitch', 0],
  lowest: ['Lowest', 0],
  range: ['Range', 127],
  mode: ['Mode', 0],
} as const

/** In the order of a route's word. */
export const SCALE_RANGE_KNOBS = {
  transpose: ['Transpose', 0],
  lowest: ['Lowest', 0],
  range: ['Range', 128],
} as const

type PitchKnobs = Knobs<typeof PITCH_KNOBS>
type ScaleRange = Knobs<typeof SCALE_RANGE_KNOBS>

export interface ScaleKnobs extends ScaleRange {
  base: number
  /** A row of `LIVE_SCALES`; 0 takes `map`. */
  scale: number
  /** Where each of the twelve semitones above the base goes; below 0 it is dropped. */
  map: readonly number[]
  fold: boolean
}

/** Undefined drops the note. */
type PitchRule = (pitch: number, scale: LiveScale) => number | undefined

/**
 * `pitchRule` tests only for fold and limit, so other values act there like block.
 */
const MODE = { block: 0, fold: 1, limit: 2 }
const DEGREES_KNOB = 'Pitch Scale Degrees'

/**
 * A time without a scale counts every semitone. An unmoved note is passed on as the same object.
 */
const pitchOneWay =
  (rule: PitchRule): StageWay =>
  (note, _, { scale = EVERY_NOTE }) => {
    const pitch = rule(note.pitch, scale)
    return pitch === undefined ? [] : [pitch === note.pitch ? note : { ...note, pitch }]
  }

/**
 * In the clip's scale the degrees knob replaces the semitone shift, so it must be listed: falling
 * back to 0 would silently leave the notes unmoved.
 */
export function pitchWay(device: DocNode): NoteStage[] | string {
  const knobs = readKnobs(device, PITCH_KNOBS)
  if (!usesClipScale(device)) return pitchStages(knobs)
  if (!lists(device, [DEGREES_KNOB])) return unlistedWhy('Pitch')
  return [pitchByClip({ ...knobs, shift: paramByName(device, DEGREES_KNOB, 0) })]
}

/** Without a scale, degrees are semitones. */
function pitchRule(knobs: PitchKnobs): PitchRule {
  const lowest = Math.round(knobs.lowest)
  // Both ends count, so a Range of 12 holds 13 keys; at least 1 keeps the modulo from dividing by
  // zero.
  const size = Math.max(1, Math.round(knobs.range) + 1)
  const highest = lowest + size - 1
  const mode = Math.round(knobs.mode)
  return (pitch, scale) => {
    const moved = byDegrees(scale, pitch, knobs.shift)
    // From 60 with 13 keys, 77 is 17 above the lowest, 17 mod 13 = 4, so 64. Folding can land
    // between the scale's notes, hence `onScale`.
    if (mode === MODE.fold) return onKeyboard(onScale(scale, lowest + mod(moved - lowest, size)))
    if (mode === MODE.limit) return onKeyboard(clamp(moved, lowest, highest))
    // Block tests the pitch that came in, not the moved one: 72 in a range of 60 to 72 may go to
    // 84.
    return pitch < lowest || pitch > highest ? undefined : onKeyboard(moved)
  }
}

export function pitchStages(knobs: PitchKnobs): NoteStage[] {
  const rule = pitchRule(knobs)
  const meet = Math.round(knobs.mode) === MODE.block ? 'host' : 'tracked'
  // Passes EVERY_NOTE instead of the clip's scale, so the shift stays in semitones even when the
  // clip has one.
  return [{ meet, way: pitchOneWay((pitch) => rule(pitch, EVERY_NOTE)) }]
}

/**
 * Here `shift` counts degrees of the clip's scale, while `lowest` and `range` remain keys.
 */
export const pitchByClip = (knobs: PitchKnobs): NoteStage => ({
  meet: 'tracked',
  scaled: true,
  way: pitchOneWay(pitchRule(knobs)),
})

export function scaleWay(device: DocNode): NoteStage[] | string {
  const range = readKnobs(device, SCALE_RANGE_KNOBS)
  if (usesClipScale(device)) return [scaleByClip(range)]
  // A Map knob that isn't found falls back to its own degree, which leaves that note where it is.
  const stage = scaleRule({
    ...range,
    base: paramByName(device, 'Base', 0),
    scale: paramByName(device, 'InternalScale', 0),
    map: Array.from({ length: 12 }, (_, degree) => paramByName(device, `Map ${degree}`, degree)),
    fold: isOn(paramByName(device, 'Fold', 0)),
  })
  return stage ? [stage] : "its Scale is set to a scale this app doesn't know"
}

/** Pitches outside the range pass as they are. */
function withinRange(knobs: ScaleRange, rule: PitchRule): NoteStage {
  // The upper end, lowest plus range, still belongs to the range.
  const lowest = Math.round(knobs.lowest)
  const leaves = (pitch: number): boolean =>
    pitch < lowest || pitch > lowest + Math.round(knobs.range)
  const way = pitchOneWay((pitch, scale) => {
    if (leaves(pitch)) return pitch
    const moved = rule(pitch, scale)
    // A note moved off the keyboard is dropped, such as 127 raised by one degree.
    return moved !== undefined && isOnKeyboard(moved) ? moved : undefined
  })
  return { meet: 'tracked', leaves, way }
}

export const scaleByClip = (knobs: ScaleRange): NoteStage => ({
  ...withinRange(knobs, (pitch, scale) => byDegrees(scale, pitch, knobs.transpose)),
  scaled: true,
})

/** Undefined for a scale that isn't known. */
export function scaleRule(knobs: ScaleKnobs): NoteStage | undefined {
  // An index beyond the list finds no row, and `scaleWay` turns that into its reason.
  const row = LIVE_SCALES[Math.round(knobs.scale)]
  if (!row) return undefined
  // An empty row stands for the device's own map, turned here into moves so that both kinds are
  // read alike.
  const moves = row.length > 0 ? row : knobs.map.map((to, from) => mapMove(from, to, knobs.fold))
  return withinRange(knobs, (pitch) => {
    // `mod` also serves pitches below the base: with a base of 2, pitch 0 is degree 10.
    const move = moves[mod(pitch - Math.round(knobs.base), 12)]
    return move === undefined ? undefined : pitch + move + Math.round(knobs.transpose)
  })
}

/** Folded, a note moves by half an octave at most. */
function mapMove(from: number, to: number, fold: boolean): number | undefined {
  if (Math.round(to) < 0) return undefined
  // Degree 11 mapped to 0 moves by -11, taking 71 to 60; folded it is -11 + 12 = 1, so 72. A move
  // of exactly 6 stays.
  const move = Math.round(to) - from
  return fold && Math.abs(move) > 6 ? move - Math.sign(move) * 12 : move
}
