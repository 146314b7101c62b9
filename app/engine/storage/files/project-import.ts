// A Set must find its samples inside its own project: a shared file gets a copy there, under the name
// that it had. A hard link needs no space; where the system has none, the bytes are copied.
import { constants } from 'node:fs'
import { copyFile, link, mkdir, open, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { Queue } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import {
  fileExists,
  readWhileHeld,
  removeWhenFree,
  renameWithRetry,
  sha256Hex,
  untilReadable,
} from '../../live/index.ts'
import type { Computer, FileStamp } from '../../live/index.ts'
import { folderTakes } from '../../setup/index.ts'
import { PlaceGoneError } from '../place/index.ts'
import type { ContentCache } from './content-cache.ts'
import { diskFull } from './downloads.ts'
import type { FileHashes } from './file-hashes.ts'
import { freeName, projectFileName } from './file-names.ts'
import type { FileUses } from './file-uses.ts'
import { IMPORT_DIR } from './project-copies.ts'
import type { ProjectCopies } from './project-copies.ts'
import { SingleFlight } from './single-flight.ts'
import { statFile } from './stat-file.ts'
import type { TransferContext } from './transfer-context.ts'

export interface ProjectImportOptions {
  context: TransferContext
  computer: Pick<Computer, 'clock' | 'folders' | 'hostName' | 'platform'>
  cache: ContentCache
  copies: ProjectCopies
  hashes: FileHashes
  uses: FileUses | undefined
}

/** The names reserved by imports in progress, in any session. */
const claimed = new Set<string>()
/** Most file systems treat names as equal that differ only in case or Unicode normalisation. */
const claimOf = (path: string): string => path.normalize().toLowerCase()

/** One name is chosen at a time. */
const naming = new Queue()

/** What a copy left unfinished beside the name is written over: nobody else would ever remove it. */
async function isTaken(path: string, files: string[]): Promise<boolean> {
  const exists = await fileExists(path)
  if (exists) files.push(path)
  return exists || claimed.has(claimOf(path))
}

export class ProjectImport {
  private readonly options: ProjectImportOptions
  /** Projects that take no files of this app: their Sets play the storage folder's. */
  private readonly closed = new Set<string>()
  private readonly looks = new SingleFlight()

  constructor(options: ProjectImportOptions) {
    this.options = options
  }

  isClosed(project: string): boolean {
    return this.closed.has(project)
  }

  /**
   * Whether a copy failed because macOS denies the app that folder, its drive is read-only, or the project
   * was renamed, moved or deleted.
   */
  refuses(project: string, failure: unknown): Promise<boolean> {
    const { computer, context } = this.options
    // A Set's samples fail together, and one look answers for all.
    return this.looks.run(project, async () => {
      const isThere = await fileExists(project)
      const isClosed = isThere
        ? (await folderTakes(join(project, IMPORT_DIR), 0, computer)) === 'folder'
        : // A drive that is only away comes back with the project.
          await fileExists(dirname(project))
      if (!isClosed) return false
      this.closed.add(project)
      context.log.warn("the project takes no files: its Set plays the storage folder's", {
        project,
        isThere,
        error: String(failure),
      })
      return true
    })
  }

  /** Puts a copy of the content, which `source` holds, into the project. */
  async put(ref: FileRef, source: string, project: string): Promise<string> {
    const { computer, context, hashes } = this.options
    const { storage } = context
    if (storage.isOut(source)) await storage.untilUsable(ref, source)
    const folder = join(project, IMPORT_DIR)
    // A project that was renamed must not begin anew at its old place.
    await stat(project)
    await mkdir(folder, { recursive: true })
    for (let name = projectFileName(ref.name, folder, computer.platform); ;) {
      const namesakes: string[] = []
      const path = await naming.run(async () => {
        const free = await freeName(folder, name, ref.sha256, (taken) => isTaken(taken, namesakes))
        claimed.add(claimOf(free))
        return free
      })
      try {
        // An engine that ended early may not have recorded all its copies.
        const there = await hashes.firstThatHolds(namesakes, ref)
        if (there) return await this.note(ref, there, await stat(there))
        const stamp = (await this.link(ref, source, path)) ?? (await this.copy(ref, source, path))
        if (stamp) return await this.note(ref, path, stamp)
      } finally {
        claimed.delete(claimOf(path))
      }
      // The person has saved a file of that name meanwhile.
      name = basename(path)
    }
  }

  private async note({ sha256 }: FileRef, path: string, stamp: FileStamp): Promise<string> {
    const { copies, hashes } = this.options
    hashes.remember(path, stamp, sha256)
    await copies.add(sha256, path)
    return path
  }

  /** Only with a record on disk of how the file was: else an edit of the copy would pass for the content. */
  private async link(ref: FileRef, source: string, path: string): Promise<FileStamp | null> {
    const { cache, computer, context, hashes, uses } = this.options
    const isStored = uses && source === cache.pathOf(ref) && hashes.holds(source, ref)
    const stamp = isStored ? statFile(source, computer.folders) : null
    // One project's alone: an edit of its sample in place must not reach another song.
    if (stamp?.nlink !== 1) return null
    try {
      await uses?.flush()
      await link(source, path)
    } catch {
      return null
    }
    context.log.debug('linked a sample into the project', { path })
    return stamp
  }

  /** Null when the name is taken by now. */
  private async copy(ref: FileRef, source: string, path: string): Promise<FileStamp | null> {
    const { log, storage, retryPolicy } = this.options.context
    const { gate, leaving: signal } = storage
    const { name, sha256, size } = ref
    for (let full = 0; ;) {
      const options = { signal, name, ...(full > 0 && { full }) }
      const grant = await gate?.whenFits(dirname(path), size, 'set', options)
      try {
        return await this.copyOnce(ref, source, path)
      } catch (failure) {
        const error = await storage.explain(failure, source)
        const waits = gate !== undefined && !retryPolicy.stopped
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

  private async copyOnce(ref: FileRef, source: string, path: string): Promise<FileStamp | null> {
    const { computer, context, hashes } = this.options
    // Two computers may work in one project on a server: neither writes into the other's file.
    const part = `${path}.${sha256Hex(computer.hostName).slice(0, 8)}.part`
    try {
      if (await fileExists(path)) return null
      await untilReadable(source, context)
      await copyFile(source, part, constants.COPYFILE_FICLONE)
      await flush(part, context)
      if (!(await hashes.firstThatHolds([source], ref)))
        throw new Error('the file changed while it was copied')
      if (await fileExists(path)) return null
      await renameWithRetry(part, path, context)
      context.log.debug('copied a sample into the project', { path })
      return await stat(path)
    } finally {
      await removeWhenFree(part, context)
    }
  }
}

/** A power cut must not leave an empty file under the name that the Set plays. */
async function flush(path: string, timed: Pick<TransferContext, 'clock'>): Promise<void> {
  const file = await readWhileHeld(() => open(path, 'r+'), timed)
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}
