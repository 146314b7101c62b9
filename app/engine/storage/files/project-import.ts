// A Set must find its samples inside its own project: a shared file gets a copy there, under the name
// that it had. A hard link needs no room; where the system has none, the bytes are copied.
import { constants, existsSync } from 'node:fs'
import { copyFile, link, mkdir, open, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { FileRef } from '@vantoro/core'
import { renameWithRetry } from '../../live/index.ts'
import { PlaceGoneError } from '../place/index.ts'
import type { ContentCache } from './content-cache.ts'
import { diskFull } from './downloads.ts'
import type { FileHashes } from './file-hashes.ts'
import { freeName, isTaken, safeFileName, sameFileThere } from './file-names.ts'
import type { FileUses } from './file-uses.ts'
import { IMPORT_DIR } from './project-copies.ts'
import type { ProjectCopies } from './project-copies.ts'
import type { TransferContext } from './transfer-context.ts'

export interface ProjectImportOptions {
  context: TransferContext
  cache: ContentCache
  copies: ProjectCopies
  hashes: FileHashes
  uses: FileUses | undefined
}

export class ProjectImport {
  private readonly options: ProjectImportOptions
  /** Names given to files that aren't there yet. */
  private readonly claimed = new Set<string>()

  constructor(options: ProjectImportOptions) {
    this.options = options
  }

  /** Puts a copy of the content, which `source` holds, into the project. */
  async put(ref: FileRef, source: string, project: string): Promise<string> {
    const { storage } = this.options.context
    if (storage.isOut(source)) await storage.untilUsable(ref, source)
    const folder = join(project, IMPORT_DIR)
    await mkdir(folder, { recursive: true })
    const name = safeFileName(ref.name)
    const there = await sameFileThere(folder, name, ref)
    if (there) return this.note(ref, there)

    const isClaimed = (path: string): boolean => this.claimed.has(path) || isTaken(path)
    const path = freeName(folder, name, ref.sha256, isClaimed)
    this.claimed.add(path)
    try {
      const linked = await this.link(ref, source, path)
      const { log } = this.options.context
      const copy = linked ? path : await this.copy(ref, source, path)
      log.debug(`${linked ? 'linked' : 'copied'} a sample into the project`, { name, path: copy })
      return await this.note(ref, copy)
    } finally {
      this.claimed.delete(path)
    }
  }

  private async note(ref: FileRef, path: string): Promise<string> {
    const { copies, hashes } = this.options
    hashes.remember(path, await stat(path), ref.sha256)
    await copies.add(ref.sha256, path)
    return path
  }

  /** Only with an index that remembers it: else an edit of the copy would pass for the content. */
  private async link(ref: FileRef, source: string, path: string): Promise<boolean> {
    const { cache, uses } = this.options
    const stamp = uses && source === cache.pathOf(ref) ? cache.look(ref) : null
    if (!stamp) return false
    try {
      // As the file was when it was last known to be right.
      uses?.setLinked(ref.sha256, stamp)
      await link(source, path)
      return true
    } catch {
      return false
    }
  }

  private async copy(ref: FileRef, source: string, path: string): Promise<string> {
    const { log, storage, tries } = this.options.context
    const { gate, leaving: signal } = storage
    const { name, sha256, size } = ref
    for (let full = 0; ;) {
      const options = { signal, name, ...(full > 0 && { full }) }
      const grant = await gate?.whenFits(dirname(path), size, 'set', options)
      try {
        return await this.copyOnce(ref, source, path)
      } catch (failure) {
        const error = storage.explain(failure, source)
        const waits = gate !== undefined && !tries.stopped
        if (waits && error instanceof PlaceGoneError) {
          await storage.untilUsable(ref, source)
          full = 0
        } else if (waits && diskFull(error)) {
          full++
          const again =
            "the disk filled up during a project's copy: it waits for room, then copies again"
          log.warn(again, { name, sha256 })
        } else throw error
      } finally {
        grant?.release()
      }
    }
  }

  private async copyOnce({ sha256 }: FileRef, source: string, path: string): Promise<string> {
    const part = `${path}.part`
    try {
      await copyFile(source, part, constants.COPYFILE_FICLONE)
      await flush(part)
      // The person may have saved a file of that name meanwhile.
      const free = existsSync(path) ? freeName(dirname(path), basename(path), sha256) : path
      await renameWithRetry(part, free)
      return free
    } catch (error) {
      await rm(part, { force: true }).catch(() => {})
      throw error
    }
  }
}

/** A power cut must not leave an empty file under the name that the Set plays. */
async function flush(path: string): Promise<void> {
  const file = await open(path, 'r+')
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}
