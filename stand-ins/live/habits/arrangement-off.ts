// The script says of a track that it has left the Arrangement, once a Session clip was launched or stopped on it, and until
// the person goes back to that.
import type { Habit } from './habit.ts'

export const arrangementOff: Habit = { start: false }
