// The families of the song's, the master's, the tracks', the returns' and the clips' keys.
import { isValidId } from '../base/index.ts'
import { namedFamilies } from './key-families.ts'
import { NOTE_TOOLS, NOTE_TOOL_PREFIX, STACKS_CHORDS_KEY } from './note-tools.ts'
import { SEND_PREFIX, overrides } from './overrides.ts'
import { PASSAGE_PREFIX, parsePassageSuffix } from './passages.ts'
import { checkChordList } from './song-checks.ts'
import { BOOLEAN, FILE_REF, SIGNATURE, int, json, number } from './specs.ts'
import type { KeyFamily, KeyTable } from './types.ts'

export const SEND_SWITCH_PREFIX = 'sendOn:'

/** How a clip's sample is warped. */
export const CLIP_SETTINGS: KeyTable = {
  tones: number(12, 100),
  texture: number(2, 263),
  flux: number(0, 100),
  formants: number(0, 100),
  cpenv: int(8, 256),
  benv: number(0, 100),
  preserve: int(0, 6),
  loop: int(0, 2),
  hiq: BOOLEAN,
  fade: BOOLEAN,
  leader: BOOLEAN,
}

/**
 * One family object shared by the master, tracks, returns and clips; the song has no passages.
 */
const passages: KeyFamily = {
  prefix: PASSAGE_PREFIX,
  // The comparison with null accepts every parsed result, even one that would count as false.
  suffix: (rest) => parsePassageSuffix(rest) !== null,
  spec: FILE_REF,
}

/**
 * Tracks and returns have the same sends and passages; the type only selects the overrides.
 */
const trackFamilies = (type: 'track' | 'return'): readonly KeyFamily[] => [
  { prefix: SEND_PREFIX, suffix: isValidId, spec: number(0, 1) },
  { prefix: SEND_SWITCH_PREFIX, suffix: isValidId, spec: BOOLEAN },
  overrides(type),
  passages,
]

/**
 * STACKS_CHORDS_KEY already contains the prefix that namedFamilies puts in front, so it is cut off
 * first; otherwise the prefix would stand there twice. The chord list is added apart from
 * NOTE_TOOLS with a check and a size limit of its own.
 */
export const SONG_FAMILIES: readonly KeyFamily[] = [
  ...namedFamilies(NOTE_TOOL_PREFIX, NOTE_TOOLS),
  ...namedFamilies(NOTE_TOOL_PREFIX, {
    [STACKS_CHORDS_KEY.slice(NOTE_TOOL_PREFIX.length)]: json(8192, checkChordList),
  }),
  overrides('song'),
]
/**
 * Unlike tracks and returns, the master has no send families.
 */
export const MASTER_FAMILIES: readonly KeyFamily[] = [overrides('master'), passages]
export const TRACK_FAMILIES = trackFamilies('track')
export const RETURN_FAMILIES = trackFamilies('return')
/**
 * The "ws:" entries come from CLIP_SETTINGS, so a setting added to that table becomes a valid clip
 * key with its range: "ws:tones" takes 12 to 100.
 */
export const CLIP_FAMILIES: readonly KeyFamily[] = [
  ...namedFamilies('ws:', CLIP_SETTINGS),
  { prefix: 'render@', suffix: isValidId, spec: FILE_REF },
  { prefix: 'renderSig@', suffix: isValidId, spec: SIGNATURE },
  { prefix: 'cap@', suffix: isValidId, spec: FILE_REF },
  { prefix: 'capSig@', suffix: isValidId, spec: SIGNATURE },
  passages,
]
