// The keys of the master, of tracks with their take lanes, and of returns.
import { isValidId } from '../base/index.ts'
import { SEND_PREFIX, overrides } from './overrides.ts'
import { passages } from './passages.ts'
import {
  BOOLEAN,
  COLOR,
  ID,
  INFO,
  MAX_JSON_BYTES,
  NAME,
  int,
  json,
  nullable,
  number,
  oneOf,
  required,
  text,
} from './specs.ts'
import { checkRouting, checkSceneList } from './track-checks.ts'
import type { KeyFamily, KeyTable } from './types.ts'

/** The name as typed, from which Live derives the name that it shows. */
export const NAME_OWN = 'nameOwn'
const LINK_NAME_MAX = 64
/**
 * The rest of the key is a node id, as in 'sendOn:abcd'; trackFamilies tests it.
 */
export const SEND_SWITCH_PREFIX = 'sendOn:'

const TRACK_DELAY: KeyTable = {
  delay: number(-1_000_000, 1_000_000),
  delaySamples: BOOLEAN,
}

const PAN_PROPS: KeyTable = {
  panMode: int(0, 1),
  panL: number(-1, 1),
  panR: number(-1, 1),
}

/**
 * The longest routing is 't:' and an id of 64 characters: 66, or 68 with the JSON quotes, which
 * fits the 80 bytes.
 */
const ROUTING_PROPS: KeyTable = {
  inType: json(80, checkRouting),
  inCh: text(128),
  outType: json(80, checkRouting),
  outCh: text(128),
}

/**
 * Taken from the table, so the list follows any change to it.
 */
export const ROUTING_KEYS: readonly string[] = Object.keys(ROUTING_PROPS)

export const MASTER_KEYS: KeyTable = {
  volume: number(0, 1),
  pan: number(-1, 1),
  color: COLOR,
  ...TRACK_DELAY,
  info: INFO,
  ...PAN_PROPS,
  crossfader: number(-1, 1),
}

/**
 * Only kind is required. The check of group sees nothing but the value, so it can't tell whether
 * that node exists or is a group.
 */
export const TRACK_KEYS: KeyTable = {
  kind: required(oneOf('midi', 'audio', 'group')),
  name: NAME,
  [NAME_OWN]: NAME,
  color: COLOR,
  mute: BOOLEAN,
  solo: BOOLEAN,
  volume: number(0, 1),
  pan: number(-1, 1),
  group: nullable(ID),
  frozen: BOOLEAN,
  ...TRACK_DELAY,
  tuned: BOOLEAN,
  link: nullable(text(LINK_NAME_MAX)),
  info: INFO,
  ...PAN_PROPS,
  xfade: int(0, 2),
  ...ROUTING_PROPS,
  monitor: int(0, 2),
  noStop: json(MAX_JSON_BYTES, checkSceneList),
}

/**
 * Nothing is required here, so a return can be created with no props at all.
 */
export const RETURN_KEYS: KeyTable = {
  name: NAME,
  [NAME_OWN]: NAME,
  color: COLOR,
  mute: BOOLEAN,
  solo: BOOLEAN,
  volume: number(0, 1),
  pan: number(-1, 1),
  ...TRACK_DELAY,
  info: INFO,
  pre: BOOLEAN,
  ...PAN_PROPS,
  xfade: int(0, 2),
  ...ROUTING_PROPS,
}

export const TAKE_KEYS: KeyTable = {
  name: NAME,
  info: INFO,
}

/**
 * Level and switch of one send are separate keys with the same id, so an edit of one leaves the
 * other as it was. A rest that isValidId refuses matches neither of these two families.
 */
const trackFamilies = (type: 'track' | 'return'): readonly KeyFamily[] => [
  { prefix: SEND_PREFIX, suffix: isValidId, spec: number(0, 1) },
  { prefix: SEND_SWITCH_PREFIX, suffix: isValidId, spec: BOOLEAN },
  overrides(type),
  passages,
]

/**
 * The master gets no send families, so validateProps refuses a send key there as an unknown
 * property.
 */
export const MASTER_FAMILIES: readonly KeyFamily[] = [overrides('master'), passages]
export const TRACK_FAMILIES = trackFamilies('track')
export const RETURN_FAMILIES = trackFamilies('return')
