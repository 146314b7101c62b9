// The keys of a chain's units: texts that change exactly when the unit's sound does.
import { compareText, parseNestedSoundKey } from '@vantoro/core'
import type { DocNode, Json } from '@vantoro/core'
import { fileHash, textProp } from '../../context/index.ts'
import { quantize, shortDigest, sortedByFirst } from '../base/digests.ts'
import { isOff } from '../base/nodes.ts'
import { LIVE_ONLY_PLUGINS } from '../curves/inexact.ts'
import { PLUGIN_CLASS, formatOf, isPluginDevice } from './render-chain.ts'
import type { InnerSound } from './types.ts'

const NOTES_WAY_VERSION = 2

/** Settings that change only what Live shows. */
const SHOWN_ONLY: readonly RegExp[] = [
  /^x:(?:view_mode|output_curve_visible|display_pitch_in_hz|strobe_mode|accidental_spelling)$/,
  /^x:(?:graph|display|visualization|selected_filter|mod_source_visualization|configure)$/,
  /^x:(?:histogram_|show_|macro_name\.|macro_info\.|custom_.*_name)/,
  /^x:.*_display$/,
]
const CHAIN_SHOWN = /^c(?::.*)?:(?:name|color|info)$/

const SOUND_KEY = /^(?:p|mx|nm|x|c):/

/** Whether a path inside a rack is the same or a later device of `at`'s chain, or lies within one. */
export function isAtOrAfter(path: string, at: string): boolean {
  const fields = path.split('.')
  const chain = at.split('.')
  const device = Number(chain.pop())
  return chain.every((field, i) => field === fields[i]) && Number(fields[chain.length]) >= device
}

/** The path in a key "n:<signature>:<path>:…". */
export const pathOfNestedKey = (key: string): string => key.split(':')[2] ?? ''

/** All that makes the sound of one of Live's own devices, less what lies at the paths to `skip`. */
function ownParts({ props }: DocNode, skip?: (path: string) => boolean): unknown[] {
  const pairs: [string, Json][] = []
  for (const [key, value] of Object.entries(props)) {
    if (key.startsWith('n:')) {
      if (!skip?.(pathOfNestedKey(key))) pairs.push([key, value])
    } else if (SOUND_KEY.test(key)) {
      const isShown = CHAIN_SHOWN.test(key) || SHOWN_ONLY.some((shown) => shown.test(key))
      if (!isShown) pairs.push([key, value])
    } else if (value !== null) {
      const sound = parseNestedSoundKey(key)
      if (sound?.what === 's' && !skip?.(sound.path)) pairs.push([key, fileHash(value)])
    }
  }
  const files = Array.isArray(props.presetFiles) ? props.presetFiles : []
  return [
    quantize(sortedByFirst(pairs)),
    fileHash(props.preset),
    fileHash(props.file),
    fileHash(props.blob),
    files.flatMap((file) => fileHash(file) ?? []).sort(compareText),
  ]
}

function pluginKey(pluginId: string, state: unknown, power: Json | undefined): string {
  const format = pluginId ? formatOf(pluginId) : '?'
  const marks = `${isOff(power) ? ':off' : ''}${LIVE_ONLY_PLUGINS.has(pluginId) ? ':live' : ''}`
  return `plugin:${format}:${pluginId}:${fileHash(state) ?? 'none'}${marks}`
}

const liveKey = (device: DocNode, parts: unknown[]): string =>
  `live:${textProp(device, 'className') ?? ''}:${shortDigest(parts)}`

export function unitKey(device: DocNode): string {
  if (!isPluginDevice(device)) return liveKey(device, ownParts(device))
  const { pluginState, 'p:0': power } = device.props
  return pluginKey(textProp(device, 'pluginId') ?? '', pluginState, power)
}

/** The rack's key that holds the on switch of a plug-in inside it. */
export const innerPowerKey = ({ sig, path }: Pick<InnerSound, 'sig' | 'path'>): string =>
  `n:${sig}:${path}:${PLUGIN_CLASS}:0`

/** Only what comes before the plug-in counts. */
export const arrivalKey = (rack: DocNode, { path }: InnerSound): string =>
  liveKey(rack, ['arrives', path, ownParts(rack, (other) => isAtOrAfter(other, path))])

/** An instrument has no unit for what arrives at it, so its own key covers that. */
export function innerKey(rack: DocNode, sound: InnerSound): string {
  const key = pluginKey(sound.pluginId, sound.state, rack.props[innerPowerKey(sound)])
  if (sound.kind !== 'instrument') return key
  return `${key}:${arrivalKey(rack, sound)}:w${NOTES_WAY_VERSION}`
}
