// How each key of the document comes back after time away: some are files that Live signals by a word,
// some follow from other keys, some vanish from Live's report when they are cleared.
import {
  SONG_DOC_KEYS,
  isNestedSoundKey,
  isObjectSettingKey,
  isPluginKnobKey,
  isRenderKey,
  parseNestedSoundKey,
} from '@vantoro/core'
import type { NodeType } from '@vantoro/core'

export type ResumeKey =
  /** `word`: the prop of Live's node whose change says that the file changed. */
  | { class: 'file'; word: string }
  | { class: 'derived'; from: string }
  | { class: 'record' | 'cleared' | 'switch' | 'lane' | 'helper' | 'snapshot' | 'unknown' }

type ByType<T> = Partial<Record<NodeType, T>>

const table = (entries: Record<string, string>): ReadonlyMap<string, string> =>
  new Map(Object.entries(entries))

/** Keys, separated by blanks; one that ends in "*" is a prefix. */
function keyList(list: string): (key: string) => boolean {
  const entries = list.split(/\s+/)
  const prefixes = entries.filter((entry) => entry.endsWith('*')).map((entry) => entry.slice(0, -1))
  const exact = new Set(entries)
  return (key) => exact.has(key) || prefixes.some((prefix) => key.startsWith(prefix))
}

const FILES: ByType<ReadonlyMap<string, string>> = {
  device: table({
    pluginState: '_pstate',
    blob: '_blobsig',
    loop: '_loop',
    preset: '_digest',
    file: '_path',
  }),
  clip: table({ file: '_path' }),
  groove: table({ file: "(the groove itself: a groove of the person's own made while away)" }),
}

const DERIVED: ByType<ReadonlyMap<string, string>> = {
  device: table({
    pluginSig: 'pluginState',
    pluginId: 'pluginState',
    pluginBase: 'pluginState',
    pcontent: 'pluginState',
    pshare: 'pcontent',
    blobSig: 'blob',
    loopSig: 'loop',
    presetFiles: 'preset',
    presetSig: 'preset',
    params: 'the device itself (its list of parameters as its Live lists them)',
  }),
  clip: table({
    render: "the clip's notes and the plug-ins' sound",
    renderSig: 'render',
    copy: "the watchdog's heal",
    copySig: 'copy',
  }),
  song: table({ setNameTitle: 'setName' }),
}

type KeyTests = ByType<(key: string) => boolean>

const CLEARED: KeyTests = { track: keyList('group frozen'), clip: keyList('groove grooveId') }

const SWITCH_KEYS: KeyTests = {
  track: keyList('solo'),
  return: keyList('solo'),
  song: keyList('loop loopStart loopLength metronome'),
}

/** Beside the settings that the core knows for each type. */
const HELPER: KeyTests = {
  song: (key) => SONG_DOC_KEYS.has(key) || key.startsWith('nt:'),
  clip: keyList('fades ws:* scale.* fa.*'),
  scene: keyList('fa.*'),
  device: (key) => /^(?:info$|c:[^:]+:(?:z\..|info$)|(?:x|mx|nm|vp):)/.test(key),
}

const STRIP =
  'name nameOwn color mute volume pan panMode panL panR xfade inType inCh outType outCh send:* ov:*'

const SNAPSHOT: KeyTests = {
  song: keyList(
    'tempo sigNum sigDen swing groove rootNote scaleName scaleMode setName launchQuantization ov:*',
  ),
  master: keyList('volume pan color panMode panL panR crossfader ov:*'),
  track: keyList(`${STRIP} kind monitor noStop`),
  return: keyList(STRIP),
  scene: keyList('name color tempo sigNum sigDen'),
  clip: keyList(`view kind scene start take length name color muted looping loopStart loopEnd startMarker
    endMarker sigNum sigDen launchMode launchQuantization legato velocityAmount gain pitchCoarse pitchFine
    warping warpMode ram warps`),
  note: keyList('pitch start duration velocity mute probability velDev relVel'),
  envelope: keyList('target'),
  device: keyList('className kind name insertName p:* c:* n:* ov:*'),
  locator: keyList('time name'),
  groove: keyList('name base quantization timing random velocity'),
  take: keyList('name'),
}

const helperKey = (type: NodeType, key: string): boolean =>
  isObjectSettingKey(type, key) || HELPER[type]?.(key) === true

const snapshotKey = (type: NodeType, key: string): boolean => SNAPSHOT[type]?.(key) === true

export function resumeKeyOf(type: NodeType, key: string): ResumeKey {
  if (type === 'conflict') return { class: 'record' }
  const nested = type === 'device' && parseNestedSoundKey(key)
  if (nested) {
    if (nested.what === 's') return { class: 'file', word: '_np' }
    return { class: 'derived', from: "the plug-in's sound inside the rack (np:…:s)" }
  }
  const word = FILES[type]?.get(key)
  if (word) return { class: 'file', word }
  const from = DERIVED[type]?.get(key)
  if (from) return { class: 'derived', from }
  if (isRenderKey(key) && key.includes('@')) {
    return { class: 'derived', from: 'a render, a capture or a passage of a sound' }
  }
  if (CLEARED[type]?.(key)) return { class: 'cleared' }
  if (SWITCH_KEYS[type]?.(key)) return { class: 'switch' }
  if (type === 'lane' || (type === 'envelope' && (key === 'points' || key === 'loop')))
    return { class: 'lane' }
  if (helperKey(type, key)) return { class: 'helper' }
  return { class: snapshotKey(type, key) ? 'snapshot' : 'unknown' }
}

/** What a key stands at once Live no longer reports it; undefined for a key that Live never omits so. */
export function clearedValue(type: NodeType, key: string): false | null | undefined {
  if (!CLEARED[type]?.(key)) return undefined
  return key === 'frozen' ? false : null
}

/** Whether a device's preset carries the key. A plug-in's knobs travel with its sound instead. */
export const carriedKey = (key: string): boolean =>
  !key.startsWith('vp:') && resumeKeyOf('device', key).class === 'helper'

/** The device's file that holds what the key says. */
export function carrierOf(key: string): 'preset' | 'pluginState' | undefined {
  if (isPluginKnobKey(key)) return 'pluginState'
  return carriedKey(key) || isNestedSoundKey(key) ? 'preset' : undefined
}
