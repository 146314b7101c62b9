// Which plug-ins of a track one render plays, and by which way a plug-in's sound reaches a peer who
// lacks it.
import { isFileRef } from '@vantoro/core'
import type { Doc, DocNode, SyncClient } from '@vantoro/core'
import { isInstrument, pluginFormatOf, textProp } from '../../context/index.ts'
import { midiEffectsWay } from '../effects/effects-way.ts'
import type { BusKind, ChainPlugin, PluginFormat, RenderChain } from './types.ts'

/** Live's class name of a VST or VST3 plug-in. */
export const PLUGIN_CLASS = 'PluginDevice'
const MAX_CHAIN = 8
/** The longest that a peer holds back for a render that another has announced. */
export const SOON_MAX_MS = 120_000

export const isPluginDevice = (node: DocNode): boolean => node.props.className === PLUGIN_CLASS

export const formatOf = (pluginId: string): PluginFormat =>
  pluginFormatOf({ className: PLUGIN_CLASS, pluginId }) === 'vst3' ? 'vst3' : 'vst2'

/** Undefined until the plug-in's id and state are shared. */
export function pluginOf(device: DocNode): ChainPlugin | undefined {
  const pluginId = textProp(device, 'pluginId')
  const state = device.props.pluginState
  if (!isPluginDevice(device) || !pluginId || !isFileRef(state)) return undefined
  const name = textProp(device, 'name') || 'plug-in'
  return { deviceId: device.id, name, format: formatOf(pluginId), pluginId, state }
}

export const chainKey = (plugins: readonly ChainPlugin[]): string[][] =>
  plugins.map(({ format, pluginId, state }) => [format, pluginId, state.sha256])

export function busKindOf(doc: Doc, id: string): BusKind | undefined {
  const node = doc.get(id)
  if (node?.type === 'master') return 'main'
  if (node?.type === 'return') return 'return'
  return node?.type === 'track' && node.props.kind === 'group' ? 'group' : undefined
}

export function trackKindOf(doc: Doc, id: string): string | undefined {
  const node = doc.get(id)
  return node?.type === 'track' ? textProp(node, 'kind') : undefined
}

export function chainOf(doc: Doc, trackId: string): RenderChain {
  const devices = trackKindOf(doc, trackId) === 'midi' ? doc.children(trackId, 'device') : []
  const first = devices.findIndex(isInstrument)
  const instrument = devices[first]
  if (!instrument || !isPluginDevice(instrument)) return { kind: 'none' }
  const refuse = (kind: 'unsupported' | 'pending', reason: string): RenderChain => ({
    kind,
    reason,
    trackId,
    instrumentId: instrument.id,
  })

  const way = midiEffectsWay(doc, devices, first)
  if (typeof way === 'string') {
    const reason = `it has a MIDI effect before the plug-in that changes the notes it plays (${way})`
    return refuse('unsupported', reason)
  }
  const plugins: ChainPlugin[] = []
  for (const device of devices.slice(first)) {
    if (!isPluginDevice(device)) break
    const plugin = pluginOf(device)
    // Of an effect that was loaded in a Live without the helper, no sound ever comes.
    if (!plugin && plugins.length > 0 && !device.props.pluginId) break
    if (!plugin) {
      const name = textProp(device, 'name') || 'a plug-in'
      return refuse('pending', `the sound of ${name} isn't shared yet`)
    }
    if (plugins.push(plugin) > MAX_CHAIN) {
      const reason = `it plays through more than ${MAX_CHAIN} plug-ins in a row, more than a render takes`
      return refuse('unsupported', reason)
    }
  }
  return { kind: 'ok', trackId, plugins, rest: devices.slice(first + plugins.length) }
}

/** Whether the plug-in's sound is rendered outside Live or captured from it. */
export function standInOf(doc: Doc, deviceId: string): 'render' | 'capture' | undefined {
  const device = doc.get(deviceId)
  if (!device?.parent || !isPluginDevice(device)) return undefined
  if (busKindOf(doc, device.parent)) {
    return isInstrument(device) || device.props.kind === 'midi_effect' ? undefined : 'capture'
  }
  const kind = trackKindOf(doc, device.parent)
  if (kind !== 'midi') return kind === 'audio' ? 'capture' : undefined

  const devices = doc.children(device.parent, 'device')
  const [first, own] = [devices.findIndex(isInstrument), devices.indexOf(device)]
  if (first < 0 || own < first) return undefined
  if (typeof midiEffectsWay(doc, devices, first) === 'string') return 'capture'
  return devices.slice(first, own).every(isPluginDevice) ? 'render' : 'capture'
}

/** Whether another editor has announced that it will soon render one of the devices. */
export function soonBy(
  client: Pick<SyncClient, 'peers' | 'clientId'>,
  devices: Iterable<string>,
): boolean {
  const wanted = new Set(devices)
  return client.peers.some(
    ({ clientId, role, focus }) =>
      clientId !== client.clientId &&
      role !== 'viewer' &&
      focus?.render?.soon?.some((id) => wanted.has(id)),
  )
}
