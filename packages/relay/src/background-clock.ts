// The relay's own clock: real time, with timers that never keep a process alive which has nothing
// else to do.
import { type Clock, systemClock } from '@vantoro/core'

export const backgroundClock: Clock = {
  ...systemClock,
  after: (ms, run) => systemClock.after(ms, run, true),
  every: (ms, run) => systemClock.every(ms, run, true),
}
