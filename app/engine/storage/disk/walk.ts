// Lists the files below a folder. Links are never followed, so a walk stays on its drive.
import { lstat, readdir } from 'node:fs/promises'
import { resolve, sep } from 'node:path'
import { errorCode } from '@vantoro/core'
import { isPlainDir } from './links.ts'

/** Starting more calls at once would hold the event loop. */
const FILES_AT_ONCE = 512

export interface WalkedFile {
  path: string
  /** With "/" between its parts. */
  rel: string
  size: number
  nlink: number
  mtimeMs: number
}

export interface WalkOptions {
  /** Folders that aren't entered. */
  skip?: (path: string) => boolean
  /** Hears of whatever is left out because it couldn't be read, but not of what vanished meanwhile. */
  onError?: (error: unknown) => void
}

/** A folder's files come before those of its subfolders. Fails only if `onError` throws. */
export async function walk(
  dir: string,
  { skip, onError }: WalkOptions = {},
): Promise<WalkedFile[]> {
  const files: WalkedFile[] = []
  const leaveOut = (error: unknown): undefined => {
    if (errorCode(error) !== 'ENOENT') onError?.(error)
  }

  async function visit(folder: string, prefix: string): Promise<void> {
    const entries = (await readdir(folder, { withFileTypes: true }).catch(leaveOut)) ?? []
    const base = folder.endsWith(sep) ? folder : folder + sep
    const names = entries.filter((entry) => entry.isFile()).map(({ name }) => name)
    for (let start = 0; start < names.length; start += FILES_AT_ONCE) {
      const batch = names.slice(start, start + FILES_AT_ONCE)
      const found = await Promise.all(batch.map((name) => lstat(base + name).catch(leaveOut)))
      for (const [index, name] of batch.entries()) {
        const stats = found[index]
        if (!stats?.isFile()) continue
        const { size, nlink, mtimeMs } = stats
        files.push({ path: base + name, rel: prefix + name, size, nlink, mtimeMs })
      }
    }
    for (const { name } of entries.filter((entry) => entry.isDirectory())) {
      const path = base + name
      if (!skip?.(path) && (await isPlainDir(path))) await visit(path, `${prefix}${name}/`)
    }
  }

  await visit(resolve(dir), '')
  return files
}

/** Every file, or a failure: for work after which the files count as saved elsewhere. */
export async function walkWhole(dir: string): Promise<WalkedFile[]> {
  const files = await walk(dir, {
    onError(error) {
      throw error
    },
  })
  // On a drive that was pulled out, everything seems to have vanished.
  await readdir(dir)
  return files
}

export const totalSize = (files: readonly { size: number }[]): number =>
  files.reduce((sum, { size }) => sum + size, 0)
