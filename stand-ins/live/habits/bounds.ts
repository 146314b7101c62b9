// Numbers are 32-bit floats or whole steps, and none leaves the range that Live has for it.
import type { Habit } from './habit.ts'

export const bounds: Habit = {
  start: true,
  keep: (set, { value, spec }) => spec.keep(value, set.options.songLengthLimit),
}
