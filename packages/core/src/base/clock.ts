// Time, as everything that waits sees it. Long-lived objects take a `Clock` in their options, so
// that a test can run hours of a session in a moment.

export const MINUTE_MS = 60_000
export const HOUR_MS = 60 * MINUTE_MS
export const DAY_MS = 24 * HOUR_MS

export type Cancel = () => void

export interface Clock {
  /** Wall time in milliseconds since 1970. It may jump when the computer's clock is set. */
  now(): number
  /** Milliseconds that never go back, for durations. */
  monotonic(): number
  /**
   * Calls `run` once, `ms` from now, unless the returned function is called before. One `inBackground`
   * doesn't keep the program running.
   */
  after(ms: number, run: () => void, inBackground?: boolean): Cancel
  /** Calls `run` every `ms` until the returned function is called. */
  every(ms: number, run: () => void, inBackground?: boolean): Cancel
}

/**
 * Background work that repeats in multiples of this is done together: each time that an idle process wakes up
 * costs more than most of that work.
 */
const BEAT_MS = 500

interface Repeated {
  ms: number
  due: number
  run: () => void
}

const repeated = new Set<Repeated>()
let stopBeat: Cancel | undefined

/** At the beat that is nearest. */
const dueIn = (ms: number): number => performance.now() + ms - BEAT_MS / 2

function beat(): void {
  const now = performance.now()
  for (const work of repeated) {
    if (work.due > now) continue
    work.due = dueIn(work.ms)
    work.run()
  }
}

function onBeat(ms: number, run: () => void): Cancel {
  const work = { ms, due: dueIn(ms), run }
  repeated.add(work)
  stopBeat ??= every(BEAT_MS, beat, true)
  return () => {
    repeated.delete(work)
    if (repeated.size > 0) return
    stopBeat?.()
    stopBeat = undefined
  }
}

function every(ms: number, run: () => void, inBackground: boolean): Cancel {
  const timer = setInterval(run, Math.min(ms, LONGEST_TIMER))
  if (inBackground) unref(timer)
  return () => clearInterval(timer)
}

// `setTimeout` fires at once beyond this.
const LONGEST_TIMER = 2 ** 31 - 1

export const systemClock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
  after(ms, run, inBackground = false) {
    const timer = setTimeout(run, Math.min(ms, LONGEST_TIMER))
    if (inBackground) unref(timer)
    return () => clearTimeout(timer)
  },
  every: (ms, run, inBackground = false) =>
    inBackground && ms % BEAT_MS === 0 ? onBeat(ms, run) : every(ms, run, inBackground),
}

/** Only Node's timers hold a program; those of a browser are numbers. */
const unref = (timer: unknown): void => (timer as { unref?: () => void }).unref?.()

/** `AbortSignal.timeout` on this clock. */
export function timeoutSignal(clock: Clock, ms: number): AbortSignal {
  const controller = new AbortController()
  const abort = (): void =>
    controller.abort(new DOMException('The operation was aborted due to timeout', 'TimeoutError'))
  clock.after(ms, abort, true)
  return controller.signal
}

/** What the work gives; null if it fails, or takes longer. */
export function withinTime<T>(clock: Clock, ms: number, work: Promise<T>): Promise<T | null> {
  const { promise, resolve } = Promise.withResolvers<T | null>()
  work.then(resolve, () => resolve(null))
  return promise.finally(clock.after(ms, () => resolve(null), true))
}
