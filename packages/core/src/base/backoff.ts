// The wait before a retry: doubled each time, and spread so that many peers don't return at once.

const MOST_DOUBLINGS = 16

/** `attempt` counts from 0; the delay lies between half the ceiling and the ceiling. */
export function backoffDelay(
  attempt: number,
  initialMs: number,
  maxMs: number,
  random: () => number = Math.random,
): number {
  const ceiling = Math.min(maxMs, initialMs * 2 ** Math.min(attempt, MOST_DOUBLINGS))
  return Math.round(ceiling / 2 + random() * (ceiling / 2))
}
