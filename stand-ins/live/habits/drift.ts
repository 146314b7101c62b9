// One of Live's own devices that the script makes without a preset differs in a setting that no key
// reports, as when this person has saved other defaults. It shows in exports, until a preset is loaded.
import { findDevice } from '../devices/library.ts'
import { isRackClass, writeDeviceElement } from '../file/devices.ts'
import { asText } from '../set/objects.ts'
import type { Habit } from './habit.ts'

export const drift: Habit = {
  start: false,
  settle: (set, changes) => {
    if (set.by !== 'script') return
    const { minor } = set.options.rig
    for (const change of changes) {
      if (change.what !== 'added' || change.object.type !== 'device') continue
      const { props, inside = {} } = change.object
      const className = asText(props.className)
      if (inside.saved || isRackClass(className) || !findDevice(className, minor)) continue
      const saved = writeDeviceElement({ props, inside }, minor).put({ HighQuality: true })
      set.tree.fill(change.object, { ...inside, saved })
    }
  },
}
