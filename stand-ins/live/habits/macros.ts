// A macro moves the knobs that are mapped to it, and nothing else does.
import { innerDevices } from '../devices/inside-racks.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const HIGHEST = 127

export const macros: Habit = {
  start: true,
  settle: (set, changes) => {
    const racks = new Set<LiveObject>()
    for (const change of changes) {
      const isKnob = change.what === 'set' && /^[pn]:/.test(change.key)
      if (isKnob || change.what === 'added') racks.add(change.object)
    }
    for (const rack of racks) if (set.tree.has(rack.id)) follow(set, rack)
  },
}

/** Outer racks first: their macros may move those of the inner ones. */
function follow(set: OpenSet, rack: LiveObject): void {
  const inner = new Map(innerDevices(rack.inside?.chains ?? []))
  const knobOf = (path: string, knob: number): string => {
    const device = inner.get(path)
    return device
      ? `n:${rack.props._nsig as string}:${path}:${device.className}:${knob}`
      : `p:${knob}`
  }
  for (const [path, device] of inner) {
    for (const { knob, macro, min, max } of device.macros ?? []) {
      const around = path.split('.').slice(0, -2).join('.')
      const turned = Number(rack.props[knobOf(around, macro + 1)]) / HIGHEST
      const [key, value] = [knobOf(path, knob), Math.fround(min + turned * (max - min))]
      if (key in rack.props && rack.props[key] !== value) set.tree.set(rack, key, value)
    }
  }
}
