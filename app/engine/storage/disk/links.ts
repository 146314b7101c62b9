// Directory links, and what stands at a path. A test that fails counts as a no.
import type { Stats } from 'node:fs'
import { lstat, readdir, readlink, realpath, rmdir, stat, symlink, unlink } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'

export type LinkMaker = (target: string, path: string) => Promise<void>

export const ignore = (): undefined => undefined

/** Node makes a junction on Windows, which needs no privilege, and a symbolic link elsewhere. */
export const linkDir: LinkMaker = (target, path) => symlink(target, path, 'junction')

export const unlinkDir = (path: string): Promise<void> => unlink(path).catch(() => rmdir(path))

export const lstatIfThere = (path: string): Promise<Stats | undefined> => lstat(path).catch(ignore)

export const isLink = async (path: string): Promise<boolean> =>
  (await lstatIfThere(path))?.isSymbolicLink() === true

/** A folder, and not a link to one. */
export const isPlainDir = async (path: string): Promise<boolean> =>
  (await lstatIfThere(path))?.isDirectory() === true

/** Anything stands there, also a dangling link. */
export const present = async (path: string): Promise<boolean> =>
  (await lstatIfThere(path)) !== undefined

/** It leads to a folder, through links. */
export const reachable = async (path: string): Promise<boolean> =>
  (await stat(path).catch(ignore))?.isDirectory() === true

export const isEmptyDir = async (path: string): Promise<boolean> =>
  (await readdir(path).catch(ignore))?.length === 0

/** Windows gives a junction's target with the prefix of its long or its kernel's paths. */
export function cleanTarget(raw: string, platform: NodeJS.Platform): string {
  if (platform !== 'win32') return raw
  return raw.replace(/^\\(?:\\\?|\?\?)\\UNC\\/i, '\\\\').replace(/^\\(?:\\\?|\?\?)\\/, '')
}

/** Null when the path is no link. The target itself isn't touched. */
export async function linkTarget(path: string, platform: NodeJS.Platform): Promise<string | null> {
  const raw = await readlink(path).catch(ignore)
  return raw === undefined ? null : resolve(dirname(path), cleanTarget(raw, platform))
}

/** Where the storage folder's files really are. */
export async function cacheLocation(cache: string, platform: NodeJS.Platform): Promise<string> {
  const target = await linkTarget(cache, platform)
  return target === null ? resolve(cache) : realpath(cache).catch(() => target)
}

/** The real path of the nearest part that exists. A dangling link on the way is an error. */
export async function nearestReal(path: string): Promise<string> {
  for (let part = resolve(path); ; part = dirname(part)) {
    const real = await realpath(part).catch(ignore)
    if (real !== undefined) return real
    if (await isLink(part)) {
      const error = new Error(`${part} points at a folder that isn't there`)
      throw Object.assign(error, { code: 'ENOENT' })
    }
    if (part === dirname(part)) return part
  }
}
