// A plug-in's knobs are part of its sound, also inside a rack: whoever turns one gives it another state, and a state that
// it is given turns them. Both go by the knobs' own numbers, and a knob that the state doesn't name stands at zero.
import { innerAt } from '../actions/inner-devices.ts'
import { pluginAt, type Plugin } from '../actions/plugins.ts'
import { isPluginClass, joinState, pluginId, splitState } from '../devices/contents.ts'
import { innerDevices, withInner } from '../devices/inside-racks.ts'
import { asText } from '../set/objects.ts'
import type { Chain, Inside, LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { idsOf } from './configure.ts'
import { isDelay, type Habit } from './habit.ts'

const KNOB = /\s*\bknob(\d+)="([^"]*)"/g
const MARK = / ~\w+$/

/** Sounds that turned knobs have made turn none themselves. */
const madeByKnobs = new WeakSet<Uint8Array>()

export const soundKnobs: Habit = {
  start: 1000,
  accepts: isDelay,
  derives: true,
  settle: (set, changes, setting) => {
    const turned = new Map<LiveObject, Set<string>>()
    const former = new Map<LiveObject, Inside | undefined>()
    for (const change of changes) {
      if (change.what === 'set' && /^(?:p:[1-9]|vp:|n:.*PluginDevice:[1-9])/.test(change.key))
        turned.set(change.object, (turned.get(change.object) ?? new Set()).add(change.key))
      if (change.what === 'inside' && !former.has(change.object))
        former.set(change.object, change.before)
    }
    for (const device of new Set([...turned.keys(), ...former.keys()])) {
      if (!set.tree.has(device.id)) continue
      const heard = former.has(device) && soundsIn(former.get(device))
      for (const plugin of pluginsOn(set, device)) {
        const { sound } = plugin
        const isGiven = heard && !heard.includes(sound) && !madeByKnobs.has(sound)
        if (isGiven) turnKnobs(set, device, plugin)
        else changeSound(set, device, plugin, turned.get(device) ?? new Set())
      }
      const tell = (): void => {
        if (set.tree.has(device.id)) for (const { sound, give } of untold(set, device)) give(sound)
      }
      if (Number(setting) === 0) tell()
      else if (untold(set, device).length > 0) set.later(Number(setting), tell)
    }
  },
}

const soundsIn = ({ sound, chains = [] }: Inside = {}): unknown[] => [
  sound,
  ...innerDevices(chains).map(([, inner]) => inner.sound),
]

type Loaded = Plugin & { sound: Uint8Array; path: string | undefined }

/** Those that are installed here: the device itself, or what is inside the rack, with their paths. */
function pluginsOn(set: OpenSet, device: LiveObject): Loaded[] {
  const inner = innerDevices(device.inside?.chains ?? [])
  const paths = inner.flatMap(([path, { className }]) => (isPluginClass(className) ? path : []))
  return (isPluginClass(device.props.className) ? [undefined] : paths).flatMap((path) => {
    const { sound, ...plugin } = pluginAt(set, device, path)
    return sound ? { ...plugin, sound, path } : []
  })
}

/** Those of whose present state the script hasn't told. */
const untold = (set: OpenSet, device: LiveObject): Loaded[] =>
  pluginsOn(set, device).filter(({ path, sound, digestOf }) => {
    const { _pstate, _np } = device.props
    const word =
      path === undefined ? _pstate : (_np as Record<string, { v?: string }> | undefined)?.[path]?.v
    return digestOf(sound) !== word
  })

/** The keys that the script has for the plug-in's knobs, with the knobs' own numbers. */
function knobsOf(device: LiveObject, path: string | undefined): [key: string, id: string][] {
  const { props } = device
  const listed = (start: string, ids: unknown): [string, string][] =>
    idsOf(ids).map((id, i) => [`${start}${i + 1}`, id])
  if (path !== undefined) {
    const start = `n:${asText(props._nsig)}:${path}:${innerAt(device, path).className}:`
    return listed(start, props[`${start}e.configure`])
  }
  const own = `vp:${pluginId(asText(props.insertName))}.`
  const unlisted = Object.keys(props).filter((key) => key.startsWith(own))
  return [
    ...listed('p:', props['x:configure']),
    ...unlisted.map((key): [string, string] => [key, key.slice(own.length)]),
  ]
}

function knobsIn(sound: Uint8Array): Map<string, number> {
  const text = Buffer.from(splitState(sound)[0]).toString('latin1')
  return new Map(Array.from(text.matchAll(KNOB), ([, id, value]) => [id!, Number(value)]))
}

function changeSound(
  set: OpenSet,
  device: LiveObject,
  { path, sound }: Loaded,
  turned: ReadonlySet<string>,
): void {
  const knobs = knobsIn(sound)
  let changed = false
  for (const [key, id] of knobsOf(device, path)) {
    const value = device.props[key]
    if (!turned.has(key) || typeof value !== 'number' || (knobs.get(id) ?? 0) === value) continue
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
  const now = sound === bytes ? text : joinState(text, controller)
  madeByKnobs.add(now)
  const { inside } = device
  const inRack = (): Chain[] =>
    withInner(inside!.chains!, (one, at) => (at === path ? { ...one, sound: now } : one))
  set.tree.fill(device, {
    ...inside,
    ...(path === undefined ? { sound: now } : { chains: inRack() }),
  })
}

function turnKnobs(set: OpenSet, device: LiveObject, { path, sound }: Loaded): void {
  const knobs = knobsIn(sound)
  for (const [key, id] of knobsOf(device, path)) {
    const [value, now] = [device.props[key] ?? null, knobs.get(id) ?? 0]
    if (value !== null && value !== now) set.tree.set(device, key, now)
  }
}
