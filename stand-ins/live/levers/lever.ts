// A lever is something that a test has happen to this Live: what a person does by hand, or what befalls
// their computer.
import type { Live } from '../live.ts'

/** A person's doing: a hand touches Live, the Set changes, and the undo history has a step of that name. */
export function byHand<T>(live: Live, text: string, work: () => T): T {
  live.inputTracker.hold()
  try {
    return live.set.edit('person', text, work)
  } finally {
    live.inputTracker.release()
  }
}
