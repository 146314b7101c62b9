// A track, a return or the main track as Live plays it: its devices in order, and before each rack the
// plug-ins inside it.
import {
  NESTED_SOUND_KINDS,
  compareText,
  innerArrivesId,
  innerPluginId,
  isFileRef,
  parseNestedSoundKey,
} from '@vantoro/core'
import type { Doc, DocNode, Json, NestedSoundPart } from '@vantoro/core'
import { deviceName, isInstrument, pluginIdOfValue, textProp } from '../../context/index.ts'
import { midiEffectsWay } from '../effects/effects-way.ts'
import { PLUGIN_CLASS, busKindOf, isPluginDevice, trackKindOf } from './render-chain.ts'
import type { ChainUnit, InnerSound, LiveChain, UnitKind } from './types.ts'
import { arrivalKey, innerKey, unitKey } from './unit-keys.ts'

const unitKind = (kind: unknown): UnitKind =>
  NESTED_SOUND_KINDS.find((known) => known === kind) ?? 'unknown'

export function liveChainOf(doc: Doc, trackId: string): LiveChain {
  const bus = busKindOf(doc, trackId)
  const kind = trackKindOf(doc, trackId)
  const audio = bus !== undefined || kind === 'audio'
  const devices = audio || kind === 'midi' ? doc.children(trackId, 'device') : []
  const source = audio ? devices[0] : devices.find(isInstrument)
  if (!source) return { kind: 'none' }

  const units: ChainUnit[] = []
  let first = 0
  for (const device of devices) {
    if (device === source) first = units.length
    units.push(...innerUnitsOf(device), {
      deviceId: device.id,
      className: textProp(device, 'className') ?? '',
      kind: unitKind(device.props.kind),
      name: deviceName(device, 'a device'),
      plugin: isPluginDevice(device),
      pluginId: textProp(device, 'pluginId'),
      key: unitKey(device),
    })
  }
  return { kind: 'ok', trackId, units, first, audio, ...(bus && { bus }) }
}

/** Sorted by path. Where a path has entries under several signatures, the greatest counts. */
export function innerSoundsOf(device: DocNode | undefined): InnerSound[] {
  if (device?.type !== 'device' || isPluginDevice(device)) return []
  const entries = new Map<string, { sig: string } & { [part in NestedSoundPart]?: Json }>()
  for (const [key, value] of Object.entries(device.props)) {
    const parsed = value === null ? null : parseNestedSoundKey(key)
    // The author's summary can come under the layout that the rack had before.
    if (!parsed || parsed.what === 'c') continue
    const { sig, path, what } = parsed
    const entry = entries.get(path)
    if (!entry || sig > entry.sig) entries.set(path, { sig, [what]: value })
    else if (sig === entry.sig) entry[what] = value
  }

  const sounds: InnerSound[] = []
  for (const [path, { sig, v: said, s: state, k: kind, n: name }] of entries) {
    if (typeof said !== 'string' || typeof kind !== 'string' || !isFileRef(state)) continue
    const pluginId = pluginIdOfValue(said)
    if (!pluginId) continue
    const named = typeof name === 'string' && name !== '' && { name }
    sounds.push({
      rack: device.id,
      sig,
      path,
      kind: unitKind(kind),
      pluginId,
      state,
      said,
      ...named,
    })
  }
  return sounds.sort((a, b) => compareText(a.path, b.path))
}

function innerUnitsOf(rack: DocNode): ChainUnit[] {
  return innerSoundsOf(rack).flatMap((sound) => {
    const { path, kind, pluginId } = sound
    const [deviceId, arrivesId] = [innerPluginId(rack.id, path), innerArrivesId(rack.id, path)]
    if (kind === 'midi_effect' || !deviceId || !arrivesId) return []
    const name = `${sound.name ?? 'a plug-in'} inside ${deviceName(rack, 'a rack')}`
    const inner = { rack: rack.id, path }
    const key = innerKey(rack, sound)
    const own: ChainUnit = {
      deviceId,
      className: PLUGIN_CLASS,
      kind,
      name,
      plugin: true,
      pluginId,
      key,
      inner,
    }
    if (kind !== 'audio_effect') return [own]
    const arrives: ChainUnit = {
      deviceId: arrivesId,
      className: textProp(rack, 'className') ?? '',
      kind: 'unknown',
      name: `what arrives at ${name}`,
      plugin: false,
      key: arrivalKey(rack, sound),
      inner: { ...inner, arrives: true },
    }
    return [arrives, own]
  })
}

/** Whether the sound after unit `m` can be rendered from the clip's notes, outside Live. */
export function pluginRenderable(chain: LiveChain, m: number, doc?: Doc): boolean {
  if (chain.kind !== 'ok' || chain.audio) return false
  const { units, first, trackId } = chain
  if (first > 0) {
    if (!doc || units.slice(0, first).some(({ inner }) => inner)) return false
    const devices = doc.children(trackId, 'device')
    const instrument = devices.findIndex(isInstrument)
    if (instrument < 0 || typeof midiEffectsWay(doc, devices, instrument) === 'string') return false
  }
  return units.slice(first, m + 1).every(({ plugin, inner }) => plugin && !inner)
}
