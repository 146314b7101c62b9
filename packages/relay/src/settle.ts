import { type Clock, pause, systemClock } from '@vantoro/core'

const LOOK_EVERY_MS = 20

/** Waits until `done()` is true, but no longer than `ms`. */
export async function settle(
  done: () => boolean,
  ms: number,
  clock: Clock = systemClock,
): Promise<void> {
  const end = clock.monotonic() + ms
  while (!done() && clock.monotonic() < end) {
    await pause(clock, LOOK_EVERY_MS)
  }
}
