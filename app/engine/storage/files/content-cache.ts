// The storage folder's files, each named by its content. A project's copy may be a hard link to one:
// when the person edits that copy in place, the cached file changes with it and is no longer valid.
import { mkdir, rename } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { SHA256_RE } from '@vantoro/core'
import type { FileRef, Logger } from '@vantoro/core'
import { samePath, sha256Hex } from '../../live/index.ts'
import type { FileHashes } from './file-hashes.ts'
import type { FileUses } from './file-uses.ts'

const LONGEST_EXTENSION = 10
/** Windows drops a dot at the end, and ".part" is what a file has until it is whole. */
const UNFIT = /^\.(?:part)?$/i
const CACHED_NAME = /^([0-9a-f]{64})(?:\.[.A-Za-z0-9]*)?$/

/** Where a shared file lies in the storage folder. Nothing of the name but its extension gets there. */
export function cachePath(folder: string, { sha256, name }: FileRef): string {
  // What isn't a hash gets a name of the same form that no file can have.
  const hash = SHA256_RE.test(sha256) ? sha256 : `x${sha256Hex(sha256).slice(1)}`
  return join(folder, hash.slice(0, 2), hash + extensionOf(name))
}

function extensionOf(name: string): string {
  const dot = name.lastIndexOf('.')
  if (dot < 0) return ''
  const extension = name.slice(dot).replace(/[^.A-Za-z0-9]/g, '')
  return UNFIT.test(extension) ? '' : extension.slice(0, LONGEST_EXTENSION)
}

export class ContentCache {
  private readonly folder: string
  private readonly hashes: FileHashes
  private readonly uses: FileUses | undefined
  private readonly log: Logger
  private readonly platform: NodeJS.Platform

  constructor(
    folder: string,
    hashes: FileHashes,
    uses: FileUses | undefined,
    log: Logger,
    platform: NodeJS.Platform,
  ) {
    this.platform = platform
    this.folder = folder
    this.hashes = hashes
    this.uses = uses
    this.log = log
  }

  pathOf(ref: FileRef): string {
    return cachePath(this.folder, ref)
  }

  /** The content after which a file of the cache is named; null for any other path. */
  hashOf(path: string): string | null {
    const [, sha256] = CACHED_NAME.exec(basename(path)) ?? []
    if (!sha256) return null
    return samePath(dirname(path), join(this.folder, sha256.slice(0, 2)), this.platform)
      ? sha256
      : null
  }

  /** Its path, when it is there and unchanged. */
  async find(ref: FileRef): Promise<string | null> {
    const path = this.pathOf(ref)
    const isHeld = (await this.hashes.firstThatHolds([path], ref)) !== null
    const content = isHeld ? ref.sha256 : await this.hashes.contentOf(path)
    if (content === ref.sha256) {
      this.touch(ref)
      return path
    }
    if (content !== null) await this.setAside(path, content)
    return null
  }

  touch(ref: FileRef): void {
    this.uses?.touch(this.pathOf(ref))
  }

  /** It may be the only copy of what the person made of it: it stays, under the name that it has now. */
  private async setAside(path: string, sha256: string): Promise<void> {
    const kept = this.pathOf({ sha256, name: basename(path), size: 0 })
    const changed = 'a cached file was changed in place; fetching it again'
    this.log.warn(changed, { path, kept })
    try {
      await mkdir(dirname(kept), { recursive: true })
      await rename(path, kept)
    } catch (error) {
      // A download replaces it once nothing holds it any more.
      this.log.debug('a changed cached file could not be renamed', { path, error: String(error) })
    }
  }
}
