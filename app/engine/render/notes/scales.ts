// Live's scales, and how a pitch is snapped onto one and moved along it.
import { clamp, isFiniteNumber } from '@vantoro/core'
import { mod } from '../base/numbers.ts'
import type { LiveScale } from './types.ts'

/** For each of the twelve semitones above the root, what it moves by to land on the scale. */
// prettier-ignore
export const LIVE_SCALES: readonly (readonly number[])[] = [
  [], // The Scale effect's own map; a clip's `scale.name` counts from the next row.
  [ 0, -1,  0, -1,  0,  0, -1,  0, -1,  0, -1,  0], //  1 Major
  [ 0, -1,  0,  0, -1,  0, -1,  0,  0, -1,  0, -1], //  2 Minor
  [ 0, -1,  0,  0, -1,  0, -1,  0, -1,  0,  0, -1], //  3 Dorian
  [ 0, -1,  0, -1,  0,  0, -1,  0, -1,  0,  0, -1], //  4 Mixolydian
  [ 0, -1,  0, -1,  0, -1,  0,  0, -1,  0, -1,  0], //  5 Lydian
  [ 0,  0, -1,  0, -1,  0, -1,  0,  0, -1,  0, -1], //  6 Phrygian
  [ 0,  0, -1,  0, -1,  0,  0, -1,  0, -1,  0, -1], //  7 Locrian
  [ 0, -1,  0, -1,  0, -1,  0, -1,  0, -1,  0, -1], //  8 Whole Tone
  [ 0,  0, -1,  0,  0, -1,  0,  0, -1,  0,  0, -1], //  9 Half-whole Dim.
  [ 0, -1,  0,  0, -1,  0,  0, -1,  0,  0, -1,  0], // 10 Whole-half Dim.
  [ 0, -1,  1,  0, -1,  0,  0,  0, -1,  1,  0, -1], // 11 Minor Blues
  [ 0, -1,  1,  0, -1,  0, -1,  0, -1,  1,  0, -1], // 12 Minor Pentatonic
  [ 0, -1,  0, -1,  0, -1,  1,  0, -1,  0, -1,  1], // 13 Major Pentatonic
  [ 0, -1,  0,  0, -1,  0, -1,  0,  0, -1,  1,  0], // 14 Harmonic Minor
  [ 0, -1,  0, -1,  0,  0, -1,  0,  0, -1,  1,  0], // 15 Harmonic Major
  [ 0, -1,  0,  0, -1,  1,  0,  0, -1,  0,  0, -1], // 16 Dorian #4
  [ 0,  0, -1,  1,  0,  0, -1,  0,  0, -1,  0, -1], // 17 Phrygian Dominant
  [ 0, -1,  0,  0, -1,  0, -1,  0, -1,  0, -1,  0], // 18 Melodic Minor
  [ 0, -1,  0, -1,  0, -1,  0, -1,  0,  0, -1,  0], // 19 Lydian Augmented
  [ 0, -1,  0, -1,  0, -1,  0,  0, -1,  0,  0, -1], // 20 Lydian Dominant
  [ 0,  0, -1,  0,  0, -1,  0, -1,  0, -1,  0, -1], // 21 Super Locrian
  [ 0,  0, -1,  0,  0,  0,  0, -1,  0, -1,  0, -1], // 22 8-Tone Spanish
  [ 0,  0, -1,  1,  0,  0, -1,  0,  0, -1,  1,  0], // 23 Bhairav
  [ 0, -1,  0,  0, -1,  1,  0,  0,  0, -1,  1,  0], // 24 Hungarian Minor
  [ 0, -1,  0,  0, -1, -2,  1,  0,  0, -1, -2,  1], // 25 Hirajoshi
  [ 0,  0, -1, -2,  1,  0, -1,  0, -1,  1,  0, -1], // 26 In-Sen
  [ 0,  0, -1, -2,  1,  0,  0, -1, -2,  1,  0, -1], // 27 Iwato
  [ 0, -1,  0,  0, -1, -2,  1,  0, -1,  0, -1,  1], // 28 Kumoi
  [ 0,  0, -1,  0, -1, -2,  1,  0,  0, -1, -2,  1], // 29 Pelog Selisir
  [ 0,  0, -1, -2,  1,  0, -1,  0,  0, -1, -2,  1], // 30 Pelog Tembung
  [ 0, -1,  0,  0,  0, -1,  0,  0,  0, -1,  0,  0], // 31 Messiaen 3
  [ 0,  0,  0, -1,  1,  0,  0,  0,  0, -1,  1,  0], // 32 Messiaen 4
  [ 0,  0, -1, -2,  1,  0,  0,  0, -1, -2,  1,  0], // 33 Messiaen 5
  [ 0, -1,  0, -1,  0,  0,  0, -1,  0, -1,  0,  0], // 34 Messiaen 6
  [ 0,  0,  0,  0, -1,  0,  0,  0,  0,  0, -1,  0], // 35 Messiaen 7
]

/** The scale of a clip whose scale is switched off. */
export const EVERY_NOTE: LiveScale = { root: 0, offsets: Array<number>(12).fill(0), off: true }

/** From a clip's `scale.on`, `scale.root` and `scale.name`; undefined when they don't tell. */
export function clipScale(on: unknown, root: unknown, name: unknown): LiveScale | undefined {
  if (on === false) return EVERY_NOTE
  if (on !== true || !isFiniteNumber(root) || !isFiniteNumber(name)) return undefined
  const offsets = LIVE_SCALES[Math.round(name) + 1]
  return offsets?.length === 12 ? { root: mod(Math.round(root), 12), offsets } : undefined
}

export const onKeyboard = (pitch: number): number => clamp(pitch, 0, 127)

export const isOnKeyboard = (pitch: number): boolean => pitch >= 0 && pitch <= 127

/** The result may lie off the keyboard. */
export const onScale = ({ root, offsets }: LiveScale, pitch: number): number =>
  pitch + (offsets[mod(pitch - root, 12)] ?? 0)

/** Snaps, then moves. The result may lie off the keyboard. */
export function byDegrees(scale: LiveScale, pitch: number, degrees: number): number {
  const snapped = onScale(scale, pitch)
  const by = Math.round(degrees)
  if (by === 0) return snapped
  const notes = scale.offsets.flatMap((offset, semitone) => (offset === 0 ? [semitone] : []))
  const from = snapped - scale.root
  const index = Math.floor(from / 12) * notes.length + notes.indexOf(mod(from, 12)) + by
  return scale.root + Math.floor(index / notes.length) * 12 + notes[mod(index, notes.length)]!
}
