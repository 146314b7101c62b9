// The families of device keys, in the order in which they are tried: several share a prefix, and the
// first that accepts a key gives its spec.
import { checkConfigure, checkSetting } from './device-checks.ts'
import {
  CHAIN_INFO,
  CHAIN_SETTING,
  INDEX,
  LONG_SETTING_NAME,
  MAX_REFERENCE,
  NESTED_CHAIN_SETTING,
  NESTED_DEVICE,
  NESTED_MAX_REFERENCE,
  PATH,
  RACK_SIGNATURE,
  SETTING_NAME,
  TO_99,
} from './device-grammar.ts'
import { MAX_CONTENT_BYTES } from './device-keys.ts'
import { belongsTo, family } from './key-family.ts'
import { checkMaxMap } from './max-maps.ts'
import { NESTED_SOUND_KINDS, NESTED_SOUND_PREFIX } from './nested-sounds.ts'
import { overrides } from './overrides.ts'
import { checkContentSummary } from './plugin-content.ts'
import { FILE_REF, INFO, SIGNATURE, json, nullable, number, oneOf, text } from './specs.ts'
import type { KeyFamily, ValueSpec } from './types.ts'

const SETTING_MAX_BYTES = 200
const LONG_SETTING_MAX_BYTES = 2048
export const PLUGIN_KNOB_PREFIX = 'vp:'
const NESTED_MAX_MAP_PREFIX = 'nm:'

const KNOB = number(-1e9, 1e9)
const SETTING = json(SETTING_MAX_BYTES, checkSetting)
const LONG_SETTING = json(LONG_SETTING_MAX_BYTES, checkSetting)
const CONFIGURE = json(2204, checkConfigure)
const MAX_MAP = json(400, checkMaxMap)
const SUMMARY = nullable(json(MAX_CONTENT_BYTES, checkContentSummary))

const PLUGIN_KNOB = /^[0-9a-f]{8}\.(0|[1-9][0-9]{0,9})$/
/**
 * The pattern alone lets ten digits through, up to 9,999,999,999, so the number needs this limit
 * of 4,294,967,295 as well.
 */
const HIGHEST_PLUGIN_KNOB = 2 ** 32 - 1

const pluginKnobs: KeyFamily = {
  prefix: PLUGIN_KNOB_PREFIX,
  // A suffix that doesn't match becomes Infinity and fails the comparison. "0a1b2c3d.4294967295"
  // passes, and "0a1b2c3d.4294967296" is refused although its form is right.
  suffix: (rest) => Number(PLUGIN_KNOB.exec(rest)?.[1] ?? Infinity) <= HIGHEST_PLUGIN_KNOB,
  spec: nullable(number(0, 1)),
}
/**
 * These families have names because the tests at the end of the file use the same objects as the
 * list, so the two can't drift apart. Three of them share "c:" and differ in what follows:
 * "c:0:volume" is a chain of the device itself, "c:0a1b2c:0.1.0:volume" one further inside, and
 * "c:0:info" a chain's info.
 */
const chainSettings = family('c:', CHAIN_SETTING, SETTING)
const nestedChainSettings = family('c:', NESTED_CHAIN_SETTING, SETTING)
const chainInfos = family('c:', CHAIN_INFO, INFO)
const maxMaps = family('mx:', MAX_REFERENCE, MAX_MAP)
const nestedMaxMaps = family(NESTED_MAX_MAP_PREFIX, NESTED_MAX_REFERENCE, MAX_MAP)
/**
 * The last part of the key picks the spec. With 's' the text behind the prefix looks like
 * "0a1b2c:0.1:s": the rack's signature, the path of chain 0 and device 1, then the part.
 */
const nestedSounds = (what: string, spec: ValueSpec): KeyFamily =>
  family(NESTED_SOUND_PREFIX, `${RACK_SIGNATURE}:${PATH}:${what}`, spec)

/**
 * Narrow patterns must stay ahead of wide ones. "x:sample.slices" fits SETTING_NAME too, so with
 * that family first its value would be held to 200 instead of 2048. The same goes for
 * "x:configure", "x:macro_info.3" and the "e." settings of nested devices.
 */
export const DEVICE_FAMILIES: readonly KeyFamily[] = [
  family('p:', INDEX, KNOB),
  family('x:', `macro_info\\.${TO_99}`, INFO),
  family('x:', 'configure', CONFIGURE),
  family('x:', LONG_SETTING_NAME, LONG_SETTING),
  family('x:', SETTING_NAME, SETTING),
  chainSettings,
  nestedChainSettings,
  family('n:', `${NESTED_DEVICE}:(?:[0-9]{1,15}|x\\.${SETTING_NAME})`, KNOB),
  pluginKnobs,
  family('n:', `${NESTED_DEVICE}:e\\.${LONG_SETTING_NAME}`, LONG_SETTING),
  family('n:', `${NESTED_DEVICE}:e\\.${SETTING_NAME}`, SETTING),
  chainInfos,
  maxMaps,
  nestedMaxMaps,
  nestedSounds('s', FILE_REF),
  nestedSounds('v', SIGNATURE),
  nestedSounds('k', nullable(oneOf(...NESTED_SOUND_KINDS))),
  nestedSounds('n', nullable(text(128))),
  nestedSounds('c', SUMMARY),
  overrides('device'),
]

export const isPluginKnobKey = (key: string): boolean => belongsTo(pluginKnobs, key)
export const isNestedChainKey = (key: string): boolean => belongsTo(nestedChainSettings, key)
/**
 * The family also covers plain fields such as "c:0:volume", which the search for ":z." leaves out.
 * "c:0:z.key_min" counts, and so do "z.send_on" and "z.audio_to".
 */
export const isChainZoneKey = (key: string): boolean =>
  key.includes(':z.') && belongsTo(chainSettings, key)
export const isChainInfoKey = (key: string): boolean => belongsTo(chainInfos, key)
export const isMaxMapKey = (key: string): boolean => belongsTo(maxMaps, key)
export const isNestedMaxMapKey = (key: string): boolean => belongsTo(nestedMaxMaps, key)
