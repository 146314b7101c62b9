// What Live and the document say of a plug-in's state, of its knobs and of the plug-ins inside a rack.
import {
  NESTED_SOUND_KINDS,
  PLUGIN_KNOB_PREFIX,
  SHA256_RE,
  isPlainObject,
  nestedSoundKey,
} from '@vantoro/core'
import type { DocNode, Props } from '@vantoro/core'
import type { LiveNode } from '../live/index.ts'
import type { SoundPlace } from './folder-ledger-port.ts'

export { pluginIdOf, pluginIdOfValue } from '../live/index.ts'

/** How long a new plug-in device waits for Live to say which plug-in it is. */
export const PLUGIN_ID_HOLD_MS = 4000
const LONGEST_NAME = 128

export const crcText = (crc: number): string => (crc >>> 0).toString(16).padStart(8, '0')

export const stateValue = (uid: string, crc: number, size: number): string =>
  `${uid}:${crcText(crc)}:${size}`

/** The value of `pluginBase`: the state `sha` was made from `base` by knob turns alone. */
export const soundBase = (sha: string, base: string): string => `${sha}:${base}`

export function baseOfSound(value: unknown, sha: string): string | null {
  if (typeof value !== 'string' || !value.startsWith(`${sha}:`)) return null
  const base = value.slice(sha.length + 1)
  return SHA256_RE.test(base) ? base : null
}

export const innerSlot = (rackId: string, path: string): string => `${rackId}#${path}`

export interface InnerPlugin {
  path: string
  name: string
  /** Its state word. */
  value?: string
  /** Its window is open. */
  editor: boolean
  /** Absent while Live hasn't said. */
  missing?: boolean
  /** Live's id of the object, which stays when it is moved. */
  object: string
  kind?: (typeof NESTED_SOUND_KINDS)[number]
  held?: boolean
  route?: string
  steps?: Record<string, number>
}

export function innerPlugins(live: LiveNode | undefined): InnerPlugin[] {
  const records = live?.props._np
  if (!isPlainObject(records)) return []
  return Object.entries(records).flatMap(([path, record]) =>
    isPlainObject(record) ? [innerPlugin(path, record)] : [],
  )
}

function innerPlugin(path: string, record: Record<string, unknown>): InnerPlugin {
  const { name, v, e, m, i, k, h, r, q } = record
  const kind = NESTED_SOUND_KINDS.find((known) => known === k)
  const isStep = (step: [string, unknown]): step is [string, number] =>
    typeof step[1] === 'number' && step[1] >= 1
  return {
    path,
    name: typeof name === 'string' ? name : '',
    editor: e === true,
    object: typeof i === 'string' ? i : '',
    ...(typeof v === 'string' && { value: v }),
    ...(typeof m === 'boolean' && { missing: m }),
    ...(kind && { kind }),
    ...(typeof h === 'boolean' && { held: h }),
    ...(typeof r === 'string' && r !== '' && { route: r }),
    ...(isPlainObject(q) && { steps: Object.fromEntries(Object.entries(q).filter(isStep)) }),
  }
}

/** The plug-in's kind and name under the rack's keys, for peers that lack it. */
export const innerLabels = (
  { sig, path }: SoundPlace,
  { kind, name }: Pick<InnerPlugin, 'kind' | 'name'>,
): Props => ({
  ...(kind && { [nestedSoundKey(sig, path, 'k')]: kind }),
  ...(name && { [nestedSoundKey(sig, path, 'n')]: name.slice(0, LONGEST_NAME) }),
})

/** Whether a knob of the plug-in's own is also one of the parameters that Live lists for it. */
export function listedKnob(
  live: LiveNode | undefined,
  node: DocNode | undefined,
  key: string,
): boolean {
  const listed = live?.props['x:configure'] ?? node?.props['x:configure']
  const id = key.slice(key.lastIndexOf('.') + 1)
  return typeof listed === 'string' && id !== '' && listed.split(' ').includes(id)
}

export const writesOwnKnobs = (props: Props): boolean =>
  Object.keys(props).some((key) => key.startsWith(PLUGIN_KNOB_PREFIX))

/** "p:0" is the device's on switch. */
export const writesListedKnobs = (props: Props): boolean =>
  Object.keys(props).some((key) => /^p:[1-9]\d*$/.test(key))

/** The format of a device of the document, where its class or its plug-in id tells it. */
export function pluginFormatOf(props: LiveNode['props']): 'au' | 'vst3' | 'vst2' | undefined {
  const { className, pluginId } = props
  if (className === 'AuPluginDevice') return 'au'
  if (className !== 'PluginDevice' || typeof pluginId !== 'string' || !pluginId) return undefined
  return /^[0-9a-f]{8}$/.test(pluginId) ? 'vst3' : 'vst2'
}

export const innerAt = (
  rack: LiveNode | undefined,
  path: string | undefined,
): InnerPlugin | undefined => innerPlugins(rack).find((inner) => inner.path === path)
