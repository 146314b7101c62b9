// After a Set is opened, the script's helper reads its devices one family of keys after the other, and
// `_hwait` lists what is still to come. The setting is the milliseconds for each family, or "never".
import { asText } from '../set/objects.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { read } from './first-read.ts'
import { isDelay, type Habit } from './habit.ts'

const USUAL_MS = 5000

export const helperSlow: Habit = {
  start: false,
  accepts: (setting) => setting === 'never' || isDelay(setting),
  opened: (set, setting) => {
    const devices = Array.from(set.tree.all()).filter(({ type }) => type === 'device')
    set.build(() => {
      for (const device of devices) {
        set.tree.set(device, '_hwait', '_blobsig' in device.props ? 'blob,x' : 'x')
        set.tree.set(device, '_xread', false)
        set.unread.set(device.id, new Map([['settings', new Set()]]))
      }
    })
    if (setting === 'never') return
    for (const device of devices)
      readNext(set, device, setting === true ? USUAL_MS : Number(setting))
  },
}

function readNext(set: OpenSet, device: LiveObject, ms: number): void {
  set.later(ms, () => {
    if (!set.tree.has(device.id)) return
    const rest = asText(device.props._hwait).split(',').slice(1)
    set.tree.set(device, '_hwait', rest.join(','))
    if (rest.length > 0) readNext(set, device, ms)
    else read(set, [device], 'settings')
  })
}
