// The devices that this Live has, with their parameters as each version of Live 12 lists them: between
// versions parameters were added, renamed and put in another order, which is what peers with different
// Lives must cope with. Adding a device is one entry in one of the lists.
import type { Json } from '@vantoro/core'
import { audioEffects } from './audio-effects.ts'
import { instruments } from './instruments.ts'
import { midiEffects } from './midi-effects.ts'
import { toggle, type Listed } from './parameter.ts'
import { racks } from './racks.ts'

export type DeviceKind = 'instrument' | 'audio_effect' | 'midi_effect'

export interface DeviceModel {
  /** The name in Live's browser. */
  name: string
  /** All but the on switch, which every device lists first. `minor` is the 4 of Live 12.4. */
  params(minor: number): Listed[]
  /** Settings that Live keeps beside the parameters, with their first values. */
  settings?: Record<string, Json>
  /** The first minor version of Live 12 that has the device. */
  since?: number
  /** Parameters that Live lists only once the device is loaded. */
  later?: RegExp
}

export interface KnownDevice extends DeviceModel {
  className: string
  kind: DeviceKind
}

const SHELVES: readonly (readonly [DeviceKind, Record<string, DeviceModel>])[] = [
  ['instrument', instruments],
  ['audio_effect', audioEffects],
  ['midi_effect', midiEffects],
]

const byClass = new Map<string, KnownDevice>()
const byName = new Map<string, KnownDevice>()
const shelve = (device: KnownDevice): void => {
  byClass.set(device.className, device)
  byName.set(device.name.toLowerCase(), device)
}
for (const [kind, shelf] of SHELVES) {
  for (const [className, model] of Object.entries(shelf)) shelve({ ...model, className, kind })
}
for (const rack of racks) shelve(rack)

export function findDevice(nameOrClass: string, minor: number): KnownDevice | undefined {
  const device = byClass.get(nameOrClass) ?? byName.get(nameOrClass.toLowerCase())
  return device && (device.since ?? 0) <= minor ? device : undefined
}

export function listParameters(device: DeviceModel, minor: number): Listed[] {
  return [toggle('Device On', 1), ...device.params(minor)]
}
