// Empty files that are written to learn something about a folder, and removed at once.
import { randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Clock } from '@vantoro/core'
import { listFolder } from '../../setup/index.ts'
import { ignore, lstatIfThere } from '../disk/index.ts'

const REMOVE_AGAIN_MS = 2000
const STALE_MS = 60_000

export const isProbeFile = (name: string): boolean =>
  /^\.vantoro-(?:write|probe)-[\w-]{6,64}$/.test(name)

export const newProbeName = (): string => `.vantoro-probe-${randomUUID()}`

/** Why the folder can't be written, or null. */
export async function writeProbe(dir: string, clock: Clock): Promise<unknown> {
  const file = join(dir, `.vantoro-write-${randomUUID().slice(0, 8)}`)
  const remove = (): Promise<void> => rm(file, { force: true })
  try {
    await writeFile(file, '')
  } catch (error) {
    await remove().catch(ignore)
    return error
  }
  // A virus scanner may hold a new file for a moment.
  await remove().catch(() => clock.after(REMOVE_AGAIN_MS, () => void remove().catch(ignore), true))
  return null
}

export async function clearProbeFiles(dir: string, now: number): Promise<void> {
  for (const name of (await listFolder(dir)).filter(isProbeFile)) {
    const stats = await lstatIfThere(join(dir, name))
    if (stats?.isFile() && now - stats.mtimeMs > STALE_MS) await rm(join(dir, name)).catch(ignore)
  }
}
