// Empty files that are written to learn something about a folder, and removed at once.
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { listFolder } from '../../setup/index.ts'
import { ignore, lstatIfThere } from '../disk/index.ts'

const STALE_MS = 60_000

export const isProbeFile = (name: string): boolean =>
  /^\.vantoro-(?:write|probe)-[\w-]{6,64}$/.test(name)

export const newProbeName = (): string => `.vantoro-probe-${randomUUID()}`

export async function clearProbeFiles(dir: string, now: number): Promise<void> {
  for (const name of (await listFolder(dir)).filter(isProbeFile)) {
    const stats = await lstatIfThere(join(dir, name))
    if (stats?.isFile() && now - stats.mtimeMs > STALE_MS) await rm(join(dir, name)).catch(ignore)
  }
}
