// Files that another program holds for a moment, as virus scanners, indexers and backups do on Windows
// with each new one: what fails meanwhile is tried again.
import { systemClock } from './clock.ts'
import type { Clock } from './clock.ts'
import { errorCode } from './error-code.ts'
import { pause } from './pauses.ts'

const HELD: ReadonlySet<unknown> = new Set(['EPERM', 'EBUSY', 'EACCES'])
/** Almost three seconds in all. */
const RETRIES = 10
const RETRY_PAUSE_MS = 50

export interface WhileHeldOptions {
  clock?: Clock
  retries?: number
  /** Each pause is longer than the one before by so much. */
  pauseMs?: number
  /** Which failures count as held. */
  again?: (error: unknown) => boolean
}

export async function whileHeld<T>(
  work: () => Promise<T>,
  {
    clock = systemClock,
    retries = RETRIES,
    pauseMs = RETRY_PAUSE_MS,
    again = (error) => HELD.has(errorCode(error)),
  }: WhileHeldOptions = {},
): Promise<T> {
  for (let retry = 1; ; retry++) {
    try {
      return await work()
    } catch (error) {
      if (!again(error) || retry > retries) throw error
    }
    await pause(clock, retry * pauseMs)
  }
}
