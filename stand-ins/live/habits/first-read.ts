// The script reads new objects in steps: what matters most is reported at once, the rest a while later.
// Until then it can't write a device's settings either. The setting is the delay in milliseconds.
import { asText } from '../set/objects.ts'
import { findDevice, listParameters } from '../devices/library.ts'
import { familyOf, type Family } from '../set/keys.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { isDelay, type Habit } from './habit.ts'

const FAMILIES: readonly Family[] = ['settings', 'fades', 'texts']

export const firstRead: Habit = {
  start: 300,
  accepts: isDelay,
  // What an Undo brings back is as new to the script.
  derives: true,
  keep: (set, { object, value, spec }) => {
    const blind = object.type === 'device' && object.props._xread === false && spec.family
    return blind && set.by === 'script' ? undefined : value
  },
  settle: (set, changes, setting) => {
    const added: LiveObject[] = []
    for (const change of changes) {
      if (change.what === 'added') added.push(change.object)
      else if (change.what === 'set' && set.by === 'person' && change.before !== undefined) {
        const family = familyOf(change.object, change.key)
        if (family) set.unread.get(change.object.id)?.get(family)?.add(change.key)
      }
    }
    if (added.length === 0) return
    for (const object of added) {
      set.unread.set(object.id, new Map(FAMILIES.map((family) => [family, new Set()])))
      if (object.type === 'device') set.tree.set(object, '_xread', false)
    }
    const { fadesDelay, textsPerStep, tickMs } = set.options.reading
    set.later(Number(setting), () => read(set, added, 'settings'))
    set.later(Number(setting) + fadesDelay, () => read(set, added, 'fades'))
    for (let from = 0, step = 0; from < added.length; from += textsPerStep, step++) {
      const some = added.slice(from, from + textsPerStep)
      set.later(Number(setting) + step * tickMs, () => read(set, some, 'texts'))
    }
  },
}

export function read(set: OpenSet, objects: readonly LiveObject[], family: Family): void {
  for (const { id } of objects) {
    const object = set.tree.get(id)
    const unread = set.unread.get(id)
    const touched = unread?.get(family)
    if (!unread || !touched) continue
    unread.delete(family)
    if (unread.size === 0) set.unread.delete(id)
    if (!object) continue
    const keys = Object.keys(object.props).filter((key) => familyOf(object, key) === family)
    if (keys.length > 0) set.pending.include(id, keys)
    if (touched.size > 0) set.pending.addExtra(id, `_hands.${family}`, [...touched])
    if (object.type === 'device' && family === 'settings') {
      set.tree.set(object, '_xread', true)
      listTheRest(set, object)
    }
  }
}

/** Some devices list more parameters once they have loaded. */
function listTheRest(set: OpenSet, device: LiveObject): void {
  const { minor } = set.options.rig
  const model = findDevice(asText(device.props.className), minor)
  if (!model?.later) return
  const all = listParameters(model, minor)
  const known = (device.props.params as unknown[]).length
  if (all.length === known) return
  set.tree.set(
    device,
    'params',
    all.map(({ info }) => info),
  )
  for (let i = known; i < all.length; i++)
    set.tree.set(device, `p:${i}`, Math.fround(all[i]!.value))
}
