// Two locators never share a time: the one that was set there stays.
import { remove } from '../actions/remove.ts'
import { touched, type Habit } from './habit.ts'

export const locators: Habit = {
  start: true,
  settle: (set, changes) => {
    for (const locator of touched(set, changes, 'locator', ['time'])) {
      if (!set.tree.has(locator.id)) continue
      for (const other of set.tree.children('song', 'locator')) {
        if (other !== locator && other.props.time === locator.props.time) remove(set, other)
      }
    }
  },
}
