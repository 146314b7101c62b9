// A manager's "out" folder: each file written for sharing has a folder of its own there, which goes
// once it is uploaded.
import { copyFile, mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { DAY_MS, messageOf } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import type { ShareAbout, Wanted } from '../../context/index.ts'
import { removeShareCopy } from '../../live/index.ts'
import { normPath, owedPaths, wroteWhole } from '../../storage/index.ts'
import { announce } from './announce.ts'
import type { Announcement } from './announce.ts'
import { datedEntries, removeNow } from './disk.ts'
import type { ManagerContext, SessionFiles } from './manager-parts.ts'

export class ShareCopies {
  readonly folder: string
  private readonly ctx: ManagerContext
  private readonly separator: string

  /** The storage folder knows its own by their names: 12 hex digits, or 8, a "-" and 3. */
  constructor(ctx: ManagerContext, folder: string, separator: '-' | '' = '-') {
    this.ctx = ctx
    this.folder = folder
    this.separator = separator
  }

  /** Removes what earlier runs left, but for what a session still has to upload. */
  async tidy(keepMs = DAY_MS): Promise<void> {
    const { computer, clock, log } = this.ctx
    const { dataDir, platform, folders } = computer
    if (folders.folderKnownOut(this.folder)) return
    const old = datedEntries(this.folder).filter(({ mtimeMs }) => mtimeMs < clock.now() - keepMs)
    if (old.length === 0) return
    try {
      const owed = new Set(Array.from(await owedPaths(dataDir, platform), dirname))
      for (const { path } of old) if (!owed.has(normPath(path, platform))) removeNow(path)
    } catch (error) {
      log.warn("what may still have to be uploaded can't be read, so all of it stays", {
        error: messageOf(error),
      })
    }
  }

  /** Writes the data, or copies the file at a path, and returns the copy's path. */
  async write(name: string, content: Uint8Array | { from: string }): Promise<string> {
    const { computer, clock } = this.ctx
    computer.folders.assertFolderKnownIn(this.folder)
    const hex = computer.randomBytes(6).toString('hex')
    const id = `${hex.slice(0, 8)}${this.separator}${hex.slice(8)}`.slice(0, 12)
    const path = join(this.folder, id, name)
    try {
      await mkdir(dirname(path), { recursive: true })
      await ('from' in content ? copyFile(content.from, path) : writeFile(path, content))
      await wroteWhole(path, clock)
      return path
    } catch (error) {
      this.remove(path)
      throw error
    }
  }

  announce(files: SessionFiles, path: string, wanted: Wanted, about: ShareAbout): Announcement {
    const announcement = announce(files, path, wanted, this.ctx.folder, about)
    const remove = (): void => this.remove(path)
    const uploaded = async (ref: FileRef | null): Promise<void> => {
      // It is looked at once more, for what the sound needs or to undo what is inside a rack.
      if (ref && (about.kind === 'sound' || about.kind === 'preset'))
        await files.adopt(ref, path).catch(() => {})
      remove()
    }
    announcement.done.then(uploaded, () => {
      // While the relay lacks it, nothing but this copy may hold it.
      const keep = ({ sha256 }: FileRef): void => this.ctx.folder.whenSettled(sha256, remove)
      announcement.announced.then(keep, remove)
    })
    return announcement
  }

  private remove(path: string): void {
    removeShareCopy(dirname(path), this.ctx.log, this.ctx.computer.folders)
  }
}
