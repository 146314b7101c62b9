// Without the script's native helper only Live's plain interface remains: it arranges no tracks, scenes
// or returns, and deletes no take lanes.
import { Refusal } from '../set/objects.ts'
import type { Habit } from './habit.ts'

export const plainInterface: Habit = {
  start: true,
  refuse: (set, act) => {
    if (set.by !== 'script' || set.options.arranges()) return
    const take = act.do === 'delete' && act.object.type === 'take'
    if (act.do === 'layout' || act.do === 'retype' || take) {
      throw new Refusal('unavailable', 'Live’s plain interface can’t do this')
    }
  },
}
