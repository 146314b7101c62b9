import type { Live } from '../live.ts'
import type { Which } from '../set/history.ts'

/** The keys that the app has taken over reach it instead of Live's own history. */
function press(live: Live, which: Which): void {
  live.inputTracker.hold()
  if (live.undoKeys[which]) live.script.push({ t: 'undo', op: 'key', which, count: 1 })
  else live.set.takeBack(which)
  live.inputTracker.release()
}

export const undo = (live: Live): void => press(live, 'undo')
export const redo = (live: Live): void => press(live, 'redo')
