// Caches whether the shared files' folder is reachable, as it may be on a removable drive. Its watcher
// reports here, and other code asks here instead of the disk, which may block for a minute.
import { lstatSync, readFileSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { systemClock, errorCode } from '@vantoro/core'
import type { Clock } from '@vantoro/core'

/** How long a path in an unreachable folder is skipped while no folder is watched. */
const UNWATCHED_UNREADABLE_MS = 1000
/** How long a file that is there but couldn't be read is skipped. */
const HELD_UNREADABLE_MS = 1000

export interface WatchedFolder {
  /** True: the path lies in this folder, which is unreachable. Undefined: it lies elsewhere. */
  out(path: string): boolean | undefined
  /** True: the folder answers so slowly that nothing should wait for it. */
  slow?(path: string): boolean
}

interface Unreadable {
  generation: number
  at: number
  /** The folder was reachable: another program has the file locked. */
  held: boolean
}

export class FolderMemo {
  private readonly folders = new Set<WatchedFolder>()
  private readonly unreadable = new Map<string, Unreadable>()
  private readonly clock: Clock
  private generation = 0
  private answers = 0

  constructor(clock: Clock = systemClock) {
    this.clock = clock
  }

  knowFolder(folder: WatchedFolder): () => void {
    this.folders.add(folder)
    return () => void this.folders.delete(folder)
  }

  folderChanged(): void {
    this.generation++
    this.unreadable.clear()
  }

  folderAnswered(): void {
    this.answers++
  }

  get folderAnswers(): number {
    return this.answers
  }

  /** What the watchers know of the path's folder; undefined when no watched folder holds it. */
  knownOut(path: string, slow: boolean): boolean | undefined {
    for (const folder of this.folders) {
      const out = folder.out(path)
      if (out === undefined) continue
      return out || (slow && folder.slow?.(path) === true)
    }
    return undefined
  }

  /** Whether a watched folder holds the path. */
  folderWatched(path: string): boolean {
    return this.knownOut(path, false) !== undefined
  }

  /** Whether the path's folder is known to be unreachable or, with `slow`, too slow. */
  folderKnownOut(path: string, slow = true): boolean {
    return this.knownOut(path, slow) === true
  }

  /** Like `folderKnownOut`, but asks the disk about a folder that nobody watches. */
  folderOutSync(path: string, slow = true): boolean {
    return this.knownOut(path, slow) ?? !folderReachableSync(path)
  }

  assertFolderKnownIn(folder: string, slow = true): void {
    if (this.knownOut(folder, slow) !== true) return
    const error = Object.assign(new Error(`${folder} can't be reached now`), { code: 'EPLACEGONE' })
    throw this.knownOut(folder, false) === true ? error : Object.assign(error, { unusable: true })
  }

  /** The file's text, null when there is none yet, or undefined when that is unknown for now. */
  readIndexSync(path: string, slow = true): string | null | undefined {
    if (this.leftAlone(path)) return undefined
    const folder = dirname(path)
    if (this.knownOut(folder, slow) === true) return this.remember(path, false)
    try {
      const text = readFileSync(path, 'utf8')
      this.unreadable.delete(path)
      return text
    } catch (error) {
      const reachable = this.knownOut(folder, slow) !== true && folderReachableSync(folder)
      if (!reachable || errorCode(error) !== 'ENOENT') return this.remember(path, reachable)
      this.unreadable.delete(path)
      return null
    }
  }

  private remember(path: string, held: boolean): undefined {
    this.unreadable.set(path, { generation: this.generation, at: this.clock.monotonic(), held })
  }

  private leftAlone(path: string): boolean {
    const memo = this.unreadable.get(path)
    if (!memo || memo.generation !== this.generation) return false
    const age = this.clock.monotonic() - memo.at
    if (memo.held) return age < HELD_UNREADABLE_MS
    // A watcher will tell when the folder is back.
    return this.folders.size > 0 || age < UNWATCHED_UNREADABLE_MS
  }
}

/** Whether the nearest part of the path that exists is a folder, and not a link that leads nowhere. */
export function folderReachableSync(folder: string): boolean {
  const missing = { throwIfNoEntry: false } as const
  try {
    for (let path = resolve(folder); ; path = dirname(path)) {
      const found = lstatSync(path, missing)
      if (found?.isSymbolicLink()) return statSync(path, missing)?.isDirectory() === true
      if (found) return found.isDirectory()
      if (path === dirname(path)) return false
    }
  } catch {
    return false
  }
}
