// The keys of the song and of what belongs to the whole Set: locators and grooves.
import { namedFamilies } from './key-family.ts'
import { NOTE_TOOLS, NOTE_TOOL_PREFIX, STACKS_CHORDS_KEY } from './note-tools.ts'
import { overrides } from './overrides.ts'
import { checkChordList, checkSetName, checkTuning } from './song-checks.ts'
import {
  BEATS_MAX,
  BOOLEAN,
  DENOMINATOR,
  FILE_REF,
  ID,
  INFO,
  NAME,
  int,
  json,
  nullable,
  number,
  required,
  text,
} from './specs.ts'
import type { KeyFamily, KeyTable } from './types.ts'

export const DEFAULT_GROOVE_KEY = 'defaultGroove'
export const DEFAULT_GROOVE_ID_KEY = 'defaultGrooveId'
export const SET_NAME_KEY = 'setName'
export const SET_NAME_TITLE_KEY = 'setNameTitle'
export const SET_NAME_MAX = 200

/**
 * Spread into both SONG_KEYS and SONG_DOC_KEYS, so a key added here reaches both.
 */
const SONG_QUANTIZE: KeyTable = {
  quantizeTo: int(0, 8),
  quantizeTriplets: BOOLEAN,
  quantizeAmount: number(0, 100),
  quantizeStarts: BOOLEAN,
  quantizeEnds: BOOLEAN,
}

const SONG_SET_EXTRA: KeyTable = {
  crossfadeCurve: int(0, 6),
  latencyCompensation: int(0, 2),
  resetMidi: BOOLEAN,
}

/** One groove, named two ways: who changes the name alone makes the id void. */
export const SONG_GROOVE_DEFAULT: KeyTable = {
  [DEFAULT_GROOVE_KEY]: nullable(text(200)),
  [DEFAULT_GROOVE_ID_KEY]: nullable(ID),
}

/**
 * validateValue tests the length before it runs checkSetName, so 201 spaces are reported as too
 * long and not as empty. These keys are not part of SONG_DOC_KEYS.
 */
export const SONG_SET_NAME: KeyTable = {
  [SET_NAME_KEY]: nullable(text(SET_NAME_MAX, checkSetName)),
  [SET_NAME_TITLE_KEY]: BOOLEAN,
}

/**
 * Only the names are kept. Taking them from the tables keeps the set in step with SONG_KEYS.
 */
export const SONG_DOC_KEYS: ReadonlySet<string> = new Set(
  Object.keys({ ...SONG_QUANTIZE, ...SONG_SET_EXTRA, ...SONG_GROOVE_DEFAULT }),
)

/**
 * SCHEMA turns this into a Map in the order written here, spreads included. No key is required, so
 * a song can be created without props.
 */
export const SONG_KEYS: KeyTable = {
  tempo: number(20, 999),
  sigNum: int(1, 99),
  sigDen: DENOMINATOR,
  swing: number(0, 1),
  groove: number(0, 1.3125),
  loop: BOOLEAN,
  loopStart: number(0, BEATS_MAX),
  loopLength: number(0, BEATS_MAX),
  rootNote: int(0, 11),
  scaleName: text(64),
  scaleMode: BOOLEAN,
  metronome: BOOLEAN,
  ...SONG_QUANTIZE,
  ...SONG_SET_EXTRA,
  ...SONG_GROOVE_DEFAULT,
  ...SONG_SET_NAME,
  info: INFO,
  tuning: nullable(json(163_840, checkTuning)),
  launchQuantization: int(0, 13),
}

/**
 * specFor takes the first family that matches, so order matters where two could take the same key.
 * The chord key loses its prefix here because namedFamilies is handed the prefix separately.
 */
export const SONG_FAMILIES: readonly KeyFamily[] = [
  ...namedFamilies(NOTE_TOOL_PREFIX, NOTE_TOOLS),
  ...namedFamilies(NOTE_TOOL_PREFIX, {
    [STACKS_CHORDS_KEY.slice(NOTE_TOOL_PREFIX.length)]: json(8192, checkChordList),
  }),
  overrides('song'),
]

/**
 * A create must give the time; a set may change it later, as it is not immutable.
 */
export const LOCATOR_KEYS: KeyTable = {
  time: required(number(0, BEATS_MAX)),
  name: NAME,
  info: INFO,
}

const GROOVE_SETTINGS: KeyTable = {
  base: int(0, 5),
  quantization: number(0, 100),
  timing: number(0, 100),
  random: number(0, 100),
  velocity: number(-100, 100),
}

/**
 * The name must be given on creation but may be an empty string, since text(200) has no further
 * check.
 */
export const GROOVE_KEYS: KeyTable = {
  name: required(text(200)),
  ...GROOVE_SETTINGS,
  file: FILE_REF,
  info: INFO,
}
