// When each file of the storage folder was last used, and how it was when it was known to hold its
// content: a project's copy may be a hard link to it, and an edit of that changes both. It lies beside the
// settings, not in the folder it is about, so that it stays put when that folder moves to another drive.
import { relative } from 'node:path'
import { SHA256_RE, fieldsOf, isPlainObject, noopLogger, systemClock } from '@vantoro/core'
import type { Cancel, Clock, Logger } from '@vantoro/core'
import { readRecordSync, replaceFile } from '../../live/index.ts'

export const MAX_FILE_USES = 50_000
const FLUSH_MS = 30_000

/** A file of the storage folder as it was when it was known to hold its content. */
export interface StoredStamp {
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
  private stored = new Map<string, StoredStamp>()
  private loaded = false
  private dirty = false
  private stopTimer: Cancel | null = null
  private writes: Promise<void> = Promise.resolve()
  private nextWrite: Promise<void> | null = null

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

  setStored(sha256: string, { size, mtimeMs, ino }: StoredStamp): void {
    this.load()
    this.stored.set(sha256, { size, mtimeMs, ...(ino !== undefined && { ino }) })
    this.changed()
  }

  storedStamp(sha256: string): StoredStamp | undefined {
    this.load()
    return this.stored.get(sha256)
  }

  /** Resolves when every write begun so far has ended; never fails. */
  flush(): Promise<void> {
    this.stopTimer?.()
    this.stopTimer = null
    // All who ask before a write begins share it: a Set's samples come by the thousand.
    if (this.dirty) this.nextWrite ??= this.writes.then(() => this.write())
    if (this.nextWrite) this.writes = this.nextWrite
    return this.writes
  }

  private async write(): Promise<void> {
    this.nextWrite = null
    this.dirty = false
    this.forgetOldest()
    const [used, linked] = [this.used, this.stored].map((entries) => Object.fromEntries(entries))
    const text = JSON.stringify({ v: 1, used, linked })
    try {
      await replaceFile(this.path, text, undefined, { clock: this.clock })
    } catch (error) {
      this.dirty = true
      this.log.debug("the index of cached files' uses couldn't be saved", { error: String(error) })
    }
  }

  private forgetOldest(): void {
    if (this.stored.size > MAX_FILE_USES)
      this.stored = new Map([...this.stored].slice(-MAX_FILE_USES))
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
      const stamp = storedStamp(value)
      if (SHA256_RE.test(sha256) && stamp) this.stored.set(sha256, stamp)
    }
  }
}

const entriesOf = (value: unknown): [string, unknown][] => Object.entries(fieldsOf(value))

function storedStamp(value: unknown): StoredStamp | null {
  if (!isPlainObject(value)) return null
  const { size, mtimeMs, ino } = value
  if (typeof size !== 'number' || typeof mtimeMs !== 'number') return null
  return { size, mtimeMs, ...(typeof ino === 'number' && { ino }) }
}
