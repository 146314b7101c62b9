// The words by which the Remote Script describes each level on the way from a rack's input to a
// plug-in inside it: MIDI effects, zones and drum pads.
import { EPS, countLeading, round6 } from '../base/numbers.ts'
import type { NoteStage, PlayedNote } from '../notes/types.ts'
import { arpStage } from './arpeggiator/arpeggiator.ts'
import { ARP_KNOBS, arpUnfollowed } from './arpeggiator/settings.ts'
import { chordStages, chordRule } from './chord.ts'
import type { ChordVoice } from './chord.ts'
import { knobsInOrder } from './knobs.ts'
import { NOTE_LENGTH_KNOBS, noteLengthRule } from './note-length.ts'
import {
  PITCH_KNOBS,
  SCALE_RANGE_KNOBS,
  pitchByClip,
  pitchStages,
  scaleByClip,
  scaleRule,
} from './pitch.ts'
import { RANDOM_KNOBS, randomStage } from './random.ts'
import { VELOCITY_KNOBS, velocityRule } from './velocity.ts'

/** A zone or a pad: it works on whole notes. Undefined when they can't be told. */
export type NoteFilter = (notes: PlayedNote[], chokes?: number[]) => PlayedNote[] | undefined

/** Null changes nothing, but counts: a stage's place among the rules seeds its dice. */
export type RouteRule = NoteStage | NoteFilter | null

/** It is full from `fadeLow` to `fadeHigh`. */
export type Zone = readonly [low: number, fadeLow: number, fadeHigh: number, high: number]

const NUM = String.raw`[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?`
const BYTE = String.raw`\d{1,3}`
const SHIFT = String.raw`-?\d{1,2}`
const VOICE = String.raw`${SHIFT},\d+(?:\.\d+)?`
export const FADED_ZONE = `${BYTE},${BYTE}-${BYTE},${BYTE}`

const several = (count: number, one: string): string => `${one}(?:,${one}){${count - 1}}`

/** From the word's numbers; a text or undefined when it can't be followed. */
type Reader = (numbers: number[], word: string) => RouteRule[] | string | undefined

const WORDS: readonly (readonly [RegExp, Reader])[] = (
  [
    ['p', () => []],
    [`xs-?${several(3, BYTE)},[0-2]`, (n) => [pitchByClip(knobsInOrder(n, PITCH_KNOBS))]],
    [`ys-?${several(3, BYTE)}`, (n) => [scaleByClip(knobsInOrder(n, SCALE_RANGE_KNOBS))]],
    [
      String.raw`r${NUM},\d{1,2},\d{1,2},[0-2],[01],[01]`,
      (n) => randomStage(knobsInOrder(n, RANDOM_KNOBS), n[5] === 1),
    ],
    [`k[01],${several(3, NUM)}(?:;${SHIFT},${NUM},${NUM})*`, chordWord],
    [`x-?${several(3, BYTE)},[0-2]`, (n) => pitchStages(knobsInOrder(n, PITCH_KNOBS))],
    [`yf?${several(17, `-?${BYTE}`)}`, scaleWord],
    [`c${VOICE}(?:;${VOICE})*`, (n) => [chordRule(voicesOf(n, 2))]],
    [`v${several(9, NUM)}`, (n) => [velocityRule(knobsInOrder(n, VELOCITY_KNOBS))]],
    [`n${several(9, NUM)}`, (n) => noteLengthRule(knobsInOrder(n, NOTE_LENGTH_KNOBS))],
    [`a${several(17, NUM)},[01]`, arpWord],
    [`z${BYTE}-${BYTE}:${BYTE}-${BYTE}`, plainZoneWord],
    [`z${FADED_ZONE}:${FADED_ZONE}`, fadedZoneWord],
    [`d${BYTE}>${BYTE}(?:!${BYTE}(?:,${BYTE})*)?`, padWord],
  ] satisfies [string, Reader][]
).map(([pattern, read]) => [new RegExp(`^${pattern}$`), read])

/** At least one rule; undefined for a word that isn't understood. */
export function rulesOfWord(word: string): RouteRule[] | undefined {
  const read = WORDS.find(([pattern]) => pattern.test(word))?.[1]
  // In a zone, "-" stands between two numbers.
  const texts = word.match(word.startsWith('z') ? /\d+/g : new RegExp(NUM, 'g'))
  const numbers = texts?.map(Number) ?? []
  const rules = numbers.every(Number.isFinite) ? read?.(numbers, word) : undefined
  if (!Array.isArray(rules)) return undefined
  return rules.length > 0 ? rules : [null]
}

/** Undefined unless the four numbers rise. */
export function zoneOf([a = 0, b = 0, c = 0, d = 0]: readonly number[]): Zone | undefined {
  return a <= b && b <= c && c <= d ? [a, b, c, d] : undefined
}

/** How much of a note the zone lets through, from 0 to 1. */
export function partInZone(value: number, [low, fadeLow, fadeHigh, high]: Zone): number {
  if (value < low || value > high) return 0
  if (value < fadeLow) return (value - low + 1) / (fadeLow - low + 1)
  return value > fadeHigh ? (high - value + 1) / (high - fadeHigh + 1) : 1
}

function voicesOf(numbers: number[], size: 2 | 3): ChordVoice[] {
  return Array.from({ length: numbers.length / size }, (_, i) => {
    const [shift = 0, velocity = 1, chance = 1] = numbers.slice(i * size, (i + 1) * size)
    return { shift, velocity, chance }
  })
}

function chordWord([
  scaled,
  strum = 0,
  tension = 0,
  crescendo = 0,
  ...rest
]: number[]): NoteStage[] {
  return chordStages({ scaled: scaled === 1, strum, tension, crescendo, voices: voicesOf(rest, 3) })
}

function arpWord(numbers: number[]): NoteStage[] | string {
  const knobs = { ...knobsInOrder(numbers.slice(0, 17), ARP_KNOBS), scaled: numbers[17] === 1 }
  return arpUnfollowed(knobs) ?? [arpStage(knobs)]
}

function scaleWord(
  [base = 0, scale = 0, ...rest]: number[],
  word: string,
): NoteStage[] | undefined {
  const range = knobsInOrder(rest, SCALE_RANGE_KNOBS)
  const stage = scaleRule({ ...range, base, scale, map: rest.slice(3), fold: word[1] === 'f' })
  return stage && [stage]
}

function plainZoneWord([low = 0, high = 0, soft = 0, loud = 0]: number[]): NoteFilter[] {
  return [zoneFilter([low, low, high, high], [soft, soft, loud, loud])]
}

function fadedZoneWord(numbers: number[]): NoteFilter[] | undefined {
  const [keys, velocities] = [zoneOf(numbers), zoneOf(numbers.slice(4))]
  return keys && velocities && [zoneFilter(keys, velocities)]
}

function zoneFilter(keys: Zone, velocities: Zone): NoteFilter {
  return (notes) =>
    notes.flatMap((note) => {
      // A Velocity effect that changes nothing may leave 64 as 63.99999999999999.
      const whole = Math.floor(note.velocity + EPS)
      const part = partInZone(note.pitch, keys) * partInZone(whole, velocities)
      if (part === 0) return []
      return [part === 1 ? note : { ...note, velocity: Math.max(1, note.velocity * part) }]
    })
}

function padWord([from, to = 0, ...chokeGroup]: number[]): NoteFilter[] {
  const pad: NoteFilter = (notes, chokes) => {
    const times = notes.filter(({ pitch }) => chokeGroup.includes(pitch)).map(({ start }) => start)
    if (!times.every(Number.isFinite)) return undefined
    for (const time of times) chokes?.push(time)
    times.sort((a, b) => a - b)
    return notes
      .filter(({ pitch }) => pitch === from)
      .map((note) => {
        const { start, duration } = note
        const choked = times[countLeading(times, (time) => time <= start)] ?? Infinity
        const isCut = choked < start + duration
        return { ...note, pitch: to, duration: isCut ? round6(choked - start) : duration }
      })
  }
  return [pad]
}
