// The receiving half: copies the folders of the document's shares into this computer's store, makes
// their drive letter, and has the devices checked again. All that a share says comes from another peer.
import { hash } from 'node:crypto'
import { messageOf } from '@vantoro/core'
import { fileExists, readWhenFree } from '../../live/index.ts'
import { totalSize } from '../../storage/index.ts'
import type { CopyProgress, LibraryShare } from '../checks/index.ts'
import {
  shareArrivedMessage,
  shareCopyingMessage,
  shareDriveTakenMessage,
  shareFetchFailedMessage,
} from '../messages/index.ts'
import { RETRY_MS } from './options.ts'
import type { ShareFiles, ShareScope } from './options.ts'
import { TRUSTED_MS } from './share-drive.ts'
import {
  NOT_A_LIST,
  copyInto,
  faceKey,
  parseShareList,
  sameSize,
  sharesIn,
  storePath,
  topOf,
} from './share-store.ts'
import type { ContentShare, ListedFile, SharedFolder } from './share-store.ts'
import { ShareUploads } from './share-uploads.ts'

const PARALLEL_FILES = 3
const EMPTY_SHA256 = hash('sha256', '')

const sum = (counts: number[]): number => counts.reduce((total, count) => total + count, 0)

const tooBig = (bytes: number): string =>
  `it is more than a share may be (${Math.round(bytes / 2 ** 20)} MB)`

const notBegun = ({ files, bytes }: SharedFolder): CopyProgress => ({
  files: 0,
  total: files,
  bytes: 0,
  totalBytes: bytes,
})

export class ReceivedShares {
  private readonly scope: ShareScope
  private readonly uploads: ShareUploads
  /** Both by `faceKey`. */
  private readonly copying = new Map<string, CopyProgress>()
  private readonly failed = new Map<string, { at: number; why: string }>()
  /** By a list's SHA-256: what its files really add up to. */
  private readonly listedBytes = new Map<string, number>()
  /** By letter: when it was last looked after. */
  private readonly letterKeptAt = new Map<string, number>()

  constructor(scope: ShareScope) {
    this.scope = scope
    this.uploads = new ShareUploads(scope)
  }

  receive(id: string, share: ContentShare): void {
    const { ctx, content, drive, index, limits, notices, files } = this.scope
    const { libs } = share
    if (this.isMine(share)) for (const lib of libs) void this.uploads.complete(lib)
    if (!content.isChecked(id)) return
    if (this.isMine(share)) {
      if (this.takeLetterDue(share)) void drive.ensure(share.drive)
      return
    }
    const bytes = sum(libs.map((lib) => lib.bytes))
    if (bytes > limits.shareBytes) return libs.forEach((lib) => this.fail(lib, tooBig(bytes)))

    const lacking = libs.filter((lib) => !index.held(lib))
    for (const lib of lacking) {
      const key = faceKey(lib.dir)
      const rests = ctx.clock.monotonic() - (this.failed.get(key)?.at ?? -Infinity) < RETRY_MS
      if (files && !rests && !this.copying.has(key)) void this.fetchLib(id, share, lib, files)
    }
    if (lacking.length > 0) return
    // The files may have come in another session, under another letter.
    if (this.takeLetterDue(share)) void this.makeLetter(id, share)
    if (content.statusOf(id) !== 'same') return
    const amount = { files: sum(libs.map((lib) => lib.files)), bytes }
    const text = shareArrivedMessage({ ...this.patchOf(id, share), ...amount })
    const lists = libs.map(({ list }) => list.sha256).join()
    notices.tell(id, `arrived|${lists}`, text, 'plugin_share_info')
  }

  libShare(deviceId: string, share: ContentShare, lib: SharedFolder): LibraryShare {
    const { me, index } = this.scope
    if (this.isMine(share)) return { deviceId, state: 'shared', by: me.name || 'you' }
    const theirs = { deviceId, by: share.name ?? 'a collaborator' }
    const key = faceKey(lib.dir)
    const [progress, failure] = [this.copying.get(key), this.failed.get(key)]
    if (!progress && index.held(lib)) return { ...theirs, state: 'here' }
    if (!progress && failure) return { ...theirs, state: 'cant', why: failure.why }
    return { ...theirs, state: 'copying', progress: { ...(progress ?? notBegun(lib)) } }
  }

  private isMine({ by, name }: ContentShare): boolean {
    const { me } = this.scope
    return by === undefined ? name === me.name : by === me.peer
  }

  /** A pass follows every edit, and each look at a letter that can't be made starts a program. */
  private takeLetterDue({ drive }: ContentShare): boolean {
    const now = this.scope.ctx.clock.monotonic()
    if (now - (this.letterKeptAt.get(drive) ?? -Infinity) < TRUSTED_MS) return false
    this.letterKeptAt.set(drive, now)
    return true
  }

  private patchOf(id: string, { name }: ContentShare) {
    return { who: name ?? 'A collaborator', ...this.scope.notices.patchOf(id) }
  }

  private fail({ dir }: SharedFolder, why: string): void {
    const { ctx, hooks } = this.scope
    const isNew = this.failed.get(faceKey(dir))?.why !== why
    this.failed.set(faceKey(dir), { at: ctx.clock.monotonic(), why })
    if (isNew) hooks.changed?.()
  }

  /** Several devices may have waited for the same folder or letter. */
  private checkAgain(waited: (share: ContentShare) => boolean): void {
    const { ctx, content } = this.scope
    const devices = sharesIn(ctx.client.doc).filter(({ share }) => waited(share))
    if (devices.length > 0) content.checkAgain(devices.map(({ id }) => id))
  }

  /** Answers why it can't be made, and has told the person. */
  private async makeLetter(id: string, share: ContentShare): Promise<string | null> {
    const { drive, index, notices, loop } = this.scope
    const why = await drive.ensure(share.drive)
    if (!loop.started) return why
    if (why) {
      const about = { drive: share.drive, why, noLetters: drive.unavailable() !== null }
      const text = shareDriveTakenMessage({ ...this.patchOf(id, share), ...about })
      notices.tell(id, `drive|${share.drive}`, text, 'plugin_share')
    } else if (index.noteLetter(share.drive)) {
      this.checkAgain(
        ({ drive: letter, libs }) => letter === share.drive && libs.every((lib) => index.held(lib)),
      )
    }
    return why
  }

  /** Never fails. */
  private async fetchLib(
    id: string,
    share: ContentShare,
    lib: SharedFolder,
    files: ShareFiles,
  ): Promise<void> {
    const { ctx, index, notices, hooks, loop } = this.scope
    const [key, patch, progress] = [faceKey(lib.dir), this.patchOf(id, share), notBegun(lib)]
    const fields = { device: id, face: lib.dir }
    this.copying.set(key, progress)
    hooks.changed?.()
    try {
      const noLetter = await this.makeLetter(id, share)
      if (noLetter) return this.fail(lib, noLetter)
      const declared = { files: lib.files, bytes: lib.bytes }
      notices.tell(id, `copying|${lib.list.sha256}`, shareCopyingMessage({ ...patch, ...declared }))

      const listed = await this.readList(share, lib, files)
      Object.assign(progress, { total: listed.length, totalBytes: totalSize(listed) })
      const queue = listed.values()
      const work = async (): Promise<void> => {
        for (const file of queue) {
          await this.fetchFile(lib, file, files)
          progress.files++
          progress.bytes += file.size
          hooks.changed?.()
        }
      }
      await Promise.all(Array.from({ length: PARALLEL_FILES }, work))

      this.failed.delete(key)
      await index.noteHeld([{ ...lib, files: progress.total, bytes: progress.totalBytes }])
      ctx.log.info("copied a share's files into Kestrin's store", {
        ...fields,
        files: listed.length,
      })
      if (loop.started) this.checkAgain(({ libs }) => libs.some(({ dir }) => faceKey(dir) === key))
    } catch (error) {
      if (!loop.started) return
      const why = messageOf(error)
      this.fail(lib, why)
      ctx.log.warn("a share's files couldn't be copied here", { ...fields, error: why })
      notices.tell(
        id,
        `fetch|${lib.list.sha256}`,
        shareFetchFailedMessage({ ...patch, why }),
        'plugin_share',
      )
    } finally {
      this.copying.delete(key)
      hooks.changed?.()
      loop.schedule()
    }
  }

  private async readList(
    share: ContentShare,
    lib: SharedFolder,
    files: ShareFiles,
  ): Promise<ListedFile[]> {
    const { index, limits } = this.scope
    // It is read into memory whole.
    if (lib.list.size === 0 || lib.list.size > limits.fileBytes) throw new Error(NOT_A_LIST)
    const list = parseShareList(
      String(await readWhenFree(await files.fetch(lib.list), this.scope.ctx)),
      limits,
    )
    if (typeof list === 'string') throw new Error(list)
    // The sizes that the share declares are only its sender's word.
    this.listedBytes.set(lib.list.sha256, totalSize(list.files))
    const bytes = sum(
      share.libs.map(
        (each) => this.listedBytes.get(each.list.sha256) ?? index.held(each)?.bytes ?? 0,
      ),
    )
    if (bytes > limits.shareBytes) throw new Error(tooBig(bytes))
    return list.files
  }

  private async fetchFile(
    { dir }: SharedFolder,
    file: ListedFile,
    files: ShareFiles,
  ): Promise<void> {
    const { ctx, store, loop, index } = this.scope
    const { rel, sha256, name, size } = file
    if (!loop.started) throw new Error('no longer wanted')
    const place = storePath(store, dir, rel)
    if (!place) throw new Error(`${rel} would be out of Vantoro's store`)
    if (await sameSize(place, size)) return
    // Songs may play it, also those of other sessions.
    if (index.holdsUnder(topOf(dir)) && (await fileExists(place)))
      throw new Error(`${name} would replace a file of another share`)
    // A download is cut off at its size, unless that is 0.
    if (size === 0 && sha256 !== EMPTY_SHA256) throw new Error(`${name} isn't the size it was`)
    const source = await files.fetch({ sha256, name, size })
    await files.withRoom(place, size, () => copyInto(source, place, size, ctx.computer))
  }
}
