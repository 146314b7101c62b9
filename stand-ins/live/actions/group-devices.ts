// Devices of a track become the one chain of a new rack, and come out of it again. Their values and their automation stay
// with them.
import { isPluginClass } from '../devices/contents.ts'
import { nestedKey } from '../devices/inside-racks.ts'
import { findDevice } from '../devices/library.ts'
import type { Parameter } from '../devices/parameter.ts'
import { Refusal, asText } from '../set/objects.ts'
import type { InnerDevice, LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { drawEnvelope } from './clips.ts'
import { addDevice, placeDevice } from './devices.ts'
import { standAlone } from './inner-devices.ts'
import { takeOut } from './remove.ts'

/** By what a device holds, the rack that takes it. */
function rackFor(devices: readonly LiveObject[]): string {
  const kinds = new Set(devices.map(({ props }) => props.kind))
  // An instrument decides the rack whatever stands beside it. Without one, MIDI effects can't
  // share a rack with audio effects.
  if (kinds.has('instrument')) return 'Instrument Rack'
  if (!kinds.has('midi_effect')) return 'Audio Effect Rack'
  if (kinds.size > 1) throw new Refusal('failed', 'These devices fit into no rack together')
  return 'MIDI Effect Rack'
}

function innerOf({ props, inside = {} }: LiveObject, minor: number): InnerDevice {
  const className = asText(props.className)
  const { sound, blob, chains, saved } = inside
  // Optional parts get a key only where the device has them. The parameter list goes along only
  // when the library finds no device of this class for this Live.
  return {
    className,
    name: asText(isPluginClass(className) ? props.insertName : props.name),
    kind: asText(props.kind),
    ...(sound && { sound }),
    ...(blob && { blob }),
    ...(chains && { chains }),
    ...(saved && { saved }),
    ...(!findDevice(className, minor) && { params: props.params as Parameter[] }),
    ...(typeof props._path === 'string' && { path: props._path }),
  }
}

/** The beginnings of a device's keys or targets, and those that they have once it lies at `path` of the rack. */
function prefixes(
  { props }: LiveObject,
  rack: LiveObject,
  path: string,
): [own: RegExp, there: string][] {
  const signature = asText(rack.props._nsig)
  const own = asText(props._nsig)
  // The order matters: groupDevices takes the first prefix for settings, and ungroupDevices
  // unpacks all three by place. With path 0.1 and class Delay, “p:3” or a bare “3” becomes
  // “n:<signature>:0.1:Delay:3”. Keys of what the device itself holds get the path put before
  // their own, so 1.0 becomes 0.1.1.0.
  return [
    [/^(?:p:)?(?=\d+$)/, `n:${signature}:${path}:${asText(props.className)}:`],
    [new RegExp(`^n:${own}:`), `n:${signature}:${path}.`],
    [new RegExp(`^c:(?:${own}:)?`), `c:${signature}:${path}.`],
  ]
}

function renamed(name: string, pairs: [own: RegExp, there: string][]): string | undefined {
  // The first match wins; a key that fits none, such as a name, gives undefined and isn't carried
  // over.
  const pair = pairs.find(([own]) => own.test(name))
  return pair && name.replace(...pair)
}

/** What moved an object moves what `now` says, in the track as in its clips. */
function retarget(
  set: OpenSet,
  track: string,
  id: string,
  now: (control: string) => string | undefined,
): void {
  const { tree } = set
  // Targets of other objects, and controls for which `now` has no answer, give undefined and are
  // left alone.
  const next = (target: string): string | undefined =>
    target.startsWith(`${id}:`) ? now(target.slice(id.length + 1)) : undefined
  for (const lane of tree.lanesOf(track)) {
    const target = next(lane.target)
    if (target === undefined) continue
    tree.dropLane(lane)
    tree.putLane({ ...lane, target })
  }
  for (const clip of tree.children(track, 'clip')) {
    const drawn = tree.children(clip.id, 'envelope').map(({ props }) => props)
    // Both kinds are gathered into a new list first, since the loop takes envelopes away and adds
    // others.
    for (const { target, points } of [...tree.lanesOf(clip.id), ...drawn] as {
      target: string
      points: number[][]
    }[]) {
      const to = next(target)
      if (to === undefined) continue
      // drawEnvelope checks both targets, so the old object and the new one must both be in the
      // track here. Callers therefore add the new one before retarget and take the old one out
      // after it.
      drawEnvelope(set, clip, target, null)
      drawEnvelope(set, clip, to, points)
    }
  }
}

export function groupDevices(set: OpenSet, devices: readonly LiveObject[]): LiveObject {
  const [first] = devices
  const parent = set.owner(first?.parent ?? '')
  if (devices.some((device) => device.parent !== parent.id))
    throw new Refusal('failed', 'Only devices of one track can be grouped')
  const { minor } = set.options.rig
  // The rack asks for the first device's place while the devices are still in the track; they
  // leave one by one below.
  const rack = addDevice(set, {
    parent,
    index: set.tree.order(`devices:${parent.id}`).indexOf(first!.id),
    props: { insertName: rackFor(devices) },
    chains: [{ name: '', devices: devices.map((device) => innerOf(device, minor)) }],
  })
  for (const [place, device] of devices.entries()) {
    // The rack has one chain, number 0, so the third device lies at 0.2.
    const path = `0.${place}`
    const pairs = prefixes(device, rack, path)
    for (const [key, value] of Object.entries(device.props)) {
      const there = key.startsWith('x:')
        ? pairs[0]![1] + nestedKey(key, value)
        : renamed(key, pairs)
      // Of a plug-in or a patch that shows no knob the rack tells little.
      const isTold = there !== undefined && (there in rack.props || 'p:1' in device.props)
      // A device without “p:1” hands over only keys that the rack already has, and equal values
      // aren't written again.
      if (isTold && value !== rack.props[there]) set.tree.set(rack, there, value)
    }
    retarget(set, parent.id, device.id, (control) => {
      const there = renamed(control, pairs)
      return there && `${rack.id}:${there}`
    })
    takeOut(set, device)
  }
  return rack
}

export function ungroupDevices(set: OpenSet, rack: LiveObject): LiveObject[] {
  const [chain, another] = rack.inside?.chains ?? []
  if (!chain || another) throw new Refusal('failed', 'Only a rack with one chain is dissolved')
  const parent = set.owner(rack.parent ?? '')
  // Read while the rack is still in its place. With the rack at 2, its devices ask for 3, 4 and so
  // on, which keeps the order of the chain.
  const index = set.tree.order(`devices:${parent.id}`).indexOf(rack.id)
  const devices = chain.devices.map((_, place) => {
    const device = set.tree.add({ ...standAlone(set, rack, `0.${place}`), parent: parent.id })
    placeDevice(set, device, index + 1 + place)
    const pairs = prefixes(device, rack, `0.${place}`)
    retarget(set, parent.id, rack.id, (control) => {
      // Here the prefixes serve the other way round: what grouping put in front is cut off.
      // “n:<signature>:0.0:Delay:3” on the rack becomes “3” on the device, and deeper paths lose
      // their leading “0.0.”.
      const [knobs, deeper, mixers] = pairs.map(([, there]) => there) as [string, string, string]
      const own = `${device.id}:`
      if (control.startsWith(knobs)) return own + control.slice(knobs.length)
      const signature = asText(device.props._nsig)
      if (control.startsWith(deeper)) return `${own}n:${signature}:${control.slice(deeper.length)}`
      if (control.startsWith(mixers)) return `${own}c:${signature}:${control.slice(mixers.length)}`
      // Controls of the rack itself, or of another device in the chain, aren't this device's; the
      // latter get their turn in that device's round.
      return undefined
    })
    return device
  })
  // The rack goes last, as each round still reads its signature and moves automation away from it.
  takeOut(set, rack)
  return devices
}
