// A macro moves the knobs that are mapped to it, and nothing else does. What a file says of them stays
// until the macro is turned.
import { innerDevices } from '../devices/inside-racks.ts'
import type { LiveObject } from '../set/objects.ts'
import type { Habit } from './habit.ts'

const HIGHEST = 127

export const macros: Habit = {
  start: true,
  wish: (_set, object, props) => {
    const mapped = new Set(mappingsOf(object).map(({ knob }) => knob))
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
      for (const { macro, knob, min, max } of mappingsOf(rack)) {
        if (!keys.has(macro) || !(knob in rack.props)) continue
        const value = Math.fround(min + (Number(rack.props[macro]) / HIGHEST) * (max - min))
        if (rack.props[knob] !== value) set.tree.set(rack, knob, value)
      }
    }
  },
}

/** The keys of each knob that a macro moves, and of the macro. */
function mappingsOf(rack: LiveObject): { macro: string; knob: string; min: number; max: number }[] {
  const inner = new Map(innerDevices(rack.inside?.chains ?? []))
  const keyOf = (path: string, knob: number): string => {
    const device = inner.get(path)
    return device
      ? `n:${rack.props._nsig as string}:${path}:${device.className}:${knob}`
      : `p:${knob}`
  }
  return [...inner].flatMap(([path, { macros: mapped = [] }]) =>
    mapped.map(({ knob, macro, min, max }) => {
      const around = path.split('.').slice(0, -2).join('.')
      return { macro: keyOf(around, macro + 1), knob: keyOf(path, knob), min, max }
    }),
  )
}
