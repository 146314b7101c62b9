// A lever is something that a test triggers in this Live: what a person does by hand, or what happens
// to their computer.
import type { Live } from '../live.ts'

/** Runs a manual edit: it counts as input, changes the Set, and makes an undo step of that name. */
export function byHand<T>(live: Live, text: string, work: () => T): T {
  live.inputTracker.hold()
  try {
    return live.set.edit('person', text, work)
  } finally {
    live.inputTracker.release()
  }
}
