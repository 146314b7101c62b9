import { isPlainObject, valuesEqual, type Json } from '@vantoro/core'
import { nameChains } from './racks.ts'
import { loseAutomation, loseUnmoved, moveAutomation } from './automation.ts'
import {
  blobDigest,
  contentsDigest,
  firstSound,
  isPluginClass,
  pluginId,
  stateDigest,
} from '../devices/contents.ts'
import { freshChains, rackProps } from '../devices/inside-racks.ts'
import { findDevice, listParameters, type DeviceKind } from '../devices/library.ts'
import { toggle, type Listed } from '../devices/parameter.ts'
import { readMarkers } from '../devices/read-markers.ts'
import { startProps } from '../set/keys.ts'
import { Refusal, missing, asText } from '../set/objects.ts'
import type { Chain, Inside, LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Rig } from '../rig.ts'

/** What a device is to be: named by its class, its name in the browser, or a preset. */
export interface DeviceRequest {
  props?: Props
  plugin?: { name: string }
  max?: { name: string }
  /** It is only now being loaded: some devices don't list all of their parameters yet. */
  loading?: boolean
  /** A file describes it, so it may be one of Live's that this program has no model of. */
  fromFile?: boolean
}

export interface NewDevice extends DeviceRequest {
  id?: string
  parent: LiveObject
  index?: number
  /** The sample that it is to play. */
  path?: string
  /** What a rack holds. */
  chains?: Chain[]
  preset?: { props: Props; inside: Inside | undefined }
}

interface Model {
  className: string
  kind: DeviceKind
  name: string
  listed: Listed[]
  settings: Record<string, Json>
  external: boolean
}

const MAX_KINDS: Record<string, DeviceKind> = {
  MxDeviceInstrument: 'instrument',
  MxDeviceAudioEffect: 'audio_effect',
  MxDeviceMidiEffect: 'midi_effect',
}

/** Every patch that plays sound has one port each way. */
const MAX_ROUTINGS = {
  'audio_inputs.0.routing_type': 'No Input',
  'audio_inputs.0.routing_channel': '',
  'audio_outputs.0.routing_type': 'No Output',
  'audio_outputs.0.routing_channel': '',
}

const isParameterList = (value: unknown): value is Listed['info'][] =>
  Array.isArray(value) &&
  value.every((entry) => isPlainObject(entry) && typeof entry.n === 'string')

/** A plug-in or Max device lists what its creator specifies; its values start at their lowest. */
function external(className: string, kind: DeviceKind, name: string, props: Props): Model {
  const params = isParameterList(props.params) ? props.params : [toggle('Device On').info]
  const listed = params.map((info, i) => ({ info, value: i === 0 ? 1 : info.min }))
  return { className, kind, name, listed, settings: {}, external: true }
}

function modelOf({ minor, plugins, dead, max }: Rig, wish: DeviceRequest): Model {
  const props = wish.props ?? {}
  const className = asText(props.className ?? '')
  if (wish.plugin || isPluginClass(className)) {
    const name = wish.plugin?.name ?? asText(props.insertName ?? '')
    if (!plugins.includes(name) && !(wish.plugin && dead?.includes(name))) {
      throw new Refusal('not_installed', `The plug-in “${name}” isn’t installed here`)
    }
    const kind =
      props.kind === 'instrument' || props.kind === 'midi_effect' ? props.kind : 'audio_effect'
    return external(className || 'PluginDevice', kind, name, props)
  }
  if (wish.max || className in MAX_KINDS) {
    const name = wish.max?.name ?? asText(props.insertName ?? '')
    if (!max) throw new Refusal('not_installed', 'Max for Live isn’t installed here')
    const model = external(className, MAX_KINDS[className] ?? 'audio_effect', name, props)
    return model.kind === 'midi_effect' ? model : { ...model, settings: MAX_ROUTINGS }
  }
  const device =
    findDevice(asText(props.insertName ?? className), minor) ?? findDevice(className, minor)
  if (wish.fromFile && !findDevice(className, Infinity)) {
    const kind = (props.kind ?? 'audio_effect') as DeviceKind
    return external(className, kind, asText(props.insertName ?? className), props)
  }
  if (!device)
    throw new Refusal('failed', `Live has no device “${asText(props.insertName ?? className)}”`)
  return {
    className: device.className,
    kind: device.kind,
    name: device.name,
    listed: listParameters(device, minor).filter(
      ({ info }) => !(wish.loading && device.later?.test(info.n)),
    ),
    settings: device.settings ?? {},
    external: false,
  }
}

const nameOf = (info: unknown): string | null => {
  if (!isPlainObject(info)) return null
  return asText(info.on ?? info.n ?? '') || null
}

/**
 * The values of another Live's parameter list, each at the place where this Live lists the parameter
 * of that name, or of a name that is known to mean the same.
 */
function valuesHere(model: Model, props: Props): Props {
  const theirs = props.params
  const renames = (Array.isArray(props._renames) ? props._renames : []) as unknown[]
  const values: Props = {}
  for (const [key, value] of Object.entries(props)) {
    if (!/^p:\d+$/.test(key)) continue
    const index = Number(key.slice(2))
    if (model.external || !Array.isArray(theirs)) {
      values[key] = value
      continue
    }
    const name = nameOf(theirs[index])
    const names = new Set([name])
    for (const pair of renames) {
      if (Array.isArray(pair) && pair.includes(name))
        for (const other of pair) names.add(String(other))
    }
    const here = model.listed.findIndex(({ info }) => names.has(nameOf(info)))
    if (here >= 0) values[`p:${here}`] = value
  }
  return values
}

/** A device as this Live makes it, with another Live's values where it has a place for them. */
export function describeDevice(rig: Rig, request: DeviceRequest): { props: Props; wishes: Props } {
  const { props = {} } = request
  const model = modelOf(rig, request)
  const { className: _, kind: __, insertName: ___, params: ____, ...rest } = props
  const plain = Object.entries(rest).filter(([key]) => !/^(?:p:|_)/.test(key))
  return {
    props: {
      ...startProps('device'),
      className: model.className,
      kind: model.kind,
      name: model.name,
      insertName: model.name,
      params: model.listed.map(({ info }) => info),
      ...Object.fromEntries(model.listed.map(({ value }, i) => [`p:${i}`, Math.fround(value)])),
      ...Object.fromEntries(
        Object.entries(model.settings).map(([key, value]) => [`x:${key}`, value]),
      ),
    },
    wishes: { ...Object.fromEntries(plain), ...valuesHere(model, props) },
  }
}

export function addDevice(set: OpenSet, wish: NewDevice): LiveObject {
  const { id = set.options.newId(12), parent, path, preset, chains } = wish
  const inside = chains
    ? { chains: freshChains(chains, set.options.newId) }
    : (preset?.inside ?? newInside(wish))
  // A preset says what the device is, and brings its values; what else is asked for comes on top.
  const { className = '', insertName = '', kind = null } = preset?.props ?? {}
  const asked = preset ? { className, insertName, kind, ...wish.props } : (wish.props ?? {})
  const request = {
    ...wish,
    props: asked,
    loading: set.habits.has('firstRead'),
    fromFile: preset !== undefined,
  }
  const { props, wishes } = describeDevice(set.options.rig, request)
  if (!takes(parent, props.kind)) {
    throw new Refusal('failed', 'Only MIDI tracks take instruments and MIDI effects')
  }
  set.ask({ do: 'create', type: 'device', parent, props })
  const device = set.tree.add({
    id,
    type: 'device',
    parent: parent.id,
    props: {
      ...props,
      ...contentProps(set.options.rig, props, inside),
      ...preset?.props,
      // Its settings are read a while after it came.
      _xread: !set.habits.has('firstRead'),
      ...(path !== undefined && { _path: path }),
    },
    ...(inside && { inside }),
  })
  placeDevice(set, device, wish.index)
  set.put(device, nameChains(set, device, wishes))
  return device
}

/** A plug-in has a sound from the start. */
const newInside = ({ plugin }: NewDevice): Inside | undefined =>
  plugin && { sound: firstSound(plugin.name) }

/** Loads a preset over a device: whatever it reported its inside counts no more. */
export function reloadDevice(
  set: OpenSet,
  device: LiveObject,
  { props, inside }: NonNullable<NewDevice['preset']>,
): void {
  set.ask({ do: 'load', object: device })
  if (set.habits.has('swapLoses')) loseAutomation(set, device)
  set.tree.fill(device, inside)
  const { _nsig, _nwas } = device.props
  const former = Object.keys(device.props).filter((key) => /^[cn]:/.test(key))
  const now: Props = { ...Object.fromEntries(former.map((key) => [key, null])), ...props }
  if (_nsig !== props._nsig) now._nwas = [_nsig, _nwas].map(asText).filter(Boolean).join(',')
  for (const [key, value] of Object.entries(now)) {
    if (!valuesEqual(device.props[key], value)) set.tree.set(device, key, value)
  }
  loseUnmoved(set, device)
}

/** Notes only come to a MIDI track's devices. */
export const takes = (parent: LiveObject, kind: Json | undefined): boolean =>
  kind === 'audio_effect' || parent.props.kind === 'midi'

/** Devices beside the racks that hold more than their keys tell. */
const HOLDS_MORE =
  /^(?:MxDevice\w+|MultiSampler|InstrumentImpulse|InstrumentVector|DrumCell|Hybrid)$/

/** What the script reports of a device's inside. */
export function contentProps(rig: Rig, device: Props, inside: Inside = {}): Props {
  const { className, insertName } = device
  const { sound, blob, loop, chains = [] } = inside
  if (rig.dead?.includes(asText(insertName))) return { _pmissing: true }
  return {
    ...readMarkers(asText(className)),
    ...(HOLDS_MORE.test(asText(className)) && { _digest: contentsDigest([asText(insertName)]) }),
    ...(asText(className).endsWith('GroupDevice') && rackProps(asText(className), chains, rig)),
    ...(sound && { _pstate: stateDigest(pluginId(asText(insertName)), sound) }),
    ...(blob && { _blobsig: blobDigest(blob) }),
    ...(loop && { _loop: '0:1' }),
  }
}

const RANK: Record<string, number> = { midi_effect: 0, instrument: 1 }
const rankOf = (device: LiveObject): number => RANK[asText(device.props.kind)] ?? 2

/** MIDI effects come first, then the instrument, then the rest, whatever place was asked for. */
export function placeDevice(set: OpenSet, device: LiveObject, index = Infinity): void {
  const key = `devices:${device.parent}`
  const chain = set.tree.order(key).filter((id) => id !== device.id)
  const at = Math.min(Math.max(index, 0), chain.length)
  const asked = chain.toSpliced(at, 0, device.id).map((id) => set.get(id))
  set.tree.arrange(
    key,
    asked.toSorted((a, b) => rankOf(a) - rankOf(b)).map(({ id }) => id),
  )
}

export function moveDevice(
  set: OpenSet,
  device: LiveObject,
  parent: LiveObject,
  index?: number,
): void {
  if (!['track', 'return', 'master'].includes(parent.type)) throw missing('track')
  if (!takes(parent, device.props.kind)) {
    throw new Refusal('failed', "Couldn't move device: the track takes none of its kind")
  }
  set.ask({ do: 'move', object: device, to: parent })
  const from = `devices:${device.parent}`
  if (device.parent !== parent.id) {
    moveAutomation(set, device.id, device.parent!, parent.id)
    set.tree.arrange(
      from,
      set.tree.order(from).filter((id) => id !== device.id),
    )
    set.tree.move(device, parent.id)
  }
  placeDevice(set, device, index)
}
