// A macro moves the knobs that are mapped to it, and nothing else does. What a file says of them stays
// until the macro is turned.
import { isPluginClass } from '../devices/contents.ts'
import { innerDevices } from '../devices/inside-racks.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const HIGHEST = 127

export const macros: Habit = {
  start: true,
  wish: (_set, object, props) => {
    // A plug-in's sound brings its knobs along, which are written one by one here.
    const mapped = new Set(mappingsOf(object).flatMap((one) => (one.isPlugin ? [] : one.knob)))
    return mapped.size === 0
      ? props
      : Object.fromEntries(Object.entries(props).filter(([key]) => !mapped.has(key)))
  },
  settle: (set, changes) => {
    const turned = changes
      .filter((change) => change.what === 'set')
      .filter(({ key, before }) => /^[pn]:/.test(key) && before != null)
    for (const [rack, ofRack] of Map.groupBy(turned, ({ object }) => object)) {
      if (!set.tree.has(rack.id)) continue
      const keys = new Set(ofRack.map(({ key }) => key))
      followMacros(set, rack, ({ macro }) => keys.has(macro))
    }
  },
}

export function followMacros(
  set: OpenSet,
  rack: LiveObject,
  isDue: (mapping: Mapping) => boolean,
): void {
  for (const { macro, knob, min, max } of mappingsOf(rack).filter(isDue)) {
    if (!(knob in rack.props)) continue
    const value = Math.fround(min + (Number(rack.props[macro]) / HIGHEST) * (max - min))
    if (rack.props[knob] !== value) set.tree.set(rack, knob, value)
  }
}

/** `knob` and `macro` are keys. */
interface Mapping {
  macro: string
  knob: string
  min: number
  max: number
  isPlugin: boolean
}

function mappingsOf(rack: LiveObject): Mapping[] {
  const inner = new Map(innerDevices(rack.inside?.chains ?? []))
  const keyOf = (path: string, knob: number): string => {
    const device = inner.get(path)
    return device
      ? `n:${rack.props._nsig as string}:${path}:${device.className}:${knob}`
      : `p:${knob}`
  }
  return [...inner].flatMap(([path, { className, macros: mapped = [] }]) =>
    mapped.map(({ knob, macro, min, max }) => {
      const around = path.split('.').slice(0, -2).join('.')
      const isPlugin = isPluginClass(className)
      return { macro: keyOf(around, macro + 1), knob: keyOf(path, knob), min, max, isPlugin }
    }),
  )
}
