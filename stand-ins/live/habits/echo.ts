// A while after an answer Live reports once more what was written. The setting is that while in
// milliseconds.
import { isDelay, type Habit } from './habit.ts'

const USUAL_MS = 200

export const echo: Habit = {
  start: false,
  accepts: isDelay,
  answered: (set, { upserts }, setting) => {
    set.later(setting === true ? USUAL_MS : Number(setting), () => {
      for (const { id, props } of upserts)
        if (set.tree.has(id)) set.pending.include(id, Object.keys(props))
    })
  },
}
