// Where this computer has a shared file already: the person's own, a copy in a project, or the cache.
// A path counts only while it still holds the content.
import type { FileRef } from '@vantoro/core'
import { sameStamp } from '../../live/index.ts'
import type { FileStamp, FolderMemo } from '../../live/index.ts'
import type { ContentCache } from './content-cache.ts'
import type { FileHashes, SettledFile } from './file-hashes.ts'
import { statFile } from './stat-file.ts'
import type { ProjectCopies } from './project-copies.ts'

interface OwnFile {
  path: string
  stamp: FileStamp
}

export class LocalFiles {
  private readonly cache: ContentCache
  private readonly copies: ProjectCopies
  private readonly hashes: FileHashes
  private readonly folders: FolderMemo
  /** The person's own files, by content. */
  private readonly own = new Map<string, OwnFile>()

  constructor(cache: ContentCache, copies: ProjectCopies, hashes: FileHashes, folders: FolderMemo) {
    this.folders = folders
    this.cache = cache
    this.copies = copies
    this.hashes = hashes
  }

  /** Notes what a file of this computer holds. */
  note({ path, ref: { sha256 }, stamp }: SettledFile): void {
    if (this.copyOf(path) === sha256) return
    // Edited in place, a project's copy is one of the new content: else Live would seem to play the old.
    if (this.copies.contentOf(path) !== null) void this.copies.add(sha256, path)
    else this.own.set(sha256, { path, stamp })
  }

  forgetOwn({ sha256 }: FileRef): void {
    this.own.delete(sha256)
  }

  /** The content of which a path of the cache or of a project is a copy. */
  copyOf(path: string): string | null {
    const sha256 = this.cache.hashOf(path)
    if (sha256 === null) return this.copies.contentOf(path)
    const known = this.hashes.knownContent(path)
    return known === null || known === sha256 ? sha256 : null
  }

  /** What is known without reading a file; a copy that would have to be hashed doesn't count. */
  pathOf(ref: FileRef, project?: string | null): string | null {
    const own = this.own.get(ref.sha256)
    const now = own && statFile(own.path, this.folders)
    if (now && (sameStamp(own.stamp, now) || this.hashes.holds(own.path, ref))) return own.path
    if (project) {
      const copies = this.copies.of(ref.sha256, project)
      return copies.find((path) => this.hashes.holds(path, ref)) ?? null
    }
    const path = this.cache.pathOf(ref)
    if (!this.hashes.holds(path, ref)) return null
    this.cache.touch(ref)
    return path
  }

  /** The person's own file or a project's copy, which is read if needed: its time alone may have changed. */
  async find(ref: FileRef, project: string | null): Promise<string | null> {
    const own = this.own.get(ref.sha256)
    if (own && (await this.hashes.isAsRead(own))) return own.path
    const copies = project ? this.copies.of(ref.sha256, project) : []
    return this.hashes.firstThatHolds(own ? [own.path, ...copies] : copies, ref)
  }

  /** Any valid copy to use as a source. */
  async source(ref: FileRef): Promise<string | null> {
    return (
      (await this.cache.find(ref)) ?? this.hashes.firstThatHolds(this.copies.of(ref.sha256), ref)
    )
  }
}
