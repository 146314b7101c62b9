// Files that another program holds for a moment, as virus scanners, indexers and backups do on Windows
// with each new one: what fails meanwhile is tried again.
import { randomUUID } from 'node:crypto'
import { open, readFile, rename, rm, writeFile } from 'node:fs/promises'
import type { FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { errorCode, pause, systemClock } from '@vantoro/core'
import type { Clock } from '@vantoro/core'

const HELD: ReadonlySet<unknown> = new Set(['EPERM', 'EBUSY', 'EACCES'])
/** Almost three seconds in all. */
const RETRIES = 10
const RETRY_PAUSE_MS = 50

/** Each pause is longer than the one before by `pauseMs`. */
interface Retrying {
  retries?: number
  pauseMs?: number
}

/** A `Computer` fits. */
export interface Timed {
  clock?: Clock
}

const isHeld = (error: unknown): boolean => HELD.has(errorCode(error))

async function whileHeld<T>(
  work: () => Promise<T>,
  again: (error: unknown) => boolean,
  { clock = systemClock, retries = RETRIES, pauseMs = RETRY_PAUSE_MS }: Timed & Retrying,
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

export const renameWithRetry = (
  from: string,
  to: string,
  {
    move = rename,
    ...retrying
  }: Timed & Retrying & { move?: (from: string, to: string) => Promise<void> } = {},
): Promise<void> => whileHeld(() => move(from, to), isHeld, retrying)

/** Retries for a moment while a file that is there can't be read. */
export const readWhileHeld = <T>(read: () => Promise<T>, timed: Timed = {}): Promise<T> =>
  whileHeld(read, (error) => errorCode(error) !== 'ENOENT', timed)

/** The bytes of a file that may be new, as a download or an export of Live's is. */
export const readWhenFree = (path: string, timed?: Timed): Promise<Buffer> =>
  readWhileHeld(() => readFile(path), timed)

/** Waits for a moment while something holds the file. On Windows nothing can take it while it is open. */
export const openWhenFree = (path: string, timed?: Timed): Promise<FileHandle> =>
  readWhileHeld(() => open(path), timed)

export const untilReadable = async (path: string, timed?: Timed): Promise<void> =>
  (await openWhenFree(path, timed)).close()

/** Removes the file at once or, when it is held, in the background. Never fails. */
export async function removeWhenFree(path: string, timed: Timed = {}): Promise<void> {
  const remove = (): Promise<void> => rm(path, { force: true })
  await remove().catch(() => void whileHeld(remove, isHeld, timed).catch(() => {}))
}

/** Why the folder takes no file, or null. That the new file is held afterwards doesn't count. */
export async function writeProbe(dir: string, timed: Timed): Promise<unknown> {
  const probe = join(dir, `.vantoro-write-${randomUUID().slice(0, 8)}`)
  try {
    await writeFile(probe, '')
    return null
  } catch (error) {
    return error
  } finally {
    await removeWhenFree(probe, timed)
  }
}
