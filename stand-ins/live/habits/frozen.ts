// A frozen track plays what was rendered: its clips can't change, but for a whole clip's name, colour and
// place.
import { Refusal, type LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const STILL_MOVES = new Set(['name', 'color', 'start'])

const isFrozen = (set: OpenSet, object: LiveObject | null): boolean =>
  object !== null && set.trackOf(object)?.props.frozen === true

export const frozen: Habit = {
  start: true,
  refuse: (set, act) => {
    let refused = false
    if (act.do === 'notes' || act.do === 'envelope') refused = isFrozen(set, act.clip)
    else if (act.do === 'retype') refused = isFrozen(set, act.object)
    else if (act.do === 'create') refused = act.type === 'clip' && isFrozen(set, act.parent)
    else if (act.do === 'move') {
      refused = act.object.props.view === 'arrangement' && isFrozen(set, act.to)
    } else if (act.do === 'set' && act.object.type === 'clip') {
      const { view, take } = act.object.props
      const whole = view === 'arrangement' && !take
      refused =
        isFrozen(set, act.object) &&
        !(whole && Object.keys(act.props).every((key) => STILL_MOVES.has(key)))
    }
    if (refused) throw new Refusal('frozen', 'The track is frozen')
  },
}
