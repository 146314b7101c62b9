// While Live records, its structure is locked.
import { Refusal } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const STRUCTURE = new Set(['track', 'return', 'scene', 'device'])

const records = (set: OpenSet): boolean =>
  set.ui.recording || [...set.tree.all()].some(({ props }) => props._recording === true)

export const takes: Habit = {
  start: true,
  refuse: (set, act) => {
    if (set.by !== 'script') return
    const structural =
      act.do === 'layout' ||
      act.do === 'retype' ||
      act.do === 'load' ||
      (act.do === 'create' && STRUCTURE.has(act.type)) ||
      ((act.do === 'delete' || act.do === 'move') && STRUCTURE.has(act.object.type)) ||
      (act.do === 'set' && 'frozen' in act.props)
    if (structural && records(set)) throw new Refusal('recording', 'Live is recording')
  },
}
