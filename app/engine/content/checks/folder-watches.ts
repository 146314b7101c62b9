// Watches the folders in which a plug-in missed its files, and has it checked again when one changes.
import { existsSync, watch } from 'node:fs'
import { posix, win32 } from 'node:path'
import type { Cancel } from '@vantoro/core'
import { KeyedTimers } from '../../context/index.ts'
import type { ContentResult } from '../../render/index.ts'
import { isWinPath } from '../sandbox/index.ts'
import type { ContentEntry } from './entries.ts'
import type { ContentScope, WatchFolder } from './options.ts'

const MAX_WATCHED = 16
const MOST_LEVELS = 64

export const defaultWatch: WatchFolder = (folder, changed) => {
  try {
    const watcher = watch(folder, { persistent: false }, changed).on('error', () => {})
    return () => watcher.close()
  } catch {
    return undefined
  }
}

/** For each path the nearest folder that exists, each once. */
export function nearestFolders(paths: readonly string[], max = MAX_WATCHED): string[] {
  const nearest = new Set<string>()
  const asked = new Set<string>()
  for (const path of paths) {
    if (nearest.size >= max) break
    const rules = isWinPath(path) ? win32 : posix
    if (!rules.isAbsolute(path)) continue
    let folder = rules.dirname(path)
    // A library's many files share a few folders, and the root is its own parent.
    for (let level = 0; level <= MOST_LEVELS && !asked.has(folder); level++) {
      asked.add(folder)
      if (existsSync(folder)) nearest.add(folder)
      else folder = rules.dirname(folder)
    }
  }
  return [...nearest]
}

/** Looking at a network path logs in to its server, which a state that was refused it must not bring about. */
function watchablePaths({ absentPaths, refused }: ContentResult): string[] {
  const forbidden = new Set(
    refused.map(({ path }) => path).filter((path) => /^[\\/]{2}/.test(path)),
  )
  return absentPaths.filter((path) => !forbidden.has(path))
}

export class FolderWatches {
  private readonly scope: ContentScope
  private readonly watchFolder: WatchFolder
  private readonly watched = new Map<ContentEntry, { key: string; stops: Cancel[] }>()
  private readonly rechecks: KeyedTimers<ContentEntry>

  constructor(scope: ContentScope, watchFolder = defaultWatch) {
    this.scope = scope
    this.watchFolder = watchFolder
    this.rechecks = new KeyedTimers(scope.ctx.clock)
  }

  watchAbsent(entry: ContentEntry): void {
    const content = entry.result?.content
    const folders = nearestFolders(content ? watchablePaths(content) : [])
    const key = folders.join('|')
    const before = this.watched.get(entry)
    if (before?.key === key) return
    for (const stop of before?.stops ?? []) stop()
    const stops = folders.flatMap(
      (folder) => this.watchFolder(folder, () => this.recheckSoon(entry, folder)) ?? [],
    )
    this.watched.set(entry, { key, stops })
    // A folder has appeared, and its files may have come before the new watch.
    if (before?.key && folders[0] !== undefined) this.recheckSoon(entry, folders[0])
  }

  unwatch(entry: ContentEntry): void {
    for (const stop of this.watched.get(entry)?.stops ?? []) stop()
    this.watched.delete(entry)
    this.rechecks.cancel(entry)
  }

  stop(): void {
    for (const entry of this.watched.keys()) this.unwatch(entry)
  }

  private recheckSoon(entry: ContentEntry, folder: string): void {
    const { ctx, loop, settings } = this.scope
    if (!this.watched.has(entry)) return
    this.rechecks.set(entry, settings.watchMs, () => {
      ctx.log.info('a file appeared where a plug-in looked for its content: it is checked again', {
        device: entry.id,
        folder,
      })
      entry.force = true
      loop.schedule(0)
    })
  }
}
