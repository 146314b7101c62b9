// A call to a sick drive may hang for minutes and can't be cancelled. These stop waiting for it.
import { lstat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { Queue } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { ignore } from './links.ts'

export const LOOK_MS = 3000

class TimedOut {
  /** False: the work was still queued. */
  readonly started: boolean

  constructor(started: boolean) {
    this.started = started
  }
}

export const timedOut = (value: unknown): value is TimedOut => value instanceof TimedOut

/** The work itself goes on after the time-out. */
export function within<T>(clock: Clock, ms: number, work: Promise<T>): Promise<T | TimedOut> {
  return new Promise((settle, fail) => {
    const cancel = clock.after(ms, () => settle(new TimedOut(true)), true)
    work.finally(cancel).then(settle, fail)
  })
}

/** One look at a time, so that a hanging drive blocks one of Node's few file threads, not all. */
export class ProbeQueue {
  private readonly clock: Clock
  private readonly queue = new Queue()

  constructor(clock: Clock) {
    this.clock = clock
  }

  /** The time in the queue counts. A look whose time ran out before its turn never starts. */
  async run<T>(look: () => Promise<T>, ms: number): Promise<T | TimedOut> {
    let started = false
    let abandoned = false
    const work = this.queue.run<T | TimedOut>(async () => {
      started = !abandoned
      return started ? look() : new TimedOut(false)
    })
    const result = await within(this.clock, ms, work)
    if (!timedOut(result)) return result
    abandoned = true
    return new TimedOut(started)
  }
}

/** Calls by key. While one hangs, further calls for its key time out at once and block no thread. */
export class HangGuard {
  private readonly clock: Clock
  private readonly ms: number
  private readonly hanging = new Set<string>()

  constructor(clock: Clock, ms: number) {
    this.clock = clock
    this.ms = ms
  }

  async run<T>(key: string, call: () => Promise<T>): Promise<T | TimedOut> {
    if (this.hanging.has(key)) return new TimedOut(false)
    const work = call()
    const result = await within(this.clock, this.ms, work)
    if (timedOut(result)) {
      this.hanging.add(key)
      void work.catch(ignore).then(() => this.hanging.delete(key))
    }
    return result
  }
}

/** Whether the file system answers about the path in time. An error is an answer. */
export type Look = (path: string) => Promise<boolean>

export function boundedLook(
  clock: Clock,
  ms = LOOK_MS,
  call: (path: string) => Promise<unknown> = (path) => lstat(path),
): Look {
  const guard = new HangGuard(clock, ms)
  return async (path) =>
    !timedOut(await guard.run(resolve(path).toLowerCase(), () => call(path).catch(ignore)))
}
