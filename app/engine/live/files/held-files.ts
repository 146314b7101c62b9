// Files that another program holds for a moment are read, replaced and removed once they are free.
import { randomUUID } from 'node:crypto'
import { open, readFile, rename, rm, writeFile } from 'node:fs/promises'
import type { FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { errorCode, whileHeld } from '@vantoro/core'
import type { Clock, WhileHeldOptions } from '@vantoro/core'

/** A `Computer` fits. */
export interface Timed {
  clock?: Clock
}

export const renameWithRetry = (
  from: string,
  to: string,
  {
    move = rename,
    ...retrying
  }: WhileHeldOptions & { move?: (from: string, to: string) => Promise<void> } = {},
): Promise<void> => whileHeld(() => move(from, to), retrying)

/** Retries for a moment while a file that is there can't be read. */
export const readWhileHeld = <T>(
  read: () => Promise<T>,
  options: Timed & Pick<WhileHeldOptions, 'retries'> = {},
): Promise<T> => whileHeld(read, { ...options, again: (error) => errorCode(error) !== 'ENOENT' })

/** The bytes of a file that may be new, as a download or an export of Live's is. */
export const readWhenFree = (path: string, timed?: Timed): Promise<Buffer> =>
  readWhileHeld(() => readFile(path), timed)

/** Waits for a moment while something holds the file. On Windows nothing can take it while it is open. */
export const openWhenFree = (path: string, timed?: Timed): Promise<FileHandle> =>
  readWhileHeld(() => open(path), timed)

export const untilReadable = async (path: string, timed?: Timed): Promise<void> =>
  (await openWhenFree(path, timed)).close()

/** Whether the file still can't be read after a moment: for a program that tries only once. */
export const staysHeld = (path: string, timed?: Timed): Promise<boolean> =>
  untilReadable(path, timed).then(
    () => false,
    (error: unknown) => errorCode(error) !== 'ENOENT',
  )

/** Removes the file at once or, when it is held, in the background. Never fails. */
export async function removeWhenFree(path: string, timed: Timed = {}): Promise<void> {
  const remove = (): Promise<void> => rm(path, { force: true })
  await remove().catch(() => void whileHeld(remove, timed).catch(() => {}))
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
