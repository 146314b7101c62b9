// Moves a verified file to where it is looked for.
import fs from 'node:fs/promises'
import { errorCode, pause } from '@vantoro/core'
import type { Clock } from '@vantoro/core'

/** What Windows answers while a virus scanner or an indexer holds the file. */
const HELD = new Set(['EPERM', 'EBUSY', 'EACCES'])
const MAX_WAITS = 5

export async function place(tmp: string, final: string, size: number, clock: Clock): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    try {
      // A file already there has the same content, unless a power cut left it short.
      if ((await sizeOf(final)) === size) return await fs.rm(tmp, { force: true })
      return await fs.rename(tmp, final)
    } catch (error) {
      if (attempt >= MAX_WAITS || !HELD.has(errorCode(error) ?? '')) throw error
    }
    await pause(clock, 50 * 2 ** attempt)
  }
}

/** Null when there is no such file. */
export async function sizeOf(path: string): Promise<number | null> {
  try {
    return (await fs.stat(path)).size
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}
