// A track made right after a group's last track joins the group. Without this habit it stands outside.
import { groupOf } from '../actions/layout.ts'
import type { Habit } from './habit.ts'

export const insertJoinsGroup: Habit = {
  start: false,
  settle: (set, changes) => {
    for (const change of changes) {
      if (change.what !== 'added' || change.object.type !== 'track') continue
      const list = set.tree.order('tracks')
      const before = set.tree.get(list[list.indexOf(change.object.id) - 1] ?? '')
      if (!before || groupOf(change.object) !== null) continue
      const group = before.props.kind === 'group' ? before.id : groupOf(before)
      if (group !== null) set.tree.set(change.object, 'group', group)
    }
  },
}
