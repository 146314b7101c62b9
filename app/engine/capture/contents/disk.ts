// File lookups and removals that ignore errors.
import { readdirSync, rmSync, statSync } from 'node:fs'
import type { Stats } from 'node:fs'
import { unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { DAY_MS } from '@vantoro/core'
import { readWhenFree, untilReadable } from '../../live/index.ts'
import type { ManagerContext } from './manager-parts.ts'

function statsOf(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}

/** Undefined for anything but a regular file. */
export function fileStats(path: string): Stats | undefined {
  const stats = statsOf(path)
  return stats?.isFile() ? stats : undefined
}

export interface DatedEntry {
  name: string
  path: string
  mtimeMs: number
}

/** A folder that can't be read has none. */
export function datedEntries(folder: string): DatedEntry[] {
  try {
    return readdirSync(folder).flatMap((name) => {
      const path = join(folder, name)
      const stats = statsOf(path)
      return stats ? [{ name, path, mtimeMs: stats.mtimeMs }] : []
    })
  } catch {
    return []
  }
}

/** Removes a file or a folder with all in it; false when that failed. */
export function removeNow(path: string): boolean {
  try {
    rmSync(path, { recursive: true, force: true })
    return true
  } catch {
    return false
  }
}

/** What earlier runs left in the folder. */
export function removeLeftovers(
  { computer, clock }: Pick<ManagerContext, 'computer' | 'clock'>,
  folder: string,
): void {
  if (computer.folders.folderKnownOut(folder)) return
  const before = clock.now() - DAY_MS
  for (const { path, mtimeMs } of datedEntries(folder)) if (mtimeMs < before) removeNow(path)
}

type Timed = Pick<ManagerContext, 'clock'>

/** Uses a file that Live wrote for us, and removes it whatever happens. */
export async function consuming<T>(path: string, timed: Timed, use: () => Promise<T>): Promise<T> {
  try {
    // Without the file, the person's change wouldn't be shared.
    await untilReadable(path, timed)
    return await use()
  } finally {
    await unlink(path).catch(() => {})
  }
}

/** Reads such a file, and removes it. */
export async function takeFile(path: string, timed: Timed): Promise<Buffer> {
  try {
    return await readWhenFree(path, timed)
  } finally {
    await unlink(path).catch(() => {})
  }
}
