// The keys of scenes, clips and notes.
import { isValidId } from '../base/index.ts'
import { checkExpr, checkFades, checkOnsets, checkWarps } from './clip-checks.ts'
import { namedFamilies } from './key-family.ts'
import { passages } from './passages.ts'
import {
  BEATS_MAX,
  BOOLEAN,
  COLOR,
  DENOMINATOR,
  FILE_REF,
  ID,
  INFO,
  MAX_JSON_BYTES,
  NAME,
  SIGNATURE,
  TIME,
  immutable,
  int,
  json,
  nullable,
  number,
  oneOf,
  required,
  text,
} from './specs.ts'
import type { KeyFamily, KeyTable } from './types.ts'

/**
 * CLIP_KEYS uses this constant as a computed key, so code that imports it and the table can't
 * disagree on the spelling.
 */
export const CLIP_GROOVE_ID_KEY = 'grooveId'

/**
 * Spread into both SCENE_KEYS and CLIP_KEYS, so a changed range applies to scenes and clips alike.
 * The dots are part of flat key names; there is no nested object.
 */
export const FOLLOW_ACTION: KeyTable = {
  'fa.on': BOOLEAN,
  'fa.time': number(0.25, BEATS_MAX),
  'fa.linked': BOOLEAN,
  'fa.loops': int(1, 999_999),
  'fa.a': int(0, 9),
  'fa.b': int(0, 9),
  'fa.chance': int(0, 100),
  'fa.jumpA': int(-1, 8_388_608),
  'fa.jumpB': int(-1, 8_388_608),
}

/**
 * The ranges differ at the top, as bank reaches 128 and the other two end at 127, so one shared
 * spec can't replace the three.
 */
const MIDI_CLIP_PROGRAM: KeyTable = {
  bank: int(-1, 128),
  subBank: int(-1, 127),
  program: int(-1, 127),
}

/**
 * The scale is held as a number from 0 to 34, not as text.
 */
export const CLIP_SCALE: KeyTable = {
  'scale.on': BOOLEAN,
  'scale.root': int(0, 11),
  'scale.name': int(0, 34),
}

/**
 * Tempo and signature may be null here, while a clip's sigNum and sigDen may not, so a scene's
 * values can't be copied to a clip without a test for null.
 */
export const SCENE_KEYS: KeyTable = {
  name: NAME,
  color: COLOR,
  tempo: nullable(number(20, 999)),
  sigNum: nullable(int(1, 99)),
  sigDen: nullable(DENOMINATOR),
  ...FOLLOW_ACTION,
  info: INFO,
}

/**
 * One table serves MIDI and audio clips in both views, and it doesn't tie a key to the kind it
 * suits. A clip can't change its view, kind or take once these are set; take may be absent, the
 * other two may not. Of the structured values, fades and onsets can be null but warps can't.
 */
export const CLIP_KEYS: KeyTable = {
  view: immutable(required(oneOf('session', 'arrangement'))),
  kind: immutable(required(oneOf('midi', 'audio'))),
  scene: nullable(ID),
  start: nullable(number(0, BEATS_MAX)),
  take: immutable(ID),
  length: required(number(0, BEATS_MAX)),
  name: NAME,
  color: COLOR,
  muted: BOOLEAN,
  looping: BOOLEAN,
  loopStart: TIME,
  loopEnd: TIME,
  startMarker: TIME,
  endMarker: TIME,
  sigNum: int(1, 99),
  sigDen: DENOMINATOR,
  launchMode: int(0, 3),
  launchQuantization: int(0, 14),
  legato: BOOLEAN,
  velocityAmount: number(0, 1),
  file: FILE_REF,
  gain: number(0, 1),
  pitchCoarse: int(-48, 48),
  pitchFine: number(-500, 500),
  warping: BOOLEAN,
  warpMode: int(0, 6),
  ram: BOOLEAN,
  warps: json(2_097_152, checkWarps),
  fades: nullable(json(MAX_JSON_BYTES, checkFades)),
  groove: nullable(text(200)),
  [CLIP_GROOVE_ID_KEY]: nullable(ID),
  render: FILE_REF,
  renderSig: SIGNATURE,
  ...MIDI_CLIP_PROGRAM,
  ...FOLLOW_ACTION,
  ...CLIP_SCALE,
  onsets: nullable(json(1_048_576, checkOnsets)),
  info: INFO,
  copy: FILE_REF,
  copySig: SIGNATURE,
}

/** They are one thing: one person's start and another's end may have nothing between them. */
export const LOOP_ENDS = ['loopStart', 'loopEnd']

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
 * Keys with a variable tail, beside the fixed ones in CLIP_KEYS. The "@" belongs to the prefix: a
 * key that begins with "renderSig@" doesn't begin with "render@", so these entries can't take each
 * other's keys.
 */
export const CLIP_FAMILIES: readonly KeyFamily[] = [
  ...namedFamilies('ws:', CLIP_SETTINGS),
  { prefix: 'render@', suffix: isValidId, spec: FILE_REF },
  { prefix: 'renderSig@', suffix: isValidId, spec: SIGNATURE },
  { prefix: 'cap@', suffix: isValidId, spec: FILE_REF },
  { prefix: 'capSig@', suffix: isValidId, spec: SIGNATURE },
  passages,
]

/**
 * A note needs pitch, start and duration; the rest may be left out. The lower limit of duration is
 * just above zero, which refuses empty and negative notes. Pitch is a whole number, whereas
 * velocity may have a fraction.
 */
export const NOTE_KEYS: KeyTable = {
  pitch: required(int(0, 127)),
  start: required(TIME),
  duration: required(number(0.000001, BEATS_MAX)),
  velocity: number(0, 127),
  mute: BOOLEAN,
  probability: number(0, 1),
  velDev: number(-127, 127),
  relVel: number(0, 127),
  expr: nullable(json(MAX_JSON_BYTES, checkExpr)),
}
