// Spreads long work over turns of the event loop.
import { setImmediate as nextTurn } from 'node:timers/promises'

/** Each step has a turn of its own. */
export async function inTurns<T>(steps: Iterator<unknown, T>): Promise<T> {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
    await nextTurn()
  }
}
