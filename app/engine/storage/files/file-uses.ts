// When each file of the storage folder was last used, and which cached files share their data with a
// project's copy. It lies beside the settings, not in the folder it is about, so that it stays put when
// that folder moves to another drive.
import { relative } from 'node:path'
import { SHA256_RE, fieldsOf, isPlainObject, noopLogger, systemClock } from '@vantoro/core'
import type { Cancel, Clock, Logger } from '@vantoro/core'
import { readRecordSync, replaceFile } from '../../live/index.ts'

export const MAX_FILE_USES = 50_000
const FLUSH_MS = 30_000

/** A cached file as it was when a project's copy became a hard link to it. */
export interface LinkStamp {
  size: number
  mtimeMs: number
  ino?: number
}

export interface FileUsesOptions {
  clock?: Clock
  flushMs?: number
  log?: Logger
}

export class FileUses {
  private readonly path: string
  private readonly folder: () => string
  private readonly clock: Clock
  private readonly flushMs: number
  private readonly log: Logger
  private used = new Map<string, number>()
  private linked = new Map<string, LinkStamp>()
  private loaded = false
  private dirty = false
  private stopTimer: Cancel | null = null
  private writes: Promise<void> = Promise.resolve()

  /** `folder` returns the storage folder as the app names it, which may be a link to where it lies. */
  constructor(
    path: string,
    folder: () => string,
    { clock = systemClock, flushMs = FLUSH_MS, log = noopLogger }: FileUsesOptions = {},
  ) {
    this.path = path
    this.folder = folder
    this.clock = clock
    this.flushMs = flushMs
    this.log = log
  }

  touch(path: string): void {
    this.load()
    const key = this.keyOf(path)
    if (key === null) return
    this.used.set(key, this.clock.now())
    this.changed()
  }

  usedAt(path: string): number | null {
    this.load()
    const key = this.keyOf(path)
    return key === null ? null : (this.used.get(key) ?? null)
  }

  forget(path: string): void {
    this.load()
    const key = this.keyOf(path)
    if (key !== null && this.used.delete(key)) this.changed()
  }

  setLinked(sha256: string, { size, mtimeMs, ino }: LinkStamp): void {
    this.load()
    this.linked.set(sha256, { size, mtimeMs, ...(ino !== undefined && { ino }) })
    this.changed()
  }

  linkedStamp(sha256: string): LinkStamp | undefined {
    this.load()
    return this.linked.get(sha256)
  }

  /** Resolves when every write begun so far has ended; never fails. */
  flush(): Promise<void> {
    this.stopTimer?.()
    this.stopTimer = null
    if (!this.dirty) return this.writes
    this.dirty = false
    this.forgetOldest()
    const { used, linked } = this
    const index = { v: 1, used: Object.fromEntries(used), linked: Object.fromEntries(linked) }
    const text = JSON.stringify(index)
    this.writes = this.writes.then(() => this.write(text))
    return this.writes
  }

  private async write(text: string): Promise<void> {
    try {
      await replaceFile(this.path, text, undefined, { clock: this.clock })
    } catch (error) {
      this.dirty = true
      this.log.debug("the index of cached files' uses couldn't be saved", { error: String(error) })
    }
  }

  private forgetOldest(): void {
    if (this.used.size <= MAX_FILE_USES) return
    const newestFirst = [...this.used].toSorted(([, a], [, b]) => b - a)
    this.used = new Map(newestFirst.slice(0, MAX_FILE_USES))
  }

  private changed(): void {
    this.dirty = true
    this.stopTimer ??= this.clock.after(this.flushMs, () => void this.flush(), true)
  }

  /** Null for the storage folder itself and for whatever lies outside it. */
  private keyOf(path: string): string | null {
    const key = relative(this.folder(), path).replaceAll('\\', '/').toLowerCase()
    return key === '' || key.startsWith('..') || /^[a-z]:/.test(key) ? null : key
  }

  private load(): void {
    if (this.loaded) return
    this.loaded = true
    const { used, linked } = readRecordSync(this.path)
    for (const [key, at] of entriesOf(used))
      if (Number.isFinite(at)) this.used.set(key, at as number)
    for (const [sha256, value] of entriesOf(linked)) {
      const stamp = linkStamp(value)
      if (SHA256_RE.test(sha256) && stamp) this.linked.set(sha256, stamp)
    }
  }
}

const entriesOf = (value: unknown): [string, unknown][] => Object.entries(fieldsOf(value))

function linkStamp(value: unknown): LinkStamp | null {
  if (!isPlainObject(value)) return null
  const { size, mtimeMs, ino } = value
  if (typeof size !== 'number' || typeof mtimeMs !== 'number') return null
  return { size, mtimeMs, ...(typeof ino === 'number' && { ino }) }
}
