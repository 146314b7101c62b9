// The families of keys that are judged apart from the others.
import {
  isChainZoneKey,
  isDeviceTextKey,
  isDeviceZoneKey,
  isMaxMapKey,
  isNoteToolKey,
  isStacksChordsKey,
} from '@vantoro/core'
import { isRouteKey } from '../../context/index.ts'

/** A listed parameter other than "p:0", the device's on switch. */
export const LISTED_KNOB = /^p:[1-9]\d*$/

/** Followed by a return's id: whether the send to it is on. */
export const SEND_SWITCH = 'sendOn:'

/** Clip keys that move with the warp markers. */
export const TIMED_KEYS: ReadonlySet<string> = new Set([
  'loopStart',
  'loopEnd',
  'startMarker',
  'endMarker',
  'length',
])

const INSIDE = /^(?:c|n|nm|ns|x):/
const NESTED_PARAM = /^n:(?:[^:]*:){3}(?![xe]\.)./
const CHAIN_MIXER = /^c:(?:.*:)?(?:mute|solo|volume|pan|choke|name|color|in|out|send\d+)$/
const NESTED_MACRO_DEFAULT = /^n:.*:x\.macro_default\.\d+$/
const NESTED_MAX_KNOB = /^n:[^:]*:[^:]*:MxDevice(?:Instrument|AudioEffect|MidiEffect):\d+$/
const MAX_MAPPING = /^(?:mx|nm):/

/** Something inside a device: a chain, a nested device, a Max mapping, a setting. */
export const isInsideKey = (key: string): boolean => INSIDE.test(key)

/** An inside key that Live's scripting interface sets directly. */
export const apiInsideKey = (key: string): boolean =>
  NESTED_PARAM.test(key) || CHAIN_MIXER.test(key)

/** A key that Live reports only once the device has loaded. */
export const isLateDeviceKey = (key: string): boolean =>
  (key.startsWith('x:') && !isDeviceZoneKey(key)) ||
  isDeviceTextKey(key) ||
  isChainZoneKey(key) ||
  CHAIN_MIXER.test(key) ||
  isMaxMapKey(key)

export const isNestedRouteKey = (key: string): boolean => key.startsWith('n:') && isRouteKey(key)

export const isNestedMacroDefaultKey = (key: string): boolean => NESTED_MACRO_DEFAULT.test(key)

export const isNestedMaxKnobKey = (key: string): boolean => NESTED_MAX_KNOB.test(key)

/** A mapping of a Max device, or of one inside a rack. */
export const isMappingKey = (key: string): boolean => MAX_MAPPING.test(key)

/** Whoever configures a plug-in's knob changes all of these. */
export const isListingKey = (key: string): boolean =>
  key === 'x:configure' || key === 'params' || key.startsWith('p:')

export const isDefaultGrooveKey = (key: string): boolean =>
  key === 'defaultGroove' || key === 'defaultGrooveId'

export const isSongToolKey = (key: string): boolean => isNoteToolKey(key) || isStacksChordsKey(key)

/** A song setting that Live reports a batch later than the song. */
export const isLateSongKey = (key: string): boolean => isSongToolKey(key) || isDefaultGrooveKey(key)
