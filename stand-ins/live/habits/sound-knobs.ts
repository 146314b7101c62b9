// A plug-in's knobs are part of its sound: whoever turns one gives it another state, and a state that it is given turns
// them. Both go by the knobs' own numbers, and a knob that the state doesn't name stands at zero.
import { pluginAt } from '../actions/plugins.ts'
import { isPluginClass, joinState, pluginId, splitState } from '../devices/contents.ts'
import { asText } from '../set/objects.ts'
import type { LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { idsOf } from './configure.ts'
import { isDelay, type Habit } from './habit.ts'

const KNOB = /\s*\bknob(\d+)="([^"]*)"/g
const MARK = / ~\w+$/

export const soundKnobs: Habit = {
  start: 1000,
  accepts: isDelay,
  settle: (set, changes, setting) => {
    const given = new Set<LiveObject>()
    const turned = new Map<LiveObject, Set<string>>()
    for (const change of changes) {
      if (change.what !== 'set' || !isPluginClass(change.object.props.className)) continue
      const { object, key } = change
      if (key === '_pstate') given.add(object)
      else if (/^(?:p:[1-9]|vp:)/.test(key))
        turned.set(object, (turned.get(object) ?? new Set()).add(key))
    }
    for (const device of given) if (set.tree.has(device.id)) turnKnobs(set, device)
    for (const [device, keys] of turned)
      if (!given.has(device) && set.tree.has(device.id))
        changeSound(set, device, keys, Number(setting))
  },
}

const numberOf = ({ props }: LiveObject, key: string): string | undefined =>
  key.startsWith('vp:') ? key.split('.')[1] : idsOf(props['x:configure'])[Number(key.slice(2)) - 1]

function knobsIn(sound: Uint8Array): Map<string, number> {
  const text = Buffer.from(splitState(sound)[0]).toString('latin1')
  return new Map(Array.from(text.matchAll(KNOB), ([, id, value]) => [id!, Number(value)]))
}

function changeSound(
  set: OpenSet,
  device: LiveObject,
  keys: ReadonlySet<string>,
  noticed: number,
): void {
  const { sound } = pluginAt(set, device)
  if (!sound) return
  const knobs = knobsIn(sound)
  let changed = false
  for (const key of keys) {
    const id = numberOf(device, key)
    const value = device.props[key]
    if (id === undefined || typeof value !== 'number' || (knobs.get(id) ?? 0) === value) continue
    knobs.set(id, value)
    changed = true
  }
  if (!changed) return
  const [bytes, controller] = splitState(sound)
  const voice = Buffer.from(bytes).toString('latin1').replace(MARK, '').replace(KNOB, '')
  const settings = [...knobs]
    .filter(([, value]) => value !== 0)
    .sort(([a], [b]) => Number(a) - Number(b))
    .map(([id, value]) => ` knob${id}="${value}"`)
  const text = Buffer.from(voice + settings.join(''), 'latin1')
  set.tree.fill(device, {
    ...device.inside,
    sound: sound === bytes ? text : joinState(text, controller),
  })
  const tell = (): void => {
    const now = set.tree.get(device.id) && pluginAt(set, device)
    if (now?.sound) set.tree.set(device, '_pstate', now.digestOf(now.sound))
  }
  if (noticed === 0) tell()
  else set.later(noticed, tell)
}

function turnKnobs(set: OpenSet, device: LiveObject): void {
  const { sound } = pluginAt(set, device)
  if (!sound) return
  const knobs = knobsIn(sound)
  const own = `vp:${pluginId(asText(device.props.insertName))}.`
  const now: Props = {}
  for (const [i, id] of idsOf(device.props['x:configure']).entries())
    now[`p:${i + 1}`] = knobs.get(id) ?? 0
  for (const key of Object.keys(device.props))
    if (key.startsWith(own) && device.props[key] !== null)
      now[key] = knobs.get(key.slice(own.length)) ?? 0
  for (const [key, value] of Object.entries(now))
    if (key in device.props && device.props[key] !== value) set.tree.set(device, key, value)
}
