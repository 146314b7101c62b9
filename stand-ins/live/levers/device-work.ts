// What people do with whole devices: copies on other tracks, racks around them, one preset after the other.
import { addDevice, contentProps, describeDevice, reloadDevice } from '../actions/devices.ts'
import { groupDevices, ungroupDevices } from '../actions/group-devices.ts'
import { pasteDevice } from '../actions/paste.ts'
import { takeOut } from '../actions/remove.ts'
import { joinState } from '../devices/contents.ts'
import { freshChains } from '../devices/inside-racks.ts'
import type { Live } from '../live.ts'
import type { Chain, LiveObject, Props } from '../set/objects.ts'
import { byHand } from './lever.ts'

export const copyDevice = (
  live: Live,
  { id, track, index }: { id: string; track: string; index?: number },
): string =>
  byHand(live, 'Paste', () => {
    const { set } = live
    return pasteDevice(set, set.get(id, 'device'), set.owner(track), index).id
  })

/** Cmd+G. */
export const rackUp = (live: Live, { devices }: { devices: readonly string[] }): string =>
  byHand(live, 'Group Devices', () => {
    const { set } = live
    return groupDevices(
      set,
      devices.map((id) => set.get(id, 'device')),
    ).id
  })

export const unrack = (live: Live, { id }: { id: string }): string[] =>
  byHand(live, 'Ungroup Devices', () =>
    ungroupDevices(live.set, live.set.get(id, 'device')).map((device) => device.id),
  )

interface Preset {
  name: string
  /** Its values that aren't those of a new device. */
  props?: Props
  /** Of a plug-in. */
  sound?: string
  /** Of a rack. */
  chains?: Chain[]
}

/**
 * Loads a preset of the same device in Hot-Swap mode. Whether Live keeps the device, or puts a new one in its place
 * (`anew`), isn't known.
 */
export const hotSwap = (
  live: Live,
  { id, preset, anew = false }: { id: string; preset: Preset; anew?: boolean },
): string =>
  byHand(live, 'Load Preset', () => {
    const { set, rig } = live
    const device = set.get(id, 'device')
    const { className, insertName, kind, params } = device.props as Props
    const { name, props: values = {}, sound, chains } = preset
    const inside = {
      ...(sound !== undefined && { sound: joinState(Buffer.from(sound), new Uint8Array()) }),
      ...(chains && { chains: freshChains(chains, live.newId) }),
    }
    const wish = { className: className!, insertName: insertName!, kind: kind!, params: params! }
    const { props: plain } = describeDevice(rig, { props: wish, fromFile: true })
    const loaded = { props: { ...plain, ...contentProps(rig, plain, inside), name }, inside }
    const load = (): LiveObject => {
      const parent = set.owner(device.parent!)
      const index = set.tree.order(`devices:${parent.id}`).indexOf(id)
      takeOut(set, device)
      return addDevice(set, { parent, index, preset: loaded })
    }
    if (!anew) reloadDevice(set, device, loaded)
    const now = anew ? load() : device
    set.put(now, values)
    return now.id
  })
