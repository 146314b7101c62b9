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
 * Background work that repeats in multiples of this is done on a common beat: each time that an idle process
 * wakes up costs more than most of that work.
 */
const BEAT_MS = 500

interface Repeated {
  ms: number
  due: number
  run: () => void
}

const repeated = new Set<Repeated>()
let stopWaiting: Cancel | undefined

const beatNearest = (time: number): number => BEAT_MS * Math.round(time / BEAT_MS)

function waitForBeat(): void {
  stopWaiting?.()
  const next = Math.min(...Array.from(repeated, ({ due }) => due))
  const waitMs = Math.max(0, next - performance.now())
  stopWaiting = next < Infinity ? after(waitMs, beat, true) : undefined
}

function beat(): void {
  const now = performance.now()
  // Timers may come a little early.
  const due = [...repeated].filter((work) => work.due < now + BEAT_MS / 2)
  for (const work of due) work.due = beatNearest(now + work.ms)
  waitForBeat()
  for (const work of due) if (repeated.has(work)) work.run()
}

function onBeat(ms: number, run: () => void): Cancel {
  const work = { ms, due: beatNearest(performance.now() + ms), run }
  repeated.add(work)
  waitForBeat()
  return () => {
    if (repeated.delete(work)) waitForBeat()
  }
}

// `setTimeout` fires at once beyond this.
const LONGEST_TIMER = 2 ** 31 - 1

function after(ms: number, run: () => void, inBackground = false): Cancel {
  const timer = setTimeout(run, Math.min(ms, LONGEST_TIMER))
  if (inBackground) unref(timer)
  return () => clearTimeout(timer)
}

export const systemClock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
  after,
  every(ms, run, inBackground = false) {
    if (inBackground && ms % BEAT_MS === 0) return onBeat(ms, run)
    const timer = setInterval(run, Math.min(ms, LONGEST_TIMER))
    if (inBackground) unref(timer)
    return () => clearInterval(timer)
  },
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
