// A plug-in doesn't take what the script writes into a listed knob: a moment later the knob reports the
// value that it had. The setting is that moment in milliseconds.
import { isPluginClass } from '../devices/contents.ts'
import { isDelay, type Habit } from './habit.ts'

const USUAL_MS = 300

export const knobRefuses: Habit = {
  start: false,
  accepts: isDelay,
  settle: (set, changes, setting) => {
    if (set.by !== 'script') return
    const added = new Set(
      changes.flatMap((change) => (change.what === 'added' ? change.object : [])),
    )
    for (const change of changes) {
      if (change.what !== 'set' || !/^p:[1-9]/.test(change.key)) continue
      const { object, key, before, after } = change
      if (!isPluginClass(object.props.className) || added.has(object) || before === undefined)
        continue
      set.later(setting === true ? USUAL_MS : Number(setting), () => {
        if (set.tree.has(object.id) && object.props[key] === after)
          set.tree.set(object, key, before)
      })
    }
  },
}
