// Watches the folders in which a plug-in missed its files, and has it checked again when one appears.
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
function nearestFolders(paths: readonly string[], max = MAX_WATCHED): string[] {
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
function missedPaths({ result }: ContentEntry): string[] {
  const { absentPaths = [], refused = [] }: Partial<ContentResult> = result?.content ?? {}
  const forbidden = new Set(
    refused.map(({ path }) => path).filter((path) => /^[\\/]{2}/.test(path)),
  )
  return absentPaths.filter((path) => !forbidden.has(path))
}

interface Watch {
  key: string
  stops: Cancel[]
  /** The missed paths that existed at the last look. */
  here: ReadonlySet<string>
}

export class FolderWatches {
  private readonly scope: ContentScope
  private readonly watchFolder: WatchFolder
  private readonly watched = new Map<ContentEntry, Watch>()
  private readonly rechecks: KeyedTimers<ContentEntry>

  constructor(scope: ContentScope, watchFolder = defaultWatch) {
    this.scope = scope
    this.watchFolder = watchFolder
    this.rechecks = new KeyedTimers(scope.ctx.clock)
  }

  watchAbsent(entry: ContentEntry): void {
    const folders = nearestFolders(missedPaths(entry))
    const key = folders.join('|')
    const before = this.watched.get(entry)
    if (before?.key === key) return
    for (const stop of before?.stops ?? []) stop()
    const stops = folders.flatMap(
      (folder) => this.watchFolder(folder, () => this.lookSoon(entry)) ?? [],
    )
    this.watched.set(entry, { key, stops, here: before?.here ?? new Set() })
    // The files may have come before the watch.
    this.lookSoon(entry)
  }

  unwatch(entry: ContentEntry): void {
    for (const stop of this.watched.get(entry)?.stops ?? []) stop()
    this.watched.delete(entry)
    this.rechecks.cancel(entry)
  }

  stop(): void {
    for (const entry of this.watched.keys()) this.unwatch(entry)
  }

  private lookSoon(entry: ContentEntry): void {
    if (this.watched.has(entry))
      this.rechecks.set(entry, this.scope.settings.watchMs, () => this.look(entry))
  }

  /** Many plug-ins write a log or their settings there whenever they load: that alone is no reason. */
  private look(entry: ContentEntry): void {
    const { ctx, loop } = this.scope
    const watch = this.watched.get(entry)
    if (!watch) return
    const here = new Set(missedPaths(entry).filter((path) => existsSync(path)))
    const [path] = here.difference(watch.here)
    watch.here = here
    // A nearer folder may have appeared.
    if (path === undefined) return this.watchAbsent(entry)
    ctx.log.info('a file appeared where a plug-in looked for its content: it is checked again', {
      device: entry.id,
      path,
    })
    entry.force = true
    loop.schedule(0)
  }
}
