// The settings of Live's note tools, which the song holds under "nt:".
import { BOOLEAN, int, number } from './specs.ts'
import type { KeyTable } from './types.ts'

/**
 * The names in NOTE_TOOLS are written without this prefix, so a full key has to lose it before a
 * lookup: "nt:arp.rate" is found as "arp.rate".
 */
export const NOTE_TOOL_PREFIX = 'nt:'
/**
 * Has the prefix but no entry in NOTE_TOOLS, because its value is JSON and not a single number or
 * switch. isNoteToolKey is therefore false for it, and code that wants all the note tool settings
 * must ask isStacksChordsKey too.
 */
export const STACKS_CHORDS_KEY = 'nt:stacks.chords'

/** A point of a drawn curve and the two handles that bend the curve behind it. */
const breakpoint = (name: string): KeyTable => ({
  [`${name}Time`]: number(0, 1),
  [`${name}Value`]: number(0, 1),
  [`${name}Active`]: BOOLEAN,
  [`${name}Control1X`]: number(0, 1),
  [`${name}Control1Y`]: number(0, 1),
  [`${name}Control2X`]: number(0, 1),
  [`${name}Control2Y`]: number(0, 1),
})

/**
 * Counting starts at 0 and stops before `count`, so a count of 21 gives "shape.level0" to
 * "shape.level20" and "shape.level21" stays unknown. The entries all share the one `spec` object,
 * so changing it through one name would change it for the others.
 */
const numbered = (name: string, count: number, spec: KeyTable[string]): KeyTable =>
  Object.fromEntries(Array.from({ length: count }, (_, i) => [`${name}${i}`, spec]))

/** The part before the first "." is the tool. */
export const NOTE_TOOLS: KeyTable = {
  'arp.rate': int(0, 14),
  'arp.distance': int(-24, 24),
  'arp.steps': int(0, 10),
  'arp.gate': number(0.1, 2),
  'arp.style': int(0, 17),

  'span.chordThreshold': int(0, 14),
  'span.mode': int(0, 2),
  'span.lengthVariation': number(-1, 1),
  'span.lengthOffset': number(-1, 1),

  'connect.tie': number(0, 1),
  'connect.density': number(0.01, 1),
  'connect.spread': int(0, 12),
  'connect.rate': int(0, 14),

  'ornament.flamEnabled': BOOLEAN,
  'ornament.flamPosition': number(-1, 1),
  'ornament.flamVelocity': number(0, 1),
  'ornament.graceNotesEnabled': BOOLEAN,
  'ornament.graceNotesChance': number(0, 1),
  'ornament.graceNotesVelocity': number(0, 1),
  'ornament.graceNotesPosition': number(-1, 1),
  'ornament.graceNotesAmount': int(1, 10),
  'ornament.graceNotesPitch': int(0, 2),

  'recombine.permutedDimension': int(0, 3),
  'recombine.shuffle': BOOLEAN,
  'recombine.mirror': BOOLEAN,
  'recombine.rotateOnGrid': BOOLEAN,

  'strum.chordThreshold': int(0, 14),
  'strum.strumLow': number(-1, 1),
  'strum.strumHigh': number(-1, 1),
  'strum.tensionAmount': number(-1, 1),
  ...breakpoint('strum.bp0'),
  ...breakpoint('strum.bp1'),

  ...breakpoint('timewarp.bp0'),
  ...breakpoint('timewarp.bp1'),
  ...breakpoint('timewarp.bp2'),
  'timewarp.stretchNoteEnd': BOOLEAN,
  'timewarp.preserveTimeRange': BOOLEAN,
  'timewarp.quantize': BOOLEAN,

  'rhythm.density': number(1, 8),
  'rhythm.repetitions': int(1, 8),
  'rhythm.pattern': number(0, 127),
  'rhythm.patternLength': number(1, 8),
  'rhythm.pitch': int(0, 127),
  'rhythm.velocity': number(0, 127),
  'rhythm.accent': number(0, 127),
  'rhythm.period': int(0, 64),
  'rhythm.offset': int(0, 64),
  'rhythm.shift': int(-8, 8),
  'rhythm.stepDuration': int(0, 15),
  'rhythm.split': number(0, 1),

  'shape.preset': int(0, 9),
  'shape.rate': int(0, 15),
  'shape.tie': number(0, 1),
  'shape.density': number(0, 1),
  'shape.minPitch': int(0, 127),
  'shape.maxPitch': int(0, 127),
  'shape.pitchVariation': number(0, 1),
  ...numbered('shape.level', 21, number(0, 1)),

  'seed.notesDensity': number(0, 1),
  'seed.minPitch': int(0, 127),
  'seed.maxPitch': int(0, 127),
  'seed.minDuration': number(-7, 0),
  'seed.maxDuration': number(-7, 0),
  'seed.minVelocity': number(1, 127),
  'seed.maxVelocity': number(1, 127),
  'seed.verticalLimit': int(1, 16),

  ...numbered('pitchfilter.pc', 12, BOOLEAN),
  'pitchfilter.drumPad': int(0, 128),
  'pitchfilter.invert': BOOLEAN,

  'timefilter.invert': BOOLEAN,
  'timefilter.start': number(-10_512_000, 10_512_000),
  'timefilter.length': number(0, 64),
  'timefilter.repeat': number(0, 64),
}

/**
 * The rest of the key must be a whole name of the table, so "nt:" alone and "nt:shape.level21"
 * both fail. Object.hasOwn keeps out what a plain object inherits: with `in`, "nt:toString" would
 * count as a setting.
 */
export const isNoteToolKey = (key: string): boolean =>
  key.startsWith(NOTE_TOOL_PREFIX) && Object.hasOwn(NOTE_TOOLS, key.slice(NOTE_TOOL_PREFIX.length))

/**
 * Compares the full key, prefix included, unlike the lookup above.
 */
export const isStacksChordsKey = (key: string): boolean => key === STACKS_CHORDS_KEY
