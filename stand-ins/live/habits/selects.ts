// A device or track that the script makes takes the person's selection, and interrupts their knob drag.
import type { Habit } from './habit.ts'

export const selects: Habit = {
  start: false,
  settle: (set, changes) => {
    if (set.by !== 'script') return
    for (const change of changes) {
      if (change.what !== 'added') continue
      const { type, id, parent } = change.object
      if (type !== 'track' && type !== 'device') continue
      set.ui.select({ trackId: type === 'track' ? id : parent! })
      set.history.open = false
    }
  },
}
