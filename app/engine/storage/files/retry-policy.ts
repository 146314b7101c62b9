// Relays restart, connections drop and laptops sleep: a transfer is retried for minutes before it
// fails.
import { backoffDelay, errorCode, Pauses } from '@vantoro/core'
import type { Clock, Logger } from '@vantoro/core'
import { ApiError } from '../../access/index.ts'
import { PlaceGoneError } from '../place/index.ts'

const LONGEST_PAUSE_MS = 30_000
/** An attempt without progress for this long may be stuck since a network change. */
const SILENT_MS = 3000
/** How many failures in a row go unreported. */
const QUIET_FAILURES = 2

const NOT_THERE = 404
const TEMPORARY: ReadonlySet<number> = new Set([0, NOT_THERE, 408, 429])
const SERVER_ERROR = 500
const SERVER_FULL = 507
/** Errors of the file or the disk are permanent. */
const LASTING: ReadonlySet<unknown> = new Set([
  'ENOENT',
  'ENOTDIR',
  'EACCES',
  'EPERM',
  'ENOSPC',
  'EISDIR',
])

/** The file changed after it was hashed: the new content must be shared instead. */
export class FileChangedError extends Error {
  constructor(cause: unknown) {
    super('the file changed while it was uploaded', { cause })
  }
}

/** Another program holds the file open. */
export function lockedFile(error: unknown, platform: NodeJS.Platform = process.platform): boolean {
  const code = errorCode(error)
  return code === 'EBUSY' || (platform === 'win32' && (code === 'EPERM' || code === 'EACCES'))
}

/** Whether a transfer that failed with this error is worth retrying. */
export function retryable(error: unknown, platform?: NodeJS.Platform): boolean {
  if (error instanceof PlaceGoneError || error instanceof FileChangedError) return false
  if (error instanceof ApiError) {
    const { status } = error
    return TEMPORARY.has(status) || (status >= SERVER_ERROR && status !== SERVER_FULL)
  }
  return lockedFile(error, platform) || !LASTING.has(errorCode(error))
}

export interface RetryPolicyOptions {
  clock: Clock
  random: () => number
  platform: NodeJS.Platform
  log: Logger
  giveUpMs: number
  firstPauseMs: number
  /** Aborts all retries. */
  stopped: AbortSignal
}

export class RetryPolicy {
  private readonly options: RetryPolicyOptions
  private readonly pauses: Pauses
  private readonly attempts = new Set<Attempt>()

  constructor(options: RetryPolicyOptions) {
    this.options = options
    this.pauses = new Pauses(options.clock)
    options.stopped.addEventListener('abort', () => this.pauses.end())
  }

  /** `what` is what the log calls it: "uploading kick.wav". */
  async run<T>(what: string, work: (attempt: Attempt) => Promise<T>): Promise<T> {
    const { clock, platform, stopped, giveUpMs } = this.options
    // Counted from the first failure, not from the start: an hour's transfer may fail once, and a
    // laptop may sleep.
    let failingSince = Infinity
    for (let failures = 0; ; failures++) {
      stopped.throwIfAborted()
      const attempt = new Attempt(clock, stopped)
      this.attempts.add(attempt)
      try {
        return await work(attempt)
      } catch (error) {
        const now = clock.monotonic()
        failingSince = Math.min(failingSince, now)
        const givesUp = now - failingSince >= giveUpMs
        if (stopped.aborted || givesUp || !retryable(error, platform)) throw error
        if (!attempt.dropped) await this.pause(what, failures, error)
      } finally {
        this.attempts.delete(attempt)
      }
    }
  }

  get stopped(): boolean {
    return this.options.stopped.aborted
  }

  /** The network may be back or have changed: retries waiting transfers now, and restarts stalled ones. */
  now(): void {
    for (const attempt of this.attempts) attempt.dropIfSilent()
    this.wake()
  }

  /** Retries waiting transfers now. */
  wake(): void {
    this.pauses.end()
  }

  private async pause(what: string, failures: number, error: unknown): Promise<void> {
    const { log, random, firstPauseMs } = this.options
    const waitMs = backoffDelay(failures, firstPauseMs, LONGEST_PAUSE_MS, random)
    const fields = { error: String(error), waitMs }
    // A file that nobody has uploaded yet isn't a failure of this transfer.
    const awaited = error instanceof ApiError && error.status === NOT_THERE
    if (awaited || failures < QUIET_FAILURES) log.debug(`${what} failed; trying again`, fields)
    else log.warn(`${what} keeps failing; trying again`, fields)
    await this.pauses.wait(waitMs)
  }
}

/** One attempt's request, which can be aborted for a new one. */
export class Attempt {
  readonly signal: AbortSignal
  private readonly clock: Clock
  private readonly end = new AbortController()
  private movedAt: number

  constructor(clock: Clock, stopped: AbortSignal) {
    this.clock = clock
    this.signal = AbortSignal.any([stopped, this.end.signal])
    this.movedAt = clock.monotonic()
  }

  get dropped(): boolean {
    return this.end.signal.aborted
  }

  moved(): void {
    this.movedAt = this.clock.monotonic()
  }

  drop(): void {
    this.end.abort()
  }

  dropIfSilent(): void {
    if (this.clock.monotonic() - this.movedAt >= SILENT_MS) this.drop()
  }
}
