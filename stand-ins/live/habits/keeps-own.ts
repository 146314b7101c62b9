// Live keeps its own value of some keys, whatever the script writes: {"fa.a": "now"} as the answer
// shows at once, {"fa.a": "later"} two seconds after it took the new one.
import { isPlainObject } from '@vantoro/core'
import type { Habit } from './habit.ts'

const LATER_MS = 2000

export const keepsOwn: Habit = {
  start: false,
  accepts: (setting) =>
    isPlainObject(setting) &&
    Object.values(setting).every((when) => when === 'now' || when === 'later'),
  keep: (set, { object, key, value }, setting) => {
    const when = isPlainObject(setting) ? setting[key] : undefined
    const own = object.props[key]
    if (set.by !== 'script' || when === undefined || own === undefined) return value
    if (when === 'now') return own
    set.later(LATER_MS, () => {
      if (!set.tree.has(object.id)) return
      set.tree.set(object, key, own)
      set.pending.addExtra(object.id, '_took', [key])
    })
    return value
  },
}
