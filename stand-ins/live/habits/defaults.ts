// The person has default presets: every new track comes with a device, and with a colour of Live's
// choice. The setting names the device, such as "EQ Eight".
import { addDevice } from '../actions/devices.ts'
import type { Habit } from './habit.ts'

const COLORS = [0xff94a6, 0xffa529, 0xcc9927, 0xf7f47c, 0xbffb00, 0x1aff2f, 0x25ffa8, 0x5cffe8]

export const defaults: Habit = {
  start: false,
  accepts: (setting) => setting === true || typeof setting === 'string',
  settle: (set, changes, setting) => {
    for (const change of changes) {
      if (change.what !== 'added' || !['track', 'clip'].includes(change.object.type)) continue
      const { object } = change
      if (object.props.color === null) {
        set.tree.set(object, 'color', COLORS[set.tree.size % COLORS.length]!)
      }
      if (object.type === 'track' && object.props.kind !== 'group' && typeof setting === 'string') {
        addDevice(set, { parent: object, props: { insertName: setting } })
      } else if (object.type === 'clip') {
        const { defaultGroove, defaultGrooveId } = set.song.props
        if (defaultGrooveId) set.put(object, { groove: defaultGroove!, grooveId: defaultGrooveId })
      }
    }
  },
}
