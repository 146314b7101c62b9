// Removes the app's own files from a folder, and leaves everything else where it is.
import type { Stats } from 'node:fs'
import { lstat, readdir, rmdir, unlink } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { errorCode, messageOf } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { unlinkDir } from '../disk/index.ts'
import { MARKER } from '../place/index.ts'
import { isInShareStore, isOwnFile, isOwnFolder } from './own-files.ts'
import { ShareMap, plainStep, readShareFiles } from './share-map.ts'
import type { Step } from './share-map.ts'

export class OwnRemovalError extends Error {
  override readonly name = 'OwnRemovalError'

  constructor(path: string, cause: unknown) {
    super(`${path}: ${errorCode(cause) ?? messageOf(cause)}`, { cause })
  }
}

export interface RemoveOwnOptions {
  step?: Step
  /** The folder's own, unless given. */
  shares?: ShareMap
  /** True ends the work early. */
  stop?: () => boolean
  onRemoved?: () => void
  /** Only counts. */
  dry?: boolean
  /** The folder itself stays, also when it ends up empty. */
  keep?: boolean
}

export interface OwnRemoval {
  files: number
  bytes: number
  /** Files that aren't own or couldn't be looked at, and empty folders that aren't own. */
  left: { files: number; folders: number }
  /** Nothing but own things was there. */
  empty: boolean
  /** The folder itself went. */
  gone: boolean
  stopped: boolean
}

const vanished = (error: unknown): boolean => errorCode(error) === 'ENOENT'

/** Throws an `OwnRemovalError` when a folder can't be listed or an own file can't be removed. */
export async function removeOwnFiles(
  dir: string,
  platform: NodeJS.Platform,
  options: RemoveOwnOptions = {},
): Promise<OwnRemoval> {
  const { step = plainStep, stop, onRemoved, dry, keep } = options
  const shares = options.shares ?? (await readShareFiles(dir, new ShareMap(platform), step))
  const left = { files: 0, folders: 0 }
  const result = { files: 0, bytes: 0, left, empty: false, gone: false, stopped: false }
  const stopped = (): boolean => (result.stopped ||= stop?.() === true)

  async function attempt<T>(rel: string, call: (path: string) => Promise<T>): Promise<T | null> {
    const path = join(dir, rel)
    try {
      return await step(() => call(path))
    } catch (error) {
      if (vanished(error)) return null
      throw new OwnRemovalError(path, error)
    }
  }

  async function remove(rel: string, call: (path: string) => Promise<void>): Promise<void> {
    if (dry) return
    await attempt(rel, call)
    onRemoved?.()
  }

  function isOwn(rel: string, stats: Stats): boolean {
    if (stats.isFile()) return isOwnFile(rel, shares, stats.size)
    if (!stats.isSymbolicLink() || isInShareStore(rel) || rel === MARKER) return false
    return isOwnFile(rel) || isOwnFolder(rel)
  }

  /** Each of these two answers whether nothing is left there. */
  async function clearEntry(rel: string): Promise<boolean> {
    const stats = await attempt(rel, (path) => lstat(path)).catch(() => undefined)
    if (stats === null) return true
    if (stats?.isDirectory() && rel !== MARKER) {
      if (!(await clearFolder(rel))) return false
      if (isOwnFolder(rel)) await remove(rel, rmdir)
      else left.folders++
      return isOwnFolder(rel)
    }
    if (!stats || !isOwn(rel, stats)) {
      left.files++
      return false
    }
    await remove(rel, stats.isFile() ? unlink : unlinkDir)
    result.files++
    if (stats.isFile()) result.bytes += stats.size
    return true
  }

  async function clearFolder(rel: string): Promise<boolean> {
    if (stopped()) return false
    let clean = true
    for (const name of (await attempt(rel, (path) => readdir(path))) ?? []) {
      if (stopped()) return false
      const entry = rel ? `${rel}/${name}` : name
      if (entry !== MARKER && !(await clearEntry(entry))) clean = false
    }
    return clean && !stopped()
  }

  const clean = await clearFolder('')
  if (stopped()) return result
  // Last: a removal that is cut short leaves a folder that is still recognised.
  result.empty = (await clearEntry(MARKER)) && clean
  result.gone = result.empty && !keep
  if (result.gone) await remove('', rmdir)
  return result
}

/** Never fails; false when own files may be left. */
export async function removeOwn(
  dir: string,
  platform: NodeJS.Platform,
  log: Logger,
): Promise<boolean> {
  const name = basename(dir)
  try {
    const { gone, left } = await removeOwnFiles(dir, platform)
    const fields = { name, left: left.files }
    if (!gone) log.info('Vantoro removed its own files from a folder and left the rest', fields)
    return true
  } catch (error) {
    const fields = { name, error: messageOf(error) }
    log.warn("Vantoro's own files couldn't all be removed from a folder yet", fields)
    return false
  }
}
