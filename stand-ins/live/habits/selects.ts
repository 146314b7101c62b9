// A device or track that the script makes takes the person's selection, and their hand loses its knob.
import type { Habit } from './habit.ts'

export const selects: Habit = {
  start: false,
  settle: (set, changes) => {
    if (set.by !== 'script') return
    for (const change of changes) {
      if (change.what !== 'added') continue
      const { object } = change
      if (object.type === 'track') set.stage.select({ trackId: object.id })
      else if (object.type === 'device') set.stage.select({ trackId: object.parent! })
    }
  },
}
