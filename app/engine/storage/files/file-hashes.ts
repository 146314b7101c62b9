// What local files hold. A file is hashed once and remembered with its size and modification time; it
// counts as changed when either differs. For the storage folder's files that outlasts the session.
import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import type { FileRef, Pauses } from '@vantoro/core'
import { sameStamp } from '../../live/index.ts'
import type { Computer, FileStamp } from '../../live/index.ts'
import { statFile } from './stat-file.ts'
import type { FileUses } from './file-uses.ts'
import type { HeldTakes } from './held-takes.ts'
import { Limiter } from './limiter.ts'
import { lockedFile } from './retry-policy.ts'

const MOST_LOOKS = 2
/** Each opens its file: all of a Set's samples at once would exceed the limit of open files. */
const MOST_SHARES = 8
/** Of the file systems of memory sticks. */
const COARSEST_TIME_MS = 2000

/** A file that nobody writes to any more, ready to be sent. */
export interface SettledFile {
  path: string
  ref: FileRef
  /** Where its bytes are: the file itself or, while Live holds that, a copy. */
  source: string
  /** The file's own, as it was read. */
  stamp: FileStamp
  /** Removes the copy, if it is one. */
  release: () => Promise<void>
}

export type HashFile = (path: string, size: number) => Promise<string>

interface KnownFile {
  stamp: FileStamp
  sha256: string
  /** When the file was last found to be as it was read. */
  lookedAt: number
}

export interface FileHashesOptions {
  computer: Pick<Computer, 'clock' | 'folders' | 'platform'>
  /** Waits that only the session's end cuts short. */
  pauses: Pauses
  settleMs: number
  /** How long a look at a file stands. */
  lookStandsMs: number
  hash: HashFile
  takes: HeldTakes
  uses: FileUses | undefined
}

/** The storage folder names its files so. */
const isNamedAfter = (path: string, sha256: string): boolean => basename(path).startsWith(sha256)

export class FileHashes {
  private readonly options: FileHashesOptions
  private readonly known = new Map<string, KnownFile>()
  private readonly looks = new Limiter(MOST_LOOKS)
  private readonly shares = new Limiter(MOST_SHARES)

  constructor(options: FileHashesOptions) {
    this.options = options
  }

  /** Whether the path holds the content, as far as that is known without reading the file. */
  holds(path: string, ref: FileRef): boolean {
    const { computer, lookStandsMs } = this.options
    const known = this.known.get(path)
    // All of a Set's samples are asked for at once when they have just come.
    if (known && computer.clock.monotonic() - known.lookedAt < lookStandsMs)
      return known.sha256 === ref.sha256 && !computer.folders.folderKnownOut(dirname(path))
    const now = statFile(path, computer.folders)
    return now !== null && this.isUnchanged(path, now, ref)
  }

  /** The first of the paths that holds the content; reads the files of which that isn't known. */
  async firstThatHolds(paths: string[], ref: FileRef): Promise<string | null> {
    for (const path of paths) {
      const now = await this.statUnlessOut(path)
      if (!now) continue
      if (this.isUnchanged(path, now, ref)) return path
      if (now.size === ref.size && (await this.contentOf(path)) === ref.sha256) return path
    }
    return null
  }

  async isAsRead({ path, stamp }: Pick<SettledFile, 'path' | 'stamp'>): Promise<boolean> {
    const now = await this.statUnlessOut(path)
    return now !== null && sameStamp(stamp, now)
  }

  async statUnlessOut(path: string): Promise<Stats | null> {
    if (this.options.computer.folders.folderKnownOut(dirname(path))) return null
    const now = await stat(path).catch(() => null)
    return now?.isFile() ? now : null
  }

  private isUnchanged(path: string, now: Stats, ref: FileRef): boolean {
    const known = this.known.get(path)
    const isKnown = known !== undefined && sameStamp(known.stamp, now)
    const isSame = isKnown ? known.sha256 === ref.sha256 : this.isAsStored(path, now, ref)
    if (isSame) this.know(path, now, ref.sha256)
    return isSame
  }

  private isAsStored(path: string, now: Stats, ref: FileRef): boolean {
    const isOurs = isNamedAfter(path, ref.sha256)
    const stored = this.options.uses?.storedStamp(ref.sha256)
    // Written before such records were kept, and never linked into a project, where it could be edited.
    if (!stored) return isOurs && now.nlink === 1 && now.size === ref.size && !this.known.has(path)
    if (stored.ino === now.ino) return sameStamp(stored, now)
    // The storage folder was moved, which keeps the times as exactly as the drive can.
    const isAsOld = Math.abs(stored.mtimeMs - now.mtimeMs) <= COARSEST_TIME_MS
    return isOurs && isAsOld && stored.size === now.size
  }

  /** The file's SHA-256 when it was read before and hasn't changed since. */
  knownContent(path: string): string | null {
    const known = this.known.get(path)
    const now = known && statFile(path, this.options.computer.folders)
    return now && sameStamp(known.stamp, now) ? known.sha256 : null
  }

  /** What the file held when it was last read, though it may be gone by now. */
  lastContent(path: string): string | null {
    return this.known.get(path)?.sha256 ?? null
  }

  /** The time of the file that held this content, if it was read. Asks no disk. */
  writtenAt(path: string, sha256: string): number | undefined {
    const known = this.known.get(path)
    return known?.sha256 === sha256 ? known.stamp.mtimeMs : undefined
  }

  /** Whether the file is there with another size, or another time if one is given. */
  async isRewritten(path: string, size: number, writtenAt?: number): Promise<boolean> {
    const now = await this.statUnlessOut(path)
    return now !== null && !sameStamp(now, { size, mtimeMs: writtenAt ?? now.mtimeMs })
  }

  /** Hashes the file unless its content is known; null when it can't be read or changes meanwhile. */
  async contentOf(path: string): Promise<string | null> {
    try {
      if (this.options.computer.folders.folderKnownOut(dirname(path))) return null
      const { size } = await stat(path)
      return await this.looks.run(size, async () => {
        const stamp = await stat(path)
        const known = this.known.get(path)
        if (known && sameStamp(known.stamp, stamp)) return known.sha256
        const sha256 = await this.options.hash(path, stamp.size)
        if (!sameStamp(stamp, await stat(path))) return null
        this.remember(path, stamp, sha256)
        return sha256
      })
    } catch {
      return null
    }
  }

  remember(path: string, stamp: FileStamp & { ino?: number }, sha256: string): void {
    this.know(path, stamp, sha256)
    if (isNamedAfter(path, sha256)) this.options.uses?.setStored(sha256, stamp)
  }

  private know(path: string, { mtimeMs, size }: FileStamp, sha256: string): void {
    const lookedAt = this.options.computer.clock.monotonic()
    this.known.set(path, { stamp: { mtimeMs, size }, sha256, lookedAt })
  }

  forget(path: string): void {
    this.known.delete(path)
  }

  /** Null while the file is still being written; fails with the system's error when it can't be read. */
  async readSettled(path: string): Promise<SettledFile | null> {
    const { computer, pauses, settleMs } = this.options
    const stamp = await stat(path)
    if (computer.clock.now() - stamp.mtimeMs < settleMs) {
      await pauses.wait(settleMs)
      if (!sameStamp(stamp, await stat(path))) return null
    }
    const file = await this.read(path, stamp)
    if (await hasChanged(file)) {
      await file.release()
      return null
    }
    if (file.source === path) this.remember(path, stamp, file.ref.sha256)
    return file
  }

  private async read(path: string, stamp: FileStamp): Promise<SettledFile> {
    const name = basename(path)
    const hash = (file: string, size: number): Promise<string> =>
      this.shares.run(size, () => this.options.hash(file, size))
    try {
      const known = this.known.get(path)
      const isKnown = known && sameStamp(known.stamp, stamp)
      const sha256 = isKnown ? known.sha256 : await hash(path, stamp.size)
      const ref = { sha256, name, size: stamp.size }
      return { path, ref, source: path, stamp, release: async () => {} }
    } catch (error) {
      if (!lockedFile(error, this.options.computer.platform)) throw error
      const copy = await this.options.takes.borrow(path, stamp.size, error)
      try {
        const ref = { sha256: await hash(copy.path, copy.size), name, size: copy.size }
        return { path, ref, source: copy.path, stamp, release: copy.release }
      } catch (unreadable) {
        await copy.release()
        throw unreadable
      }
    }
  }
}

/** Whether the file is there and no longer as it was read. */
export async function hasChanged({ path, stamp }: SettledFile): Promise<boolean> {
  const now = await stat(path).catch(() => null)
  return now !== null && !sameStamp(now, stamp)
}
