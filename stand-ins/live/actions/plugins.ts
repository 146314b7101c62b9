// A plug-in's sound, whether the plug-in stands on a track or at a path inside a rack.
import { isPluginClass, pluginId, stateDigest } from '../devices/contents.ts'
import { Refusal, asText, type LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { changeInner, innerAt } from './inner-devices.ts'

export interface Plugin {
  id: string
  /** None while the plug-in isn't installed here. */
  sound: Uint8Array | undefined
  digestOf: (sound: Uint8Array) => string
  give: (sound: Uint8Array) => void
}

export function pluginAt(set: OpenSet, device: LiveObject, path?: string): Plugin {
  const inner = path === undefined ? null : innerAt(device, path)
  if (!isPluginClass(inner ? inner.className : device.props.className)) {
    throw new Refusal('failed', 'The device is no plug-in')
  }
  const name = inner ? inner.name : asText(device.props.insertName)
  const id = pluginId(name)
  const digestOf = (sound: Uint8Array): string => stateDigest(id, sound)
  return {
    id,
    sound: set.options.rig.plugins.includes(name) ? (inner ?? device.inside)?.sound : undefined,
    digestOf,
    give: (sound) => {
      if (inner) changeInner(set, device, path!, () => ({ sound }))
      else {
        set.tree.fill(device, { ...device.inside, sound })
        set.tree.set(device, '_pstate', digestOf(sound))
      }
    },
  }
}

/** The key of a knob in the plug-in's own window. */
export const knobKey = (device: LiveObject, knob: number | string): string =>
  `vp:${pluginId(asText(device.props.insertName))}.${knob}`

export const knobName = (knob: number | string): string => `Knob ${knob}`
