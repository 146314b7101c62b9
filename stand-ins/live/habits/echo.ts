// A while after an answer Live reports once more what was written. The setting is that while in
// milliseconds.
import type { Habit } from './habit.ts'

export const echo: Habit = {
  start: false,
  answered: (set, { upserts }, setting) => {
    set.later(Number(setting), () => {
      for (const { id, props } of upserts)
        if (set.tree.has(id)) set.news.tell(id, Object.keys(props))
    })
  },
}
