// Moves a verified file to where it is looked for.
import fs from 'node:fs/promises'
import { errorCode, whileHeld } from '@vantoro/core'
import type { Clock } from '@vantoro/core'

export const place = (tmp: string, final: string, size: number, clock: Clock): Promise<void> =>
  whileHeld(
    async () => {
      // A file already there has the same content, unless a power cut left it short.
      if ((await sizeOf(final)) === size) await fs.rm(tmp, { force: true })
      else await fs.rename(tmp, final)
    },
    { clock },
  )

/** Null when there is no such file. */
export async function sizeOf(path: string): Promise<number | null> {
  try {
    return (await fs.stat(path)).size
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}
