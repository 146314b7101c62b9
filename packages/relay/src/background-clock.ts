// The relay's own clock: real time, with timers that never keep a process alive which has nothing
// else to do.
import { type Clock, systemClock } from '@vantoro/core'

// `setTimeout` fires at once beyond this.
const LONGEST_TIMER = 2 ** 31 - 1

export const backgroundClock: Clock = {
  now: () => systemClock.now(),
  monotonic: () => systemClock.monotonic(),
  after(ms, run) {
    const timer = setTimeout(run, Math.min(ms, LONGEST_TIMER)).unref()
    return () => clearTimeout(timer)
  },
  every(ms, run) {
    const timer = setInterval(run, Math.min(ms, LONGEST_TIMER)).unref()
    return () => clearInterval(timer)
  },
}
