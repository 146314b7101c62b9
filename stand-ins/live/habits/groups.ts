// A group lives as long as it holds a track, and tracks in it play through it.
import { membersOf } from '../actions/layout.ts'
import { remove } from '../actions/remove.ts'
import type { Habit } from './habit.ts'

export const groups: Habit = {
  start: true,
  settle: (set, changes) => {
    const left = new Set<string>()
    for (const change of changes) {
      if (change.what === 'removed' && change.object.type === 'track') {
        if (typeof change.object.props.group === 'string') left.add(change.object.props.group)
      } else if (change.what === 'set' && change.key === 'group') {
        const { object, before, after } = change
        if (typeof before === 'string') left.add(before)
        const [from, to] = after === null ? ['group', 'main'] : ['main', 'group']
        if (set.tree.has(object.id) && object.props.outType === from)
          set.tree.set(object, 'outType', to)
      }
    }
    for (const id of left) {
      const group = set.tree.get(id)
      if (group && membersOf(set, id).length === 0) remove(set, group)
    }
  },
}
