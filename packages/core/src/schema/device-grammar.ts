// The pieces that device keys are made of, as patterns.

/** A parameter's place in the device's list. */
export const INDEX = '(?:0|[1-9][0-9]{0,4})'
export const TO_99 = '(?:0|[1-9][0-9]?)'

export const SETTING_NAME = '[a-z][a-z0-9_.]{0,63}'
export const LONG_SETTING_NAME = `(?:sample\\.(?:slices|slice_ranks|slice_energy)|(?:wtmod|meldmod)\\.${TO_99})`

// Chains of the device itself, when it is a rack.
const CHAIN = '(?:0|[1-9][0-9]{0,2})'
const RETURN_CHAIN = `r${TO_99}`
const ZONE_FIELD = 'z\\.(?:sel|key|vel)_(?:min|max|fade_min|fade_max)'
const CHAIN_FIELD = `(?:mute|solo|volume|pan|choke|name|color|in|out|send${TO_99}|${ZONE_FIELD}|z\\.send_on\\.${TO_99}|z\\.audio_to)`
const RETURN_CHAIN_FIELD = '(?:mute|solo|volume|pan|name|color)'
export const CHAIN_SETTING = `(?:${CHAIN}:${CHAIN_FIELD}|${RETURN_CHAIN}:${RETURN_CHAIN_FIELD})`
export const CHAIN_INFO = `(?:${CHAIN}|${RETURN_CHAIN}):info`

// Devices and chains further inside. The signature is that of the rack's inner layout: a path means
// nothing in a rack that is built differently.
const INNER_CHAIN = `(?:[0-9]{1,3}|${RETURN_CHAIN})`
const INNER_DEVICE = '[0-9]{1,3}'
const innerPath = (dot: string): string =>
  `${INNER_CHAIN}${dot}${INNER_DEVICE}(?:${dot}${INNER_CHAIN}${dot}${INNER_DEVICE}){0,4}`
export const RACK_SIGNATURE = '[0-9a-f]{6}'
export const PATH = innerPath('\\.')
/** A path as it stands in an id, which holds no dots. */
export const DASHED_PATH = innerPath('-')
const CHAIN_PATH = `${INNER_CHAIN}(?:\\.${INNER_DEVICE}\\.${INNER_CHAIN}){1,4}`
const NESTED_CHAIN_FIELD = `(?:mute|solo|volume|pan|choke|name|color|in|out|send${TO_99})`
export const NESTED_CHAIN_SETTING = `${RACK_SIGNATURE}:${CHAIN_PATH}:${NESTED_CHAIN_FIELD}`
export const NESTED_DEVICE = `${RACK_SIGNATURE}:${PATH}:[A-Za-z][A-Za-z0-9_]{0,63}`

// Any character from the space on but "#" and "|".
const MAX_NAME_PART = '[ -"$-{}-\\uffff]{1,160}'
/** What a Max device calls one of its mappings. */
export const MAX_REFERENCE = `${MAX_NAME_PART}(?:#${MAX_NAME_PART})?`
export const NESTED_MAX_REFERENCE = `${RACK_SIGNATURE}:${PATH}:MxDevice(?:Instrument|AudioEffect|MidiEffect):${MAX_REFERENCE}`
