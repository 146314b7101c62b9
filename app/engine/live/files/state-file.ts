// Files are replaced atomically: a reader finds the old content or the new, never a part.
import { randomBytes } from 'node:crypto'
import { copyFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { chmod, mkdir, open, readFile } from 'node:fs/promises'
import { dirname, posix, win32 } from 'node:path'
import { errorCode, systemClock } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { readWhileHeld, removeWhenFree, renameWithRetry } from './held-files.ts'
import type { Timed } from './held-files.ts'

export const PRIVATE_FILE = 0o600
const PRIVATE_FOLDER = 0o700

/** Dates a file that was just written by a clock that isn't the system's. */
export function dateByClock(path: string, clock: Clock = systemClock): void {
  if (clock === systemClock) return
  const now = new Date(clock.now())
  utimesSync(path, now, now)
}

/** The cleanup recognises a leftover by its suffix, and its target file by the prefix. */
function temporaryName(path: string): string {
  return `${path}.${process.pid}.${randomBytes(4).toString('hex')}.kestrin.tmp`
}

/**
 * Replaces the file, its data flushed first. `ready` is asked right before the rename; when it says
 * no, the file stays as it was and the answer is false.
 */
export async function replaceFile(
  path: string,
  data: string | Uint8Array | AsyncIterable<Uint8Array>,
  ready: () => boolean | Promise<boolean> = () => true,
  { mode, clock = systemClock }: Timed & { mode?: number } = {},
): Promise<boolean> {
  await mkdir(dirname(path), { recursive: true })
  const temporary = temporaryName(path)
  let isReplaced = false
  try {
    const file = await open(temporary, 'wx', mode)
    try {
      await file.writeFile(data)
      await file.sync()
    } finally {
      await file.close()
    }
    dateByClock(temporary, clock)
    if (!(await ready())) return false
    await renameWithRetry(temporary, path, { clock })
    return (isReplaced = true)
  } finally {
    if (!isReplaced) await removeWhenFree(temporary, { clock })
  }
}

export async function writeJsonAtomic(
  path: string,
  value: unknown,
  { private: isPrivate = false, clock = systemClock }: Timed & { private?: boolean } = {},
): Promise<void> {
  const text = JSON.stringify(value, null, 2) + '\n'
  await replaceFile(path, text, undefined, { clock, ...(isPrivate && { mode: PRIVATE_FILE }) })
}

/** Replaces the file at once, by data or by a copy of another file, without flushing or retries. */
export function putFileAtomicSync(
  path: string,
  what: { data: string | Uint8Array } | { from: string },
): void {
  const temporary = temporaryName(path)
  try {
    if ('data' in what) writeFileSync(temporary, what.data)
    else copyFileSync(what.from, temporary)
    renameSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/**
 * The file's text, or null when there is none. A file that is there but can't be read is retried for
 * a moment and then throws: it must never count as empty.
 */
export async function readStateFile(
  path: string,
  {
    read = (file) => readFile(file, 'utf8'),
    clock = systemClock,
  }: Timed & { read?: (path: string) => Promise<string> } = {},
): Promise<string | null> {
  try {
    return await readWhileHeld(() => read(path), { clock })
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}

/** The text's value, or undefined when it isn't JSON. */
function jsonValue(text: string): unknown {
  try {
    return JSON.parse(text.charCodeAt(0) === 0xfeff ? text.slice(1) : text)
  } catch {
    return undefined
  }
}

/** The file's value, or undefined when it is missing, can't be read or isn't JSON. */
export async function readJson(path: string): Promise<unknown> {
  try {
    return jsonValue(await readFile(path, 'utf8'))
  } catch {
    return undefined
  }
}

/** Like `readJson` for a file about to be replaced: throws when it is there but can't be read. */
export async function readJsonToReplace(path: string, timed?: Timed): Promise<unknown> {
  const text = await readStateFile(path, timed)
  return text === null ? undefined : jsonValue(text)
}

/** Makes a folder that only its owner may enter. */
export async function privateDir(
  path: string,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  await mkdir(path, { recursive: true, mode: PRIVATE_FOLDER })
  // The folder may have existed already, with wider permissions.
  if (platform !== 'win32') await chmod(path, PRIVATE_FOLDER).catch(() => {})
}

/** The same text for all names of one file. */
export function foldPath(path: string, platform: NodeJS.Platform): string {
  // Live may write an accent in another way than we did.
  if (platform === 'darwin') return path.normalize().toLowerCase()
  return platform === 'win32' ? path.toLowerCase() : path
}

export function samePath(
  a: string,
  b: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const system = platform === 'win32' ? win32 : posix
  return foldPath(system.resolve(a), platform) === foldPath(system.resolve(b), platform)
}

export interface FileStamp {
  mtimeMs: number
  size: number
}

export const sameStamp = (a: FileStamp, b: FileStamp): boolean =>
  a.mtimeMs === b.mtimeMs && a.size === b.size
