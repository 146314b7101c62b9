// Every opening of a Set gives its objects other ids, but for tracks and returns, which keep theirs in the
// file. Off, the same file always gives the same.
import type { Habit } from './habit.ts'

export const newIds: Habit = { start: true }
