// Device settings that mean more than one value: tables, zones, variations, routings, the sample of a
// Simpler, and the parameters that a plug-in shows.
import { TO_99 } from './device-grammar.ts'
import { isChainInfoKey } from './device-families.ts'

const SIMPLER_REGION_KEY = 'x:region.0'
const SIMPLER_WARP_TEMPO_KEY = 'x:sample.warp_tempo'
const SIMPLER_SLICES_KEY = 'x:sample.slices'
const SIMPLER_SLICE_RANKS_KEY = 'x:sample.slice_ranks'
const SIMPLER_SLICE_ENERGY_KEY = 'x:sample.slice_energy'
export const SIMPLER_SAMPLE_KEYS: ReadonlySet<string> = new Set([
  SIMPLER_REGION_KEY,
  SIMPLER_WARP_TEMPO_KEY,
  SIMPLER_SLICES_KEY,
  SIMPLER_SLICE_RANKS_KEY,
  SIMPLER_SLICE_ENERGY_KEY,
])

/** How many macro variations a rack has. */
export const MACRO_VARIATIONS = 'x:variations'
const MAX_PARAM_PLACES = 1024
export const ZONE_FIELDS: readonly string[] = [
  'key_min',
  'key_max',
  'key_fade_min',
  'key_fade_max',
  'vel_min',
  'vel_max',
  'vel_fade_min',
  'vel_fade_max',
  'sel_min',
  'sel_max',
  'sel_fade_min',
  'sel_fade_max',
  'on',
  'root',
  'detune',
  'tune_scale',
  'pan',
  'volume',
  'link',
  'start',
  'end',
  'sustain_start',
  'sustain_end',
  'sustain_mode',
  'sustain_crossfade',
  'sustain_detune',
  'release_start',
  'release_mode',
  'release_crossfade',
  'release_detune',
]

const CONFIGURE_KEY = 'x:configure'
const MAX_ZONES = 128
const MAX_VARIATIONS = 128

const TEXT = new RegExp(
  `^(?:info|x:(?:macro_name|macro_info|custom_float_name)\\.${TO_99}|x:custom_bool_name)$`,
)
const HARMONIC = /^x:harmonics\.[0-3]\.(?:[0-9]|[1-5][0-9]|6[0-3]|count|expansion|normalize)$/
const WAVETABLE_ROW = /^x:wtmod\.(?:[0-9]|[1-4][0-9]|5[01])$/
const MELD_ROW = /^x:meldmod\.(?:[0-9]|[1-4][0-9])$/
const SLOT = /^x:(?:lfo2|lfo3|auxenv)\.[01]\.(?:target|amount)$/
const ZONE = new RegExp(
  `^x:zone\\.([0-9a-f]{8})\\.(0|[1-9][0-9]{0,2})\\.(?:${ZONE_FIELDS.join('|')})$`,
)
const MAX_PARAM = /^x:mxparam\.([0-9a-f]{8})\.(0|[1-9][0-9]{0,3})$/
const VARIATION = /^x:variation\.(0|[1-9][0-9]{0,2})\.(?:name|auto|[0-9]|1[0-5])$/
const INPUT_OR_OUTPUT = new RegExp(
  `^x:(?:audio|midi)_(?:inputs|outputs)\\.${TO_99}\\.routing_(?:type|channel)$`,
)

export const isDeviceTextKey = (key: string): boolean => TEXT.test(key) || isChainInfoKey(key)

export const isDeviceTableKey = (key: string): boolean =>
  HARMONIC.test(key) ||
  WAVETABLE_ROW.test(key) ||
  MELD_ROW.test(key) ||
  key === SIMPLER_REGION_KEY ||
  key === SIMPLER_SLICE_RANKS_KEY ||
  key === SIMPLER_SLICE_ENERGY_KEY

/** A modulation slot's target or amount. */
export const isDeviceSlotKey = (key: string): boolean => SLOT.test(key)

export const isDeviceIoKey = (key: string): boolean => INPUT_OR_OUTPUT.test(key)

export const isDeviceConfigureKey = (key: string): boolean => key === CONFIGURE_KEY

/** The signature in a pattern's first group, when the number in its second is below `places`. */
function signatureIn(key: string, pattern: RegExp, places: number): string | null {
  const match = pattern.exec(key)
  return match && Number(match[2]) < places ? match[1]! : null
}

/** The signature of the zones that a sample zone's key belongs to, or null. */
export const deviceZoneKeySig = (key: string): string | null => signatureIn(key, ZONE, MAX_ZONES)

export const isDeviceZoneKey = (key: string): boolean => deviceZoneKeySig(key) !== null

/** The signature of the Max patch that a stored setting's key belongs to, or null. */
export const maxParamKeySig = (key: string): string | null =>
  signatureIn(key, MAX_PARAM, MAX_PARAM_PLACES)

/** The variation that a key belongs to, -1 for the number of variations, null for other keys. */
export function macroVariationPlace(key: string): number | null {
  if (key === MACRO_VARIATIONS) return -1
  const match = VARIATION.exec(key)
  return match && Number(match[1]) < MAX_VARIATIONS ? Number(match[1]) : null
}

export const isMacroVariationKey = (key: string): boolean => macroVariationPlace(key) !== null

/**
 * Whether a parameter key of a device, as Live reports it, is the slot that Live adds of its own
 * behind the on switch and the parameters that a configured plug-in shows.
 */
export function isLiveOwnSlot(props: Readonly<Record<string, unknown>>, key: string): boolean {
  if (props['className'] !== 'PluginDevice' || props['_pcfg'] !== true) return false
  const index = /^p:([1-9][0-9]*)$/.exec(key)?.[1]
  const configure = props[CONFIGURE_KEY]
  const params = props['params']
  if (index === undefined || typeof configure !== 'string' || !Array.isArray(params)) return false
  const shown = configure === '' ? 0 : configure.split(' ').length
  return params.length === shown + 2 && Number(index) === shown + 1
}
