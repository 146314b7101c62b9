// A Set always has one track and one scene.
import { blockOf } from '../actions/layout.ts'
import { Refusal } from '../set/objects.ts'
import type { Habit } from './habit.ts'

export const lastStays: Habit = {
  start: true,
  refuse: (set, act) => {
    if (act.do !== 'delete') return
    const { type } = act.object
    if (type === 'track' && blockOf(set, act.object).length >= set.tree.order('tracks').length) {
      throw new Refusal('last', "Couldn't delete track: a Set has at least one")
    }
    if (type === 'scene' && set.tree.order('scenes').length <= 1) {
      throw new Refusal('last', "Couldn't delete scene: a Set has at least one")
    }
  },
}
