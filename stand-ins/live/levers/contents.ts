// A person changes what a device holds: the inside of a rack, a Max device's data, a Looper's loop.
// Places inside a rack are paths: "0.1" is the second device of the first chain.
import { giveData, giveLoop } from '../actions/contents.ts'
import { addDevice } from '../actions/devices.ts'
import { chainsByPath, editRack } from '../actions/racks.ts'
import { freshChains, innerDevices } from '../devices/inside-racks.ts'
import { followMacros } from '../habits/macros.ts'
import { readDevice, writeObject } from '../file/presets.ts'
import type { Live } from '../live.ts'
import { Refusal, missing } from '../set/objects.ts'
import type { Chain, InnerDevice, MacroMapping } from '../set/objects.ts'
import { byHand } from './lever.ts'

interface One {
  id: string
}

const inRack = (live: Live, id: string, step: string, edit: (chains: Chain[]) => void): void =>
  byHand(live, step, () => editRack(live.set, live.set.get(id, 'device'), edit))

/** The devices of the chain that a path names a place in, and that place. */
function placeAt(chains: Chain[], path: string): [devices: InnerDevice[], index: number] {
  const dot = path.lastIndexOf('.')
  const chain = chainsByPath(chains).get(path.slice(0, dot))
  if (!chain) throw missing('chain')
  return [chain.devices, Number(path.slice(dot + 1))]
}

function takeOut(chains: Chain[], path: string): InnerDevice {
  const [devices, index] = placeAt(chains, path)
  const [device] = devices.splice(index, 1)
  if (!device) throw missing('device in the rack')
  return device
}

export const addChain = (live: Live, { id, chain }: One & { chain: Chain }): void =>
  inRack(live, id, 'Insert Chain', (chains) => {
    const place = chain.isReturn ? chains.length : chains.filter(({ isReturn }) => !isReturn).length
    chains.splice(place, 0, ...freshChains([chain], live.newId))
  })

/** `chain` is its path, such as "1" or "r0". */
function takeChain(chains: Chain[], chain: string): [chain: Chain, list: Chain[]] {
  const found = chainsByPath(chains).get(chain)
  if (!found) throw missing('chain')
  const lists = [chains, ...innerDevices(chains).map(([, device]) => device.chains ?? [])]
  const list = lists.find((some) => some.includes(found))!
  list.splice(list.indexOf(found), 1)
  return [found, list]
}

export const eraseChain = (live: Live, { id, chain }: One & { chain: string }): void =>
  inRack(live, id, 'Delete Chain', (chains) => void takeChain(chains, chain))

/** `to` is the chain's new place among those of its rack. */
export const moveChain = (
  live: Live,
  { id, chain, to }: One & { chain: string; to: number },
): void =>
  inRack(live, id, 'Move Chain', (chains) => {
    const [found, list] = takeChain(chains, chain)
    list.splice(to, 0, found)
  })

export const addInner = (
  live: Live,
  { id, at, device }: One & { at: string; device: InnerDevice },
): void =>
  inRack(live, id, 'Load Device', (chains) => {
    const [devices, index] = placeAt(chains, at)
    devices.splice(
      index,
      0,
      ...freshChains([{ name: '', devices: [device] }], live.newId)[0]!.devices,
    )
  })

export const eraseInner = (live: Live, { id, at }: One & { at: string }): void =>
  inRack(live, id, 'Delete', (chains) => void takeOut(chains, at))

export const moveInner = (live: Live, { id, from, to }: One & { from: string; to: string }): void =>
  inRack(live, id, 'Move', (chains) => {
    if (to.startsWith(`${from}.`)) throw new Refusal('failed', 'A rack can’t lie inside itself')
    const [devices, index] = placeAt(chains, to)
    devices.splice(index, 0, takeOut(chains, from))
  })

/** Maps a knob of a device in the rack to a macro of the rack that is right around it, which moves it at once. */
export const mapMacro = (
  live: Live,
  { id, inner, ...mapping }: One & MacroMapping & { inner: string },
): void =>
  byHand(live, 'Map to Macro', () => {
    const rack = live.set.get(id, 'device')
    editRack(live.set, rack, (chains) => {
      const [devices, index] = placeAt(chains, inner)
      const device = devices[index]
      if (!device) throw missing('device in the rack')
      const others = (device.macros ?? []).filter(({ knob }) => knob !== mapping.knob)
      device.macros = [...others, mapping]
    })
    const isMapped = new RegExp(`:${inner}:[^:]+:${mapping.knob}$`)
    followMacros(live.set, rack, ({ knob }) => isMapped.test(knob))
  })

/** Drops a sample on a device, on a track or inside a rack. */
export function dropSample(
  live: Live,
  { id, inner, path }: One & { inner?: string; path: string },
): void {
  const { set } = live
  if (inner === undefined) {
    return byHand(live, 'Load Sample', () => set.tree.set(set.get(id, 'device'), '_path', path))
  }
  inRack(live, id, 'Load Sample', (chains) => {
    const [devices, index] = placeAt(chains, inner)
    if (!devices[index]) throw missing('device in the rack')
    devices[index].path = path
  })
}

/** Loads a Max audio effect that comes with Live. */
export const loadMax = (live: Live, { track, name }: { track: string; name: string }): string =>
  byHand(live, 'Load Device', () => {
    const props = { className: 'MxDeviceAudioEffect' }
    return addDevice(live.set, { parent: live.set.owner(track), max: { name }, props }).id
  })

/** Draws in a Max device; the empty text clears its data. */
export const drawData = (live: Live, { id, data }: One & { data: string }): void =>
  byHand(live, 'Change Max Device', () =>
    giveData(live.set, live.set.get(id, 'device'), Buffer.from(data)),
  )

/** Records into a Looper, or without audio clears it. */
export const recordLoop = (live: Live, { id, audio }: One & { audio?: string }): void =>
  byHand(live, 'Record Loop', () => {
    // Eight bytes make a frame.
    const loop = audio === undefined ? undefined : Buffer.from(audio.repeat(8))
    giveLoop(live.set, live.set.get(id, 'device'), loop)
  })

/** Changes a setting of a device or clip that only its files tell of. */
export const drift = (live: Live, { id, value }: One & { value: number }): void =>
  byHand(live, 'Change Setting', () => {
    const object = live.set.get(id)
    live.set.tree.fill(object, { ...object.inside, hidden: value })
  })

/** Drops a preset file on a track. */
export const loadPreset = (live: Live, { track, path }: { track: string; path: string }): string =>
  byHand(live, 'Load Preset', () => {
    const preset = readDevice(live.set, path)
    if (!preset) throw new Refusal('unreadable', 'The file is no preset')
    return addDevice(live.set, { parent: live.set.owner(track), preset }).id
  })

/** Saves a device as a preset file, by the small disk in its title. */
export const savePreset = (live: Live, { id, path }: { id: string; path: string }): void => {
  const { set, fileOptions } = live
  writeObject(set, set.get(id, 'device'), path, fileOptions)
  live.wrote(path)
}
