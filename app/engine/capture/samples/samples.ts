// The audio files of clips and of devices such as Simpler. The node's "file" names the content, and the
// file itself travels through the relay.
import { statSync } from 'node:fs'
import { basename } from 'node:path'
import { isFileRef, nodePath } from '@vantoro/core'
import type { DocChange, FileRef, SyncChange } from '@vantoro/core'
import { KeyedTimers, fileHash, mediaMissingMessage, textProp } from '../../context/index.ts'
import type { FailedShare, Problem, SyncContext } from '../../context/index.ts'
import { foldPath, isDeleted } from '../../live/index.ts'
import type { IdMap, LiveNode } from '../../live/index.ts'
import {
  fileToShare,
  isMediaName,
  lockedFile,
  missingFiles,
  shareTrouble,
} from '../../storage/index.ts'
import type { FileSync, TransferTrouble } from '../../storage/index.ts'
import { announce } from '../contents/index.ts'
import type { Announcement } from '../contents/index.ts'
import { EditedSamples } from './edited-samples.ts'
import { SampleDownloads, troubleSentence } from './sample-downloads.ts'
import type { DownloadHooks } from './sample-downloads.ts'
import { SessionFiles } from './session-files.ts'
import type { SessionFilesHooks } from './session-files.ts'

const OFFLINE_SETTLE_MS = 4000
const NOT_MEDIA = {
  kind: 'refused',
  text: 'its name lacks the ending of a sound or video, such as ".wav"',
} as const
/** The pass after a failed share waits this many of the transfer's first retry delays. */
const PROVIDE_AFTER = 4

export interface SamplesHooks
  extends DownloadHooks, Partial<Pick<SessionFilesHooks, 'isUpToDate'>> {
  /** The run has started and not stopped. */
  active: () => boolean
  /** Live never finished the take: what that had covered comes back. */
  takeLost?: (docId: string) => void
}

export class Samples {
  readonly ofSession: SessionFiles

  private readonly ctx: SyncContext
  private readonly files: FileSync | undefined
  private readonly hooks: SamplesHooks
  private readonly downloads: SampleDownloads | undefined
  private readonly edited: EditedSamples | undefined
  private readonly timers: KeyedTimers<'provide' | 'offline'>
  /** By node: the path whose share hasn't reached the document yet. */
  private readonly sharing = new Map<string, string>()
  /** By node: the path that couldn't be read, as on a server that is away for a moment, and the session's file then. */
  private readonly unread = new Map<string, { path: string; base: string | null }>()
  /** By node: the notice that its file couldn't be shared. */
  private readonly told = new Map<string, Problem>()
  /** By path: the nodes that wait for its hash. */
  private readonly reading = new Map<string, Set<string>>()
  /** What these held can't be compared any more. */
  private readonly deleted = new Set<string>()
  private readonly waitingSince = new Map<string, number>()
  /** By clip: the file that Live played in the last run, and the session hadn't got. */
  private readonly unnamed = new Map<string, string>()
  private offlineTold = 0
  private stopped = false

  constructor(ctx: SyncContext, files: FileSync | undefined, hooks: SamplesHooks) {
    this.ctx = ctx
    this.files = files
    this.hooks = hooks
    this.downloads = files && new SampleDownloads(ctx, files, hooks)
    this.edited =
      files &&
      new EditedSamples(ctx, files, (docId, path) => {
        if (hooks.active()) this.share(docId, path)
      })
    this.timers = new KeyedTimers(ctx.clock)
    this.ofSession = new SessionFiles(ctx, files, {
      busy: () => this.busy(),
      isUpToDate: (...device) => hooks.isUpToDate?.(...device) ?? false,
    })
  }

  /** Shares the file and names it in the node. `byPass`: the folder ledger waits for the end. */
  share(docId: string, path: string, byPass = false): void {
    const { ctx, files } = this
    const ended = (): void => {
      if (byPass) ctx.folder.reshareEnded({ kind: 'sample', docId })
    }
    if (!files || ctx.client.role === 'viewer') return ended()
    if (!byPass && ctx.folder.mergesInstead(docId, 'sample')) return
    const inStep = ctx.stepNow()
    const wanted = (): boolean => this.hooks.active() && this.isCurrent(docId, path)
    const name = (read: FileRef | null): void => {
      this.unread.delete(docId)
      if (read) this.untell(docId)
      if (!read || !wanted()) return
      // A copy in the cache is named after its content.
      const file = (read.name.startsWith(read.sha256) && this.namedBefore(path)) || read
      if (this.sharing.get(docId) === path) this.sharing.delete(docId)
      const before = this.sessionFile(docId)
      if (before === file.sha256) return
      // A first file is no echo of the session's build into Live, and must not be held back as one.
      const op = { op: 'set', id: docId, props: { file } } as const
      inStep(() => ctx.submit(op, 'edit', undefined, before === null))
      if (this.isInLive(docId)) return
      this.hooks.fetched(docId)
      this.hooks.fetched(null)
    }
    this.sharing.set(docId, path)
    if (this.unread.get(docId)?.path !== path) this.unread.delete(docId)
    if (!this.mayBeShared(path)) {
      this.shareFailed(docId, path, NOT_MEDIA.text, NOT_MEDIA)
      return ended()
    }
    const about = { kind: 'sample', liveId: ctx.ids.toLive(docId) } as const
    const { announced, done } = announce(files, path, wanted, ctx.folder, about)
    // Peers can ask for it while it uploads.
    announced.then(name, () => {})
    const failed = (error: unknown): void => {
      const trouble = shareTrouble(error, ctx.computer.platform)
      // Otherwise the document names it already, and only its upload failed.
      const isUnnamed = this.sharing.get(docId) === path
      const known = trouble.kind === 'not-found' && isUnnamed ? this.namedBefore(path) : undefined
      if (known) name(known)
      else this.uploadFailed(docId, path, error, announced)
    }
    void done.then(name, failed).finally(ended)
  }

  /** An undo or redo brings back clips that were deleted before their file was named. */
  onDocChange({ origin, changes }: SyncChange): void {
    if (origin !== 'local') return this.shareUnnamed(changes)
    for (const change of changes) {
      if (change.kind !== 'create' || isFileRef(change.node.props.file)) continue
      const { id } = change.node
      const path = this.sharing.get(id)
      if (path !== undefined && !this.isInLive(id)) this.share(id, path)
    }
  }

  /**
   * A collaborator's undo may bring back a take of this person's as it was before it had its file. So may a
   * conflict's version, which names none.
   */
  private shareUnnamed(changes: readonly DocChange[]): void {
    const { client, shadow, ids } = this.ctx
    const lives = changes.flatMap((change) => {
      const isSet = change.kind === 'set' && change.key === 'file'
      const id = change.kind === 'create' ? change.node.id : isSet ? change.id : ''
      const live = shadow.get(ids.toLive(id))
      // A Simpler may be empty, but not by being deleted and brought back.
      return live?.type === 'clip' || change.kind === 'create' ? (live ?? []) : []
    })
    for (const [id, path] of missingFiles(lives, client.doc, (live) => ids.toDoc(live.id)))
      if (this.sharing.get(id) !== path) this.share(id, path)
  }

  /** For the folder ledger's pass; false when there is nothing to share. */
  shareAgain(docId: string): boolean {
    const path = this.livePath(docId)
    if (!path || !this.files) return false
    this.share(docId, path, true)
    return true
  }

  fetch(docId: string, ref: FileRef, intoProject = true): void {
    if (!this.waitingSince.has(docId)) this.waitingSince.set(docId, this.ctx.clock.now())
    this.downloads?.fetch(docId, ref, intoProject)
  }

  created(docId: string): void {
    const since = this.waitingSince.get(docId)
    if (since === undefined) return
    this.waitingSince.delete(docId)
    this.ctx.log.info('audio clip in Live', { node: docId, waitedMs: this.ctx.clock.now() - since })
  }

  retryNow(): void {
    this.downloads?.retryNow()
  }

  busy(): boolean {
    return this.downloads?.busy() ?? false
  }

  /** Whether the session is yet to hear which file something in Live plays. */
  isNaming(): boolean {
    return this.sharing
      .entries()
      .some(([docId, path]) => !this.unread.has(docId) && this.livePath(docId) === path)
  }

  /** Whether a download runs that doesn't only wait, for the storage folder or for whoever has the file. */
  receives(): boolean {
    return this.downloads?.receives() ?? false
  }

  /** Whether a download runs that began just now. One of a file that the relay never got runs for ten minutes. */
  busyBeyondSlow(): boolean {
    return this.downloads?.busyBeyondSlow() ?? false
  }

  /** Whether a file of this node, which may have just been deleted, is being downloaded. */
  isAwaited(docId: string): boolean {
    return this.downloads?.isAwaited(docId) ?? false
  }

  /** The nodes whose file is being downloaded. */
  waiters(): string[] {
    return this.downloads?.waiters() ?? []
  }

  /** Live as the last run of the app left it, which may have ended without saving its takes. */
  rememberTakes(nodes: readonly LiveNode[], ids: IdMap): void {
    const { client, clipsMadeHere } = this.ctx
    for (const node of nodes) {
      if (node.type !== 'clip' || node.props.kind !== 'audio') continue
      const id = ids.toDoc(node.id)
      if (isFileRef(client.doc.get(id)?.props.file)) continue
      clipsMadeHere.add(id)
      const path = fileToShare(node)
      if (path !== null) this.unnamed.set(id, path)
    }
  }

  /**
   * Takes that went with a Live which is gone: what it recorded still lies in its folder, and what it never
   * finished leaves the session.
   */
  settleLostTakes(): void {
    const { client, clipsMadeHere, log } = this.ctx
    for (const id of clipsMadeHere) {
      const node = client.doc.get(id)
      if (node?.props.kind !== 'audio' || isFileRef(node.props.file)) continue
      if (this.isInLive(id) || this.sharing.has(id)) continue
      const path = this.unnamed.get(id)
      if (path !== undefined) {
        this.share(id, path)
        continue
      }
      log.info('a recording that Live never finished is taken out of the session', { node: id })
      this.ctx.submit({ op: 'delete', id }, 'sync', undefined, true)
      this.hooks.takeLost?.(id)
    }
  }

  /** Files that the person writes anew are shared again. */
  watchEdited(): void {
    this.edited?.start()
  }

  /** Tells the person, after the delay, of audio clips that have no file on this computer. */
  checkOffline(delayMs = OFFLINE_SETTLE_MS): void {
    this.once('offline', delayMs, () => this.tellOffline())
  }

  /** Live goes on playing a file where it lay when it was loaded: until the Set has a folder, none is given. */
  localPath(ref: FileRef): string | null {
    if (this.hooks.savingFirst()) return null
    return this.files?.localPath(ref, this.hooks.project()) ?? null
  }

  cachedPath(ref: FileRef): string | null {
    return this.files?.localPath(ref) ?? null
  }

  /** The SHA-256 that the path is known to be a copy of. */
  copyOf(path: string): string | null {
    return this.files?.copyOf(path) ?? null
  }

  /** What a file held when it was last read, which it may no longer. Asks no disk. */
  lastContent(path: string): string | null {
    return this.files?.lastContent(path) ?? null
  }

  /** The time of the file that held this content, if it was read. Asks no disk. */
  writtenAt(path: string, ref: FileRef): number | undefined {
    return this.files?.writtenAt(path, ref)
  }

  /** Whether something else may lie there since it held this content. */
  async isRewritten(path: string, ref: FileRef, writtenAt?: number): Promise<boolean> {
    return this.files?.isRewritten(path, ref, writtenAt) ?? false
  }

  /** Names the node's file, whose upload may take long or wait for room on the relay. */
  async refOf(docId: string, path: string): Promise<FileRef | null> {
    const { ctx, files } = this
    if (!files) return null
    const refusal = (text: string) => Object.assign(new Error(text), { code: 'refused' })
    if (!this.mayBeShared(path)) throw refusal(NOT_MEDIA.text)
    const about = { kind: 'sample', liveId: ctx.ids.toLive(docId) } as const
    const announcement = announce(files, path, () => true, ctx.folder, about)
    void this.followUpload(docId, path, announcement)
    return announcement.announced.catch((error: unknown) => {
      const { platform } = ctx.computer
      const { kind, text } = shareTrouble(error, platform)
      // A Mac keeps the app out of the folder until its person allows it.
      throw kind === 'blocked' && !lockedFile(error, platform) ? refusal(text) : error
    })
  }

  /** Names a file without sharing it. */
  async nameOf(path: string): Promise<FileRef | null> {
    return this.files?.nameOf(path) ?? null
  }

  async fileOf(ref: FileRef): Promise<string | null> {
    return this.cachedPath(ref) ?? this.files?.fetch(ref) ?? null
  }

  /** Whether the path is the node's file: being shared, known to hold it, or of the reference's name and size. */
  ownSample(docId: string, path: string, ref: FileRef): boolean {
    if (this.sharing.get(docId) === path) return true
    const copy = this.copyOf(path)
    // Live may write an accent in another way than it did when the file was shared.
    const isNamesake = foldPath(basename(path), 'darwin') === foldPath(ref.name, 'darwin')
    const isOwn = isNamesake || this.lastContent(path) === ref.sha256
    if (copy === null ? !isOwn : copy !== ref.sha256) return false
    try {
      const { size } = statSync(path)
      return copy !== null || size === ref.size
    } catch {
      return false
    }
  }

  /** Whether the file is known to hold something else. If that isn't known, the node is woken later. */
  ownDiffers(docId: string, path: string, ref: FileRef): boolean {
    if (!this.files || this.sharing.get(docId) === path) return false
    if (this.files.lastContent(path) === ref.sha256) return false
    const known = this.files.knownContent(path)
    if (known !== null) return known !== ref.sha256 && !this.ctx.kept(docId, 'file')
    if (this.deleted.has(path)) return true
    const askers = this.reading.get(path)
    if (askers) askers.add(docId)
    else void this.hashFor(this.files, path, new Set([docId]))
    return false
  }

  stop(): void {
    this.stopped = true
    this.timers.clear()
    this.downloads?.stop()
    this.edited?.stop()
    this.ofSession.stop()
  }

  /** Anybody may have made the Set or its project, and name any file of this computer in it. */
  private mayBeShared(path: string): boolean {
    return isMediaName(path) || this.copyOf(path) !== null
  }

  private isInLive(docId: string): boolean {
    return this.ctx.shadow.has(this.ctx.ids.toLive(docId))
  }

  private livePath(docId: string): string | undefined {
    return textProp(this.ctx.shadow.get(this.ctx.ids.toLive(docId)), '_path')
  }

  private sessionFile(docId: string): string | null {
    return fileHash(this.ctx.client.doc.get(docId)?.props.file)
  }

  private once(job: 'provide' | 'offline', ms: number, run: () => void): void {
    if (!this.stopped && !this.timers.has(job)) this.timers.set(job, ms, run)
  }

  /** Live goes on playing a file that is gone, and the session may have its content. */
  private namedBefore(path: string): FileRef | undefined {
    const sha256 = this.files?.lastContent(path)
    const named = this.ctx.client.doc.all().map(({ props }) => props.file)
    return named.filter(isFileRef).find((file) => file.sha256 === sha256)
  }

  /** What the person is told. */
  private shareFailed(
    docId: string,
    path: string,
    error: unknown,
    trouble: TransferTrouble,
  ): Problem | null {
    const { ctx, files } = this
    if (this.stopped || !files) return null
    if (trouble.kind !== 'refused') this.retryLater(files)
    const isTold = this.unread.values().some((other) => other.path === path)
    const base = this.sessionFile(docId)
    // Otherwise the document names it already, and only its upload is due.
    if (this.sharing.get(docId) === path) this.unread.set(docId, { path, base })
    if (!isTold) ctx.log.warn('could not share an audio file', { path, error: String(error) })
    const message = `${basename(path)} couldn't be shared yet: ${troubleSentence(trouble)}`
    const liveId = ctx.ids.toLive(docId)
    const share: FailedShare = { kind: 'sample', docId, liveId, base, sig: path }
    const isQuiet = isTold || trouble.kind === 'network'
    const problem = isQuiet ? null : { nodeId: docId, code: 'file', message }
    const isUnreadable = trouble.kind === 'not-found' || trouble.kind === 'blocked'
    if (problem && isUnreadable) this.told.set(docId, problem)
    ctx.folder.shareFailed(share, error, problem)
    return problem
  }

  /** Of a file that a return has named: nobody waits for its upload. */
  private async followUpload(
    docId: string,
    path: string,
    { announced, done }: Announcement,
  ): Promise<void> {
    const named = await announced.catch(() => null)
    if (!named) return
    try {
      const sent = await done
      // Somebody has bounced it anew meanwhile, and the relay will never get what was named.
      const isOther = sent?.sha256 !== named.sha256
      if (isOther && this.sessionFile(docId) === named.sha256) this.share(docId, path)
    } catch (error) {
      this.uploadFailed(docId, path, error, announced)
    }
  }

  private uploadFailed(
    docId: string,
    path: string,
    error: unknown,
    announced: Promise<FileRef>,
  ): void {
    const { computer, folder, solved } = this.ctx
    const problem = this.shareFailed(docId, path, error, shareTrouble(error, computer.platform))
    if (!problem) return
    announced.then(
      ({ sha256 }) => folder.whenSettled(sha256, () => solved(problem)),
      () => {},
    )
  }

  private untell(docId: string): void {
    const problem = this.told.get(docId)
    this.told.delete(docId)
    if (problem) this.ctx.solved(problem)
  }

  /** The sound outlasts a Live that ended without saving the clip. */
  private isCurrent(docId: string, path: string): boolean {
    if (!this.ctx.client.doc.has(docId)) return false
    return !this.isInLive(docId) || this.livePath(docId) === path
  }

  private retryLater(files: FileSync): void {
    this.once('provide', PROVIDE_AFTER * files.refetchMs, () => {
      for (const [docId, { path, base }] of this.unread) {
        if (!this.isCurrent(docId, path)) {
          this.unread.delete(docId)
          this.untell(docId)
        } else if (this.sessionFile(docId) === base) this.share(docId, path)
        else {
          // A collaborator has chosen another file since. It is loaded once this one can be compared.
          this.sharing.delete(docId)
          this.hooks.fetched(docId)
          this.hooks.fetched(null)
          this.retryLater(files)
        }
      }
      void this.ofSession.provideMissing()
    })
  }

  private async hashFor(files: FileSync, path: string, askers: Set<string>): Promise<void> {
    this.reading.set(path, askers)
    const sha256 = await files.contentOf(path).catch(() => null)
    this.reading.delete(path)
    if (sha256 === null && (await isDeleted(path))) this.deleted.add(path)
    else if (sha256 === null) return
    if (this.stopped) return
    for (const docId of askers) this.hooks.fetched(docId)
    this.hooks.fetched(null)
  }

  private tellOffline(): void {
    const { client, ids, shadow, log } = this.ctx
    if (!this.hooks.active() || client.role === 'viewer') return
    const offline: string[] = []
    for (const { id, type, props } of shadow.exceptNotes()) {
      if (type !== 'clip' || props.kind !== 'audio' || props._recording || props._path) continue
      const node = client.doc.get(ids.toDoc(id))
      if (node && !isFileRef(node.props.file)) offline.push(node.id)
    }
    const [first] = offline
    if (first === undefined) this.offlineTold = 0
    if (first === undefined || offline.length <= this.offlineTold) return
    const count = (this.offlineTold = offline.length)
    log.warn("audio clips of this Live have no file on this computer: the others don't get them", {
      count,
      first,
    })
    const message = mediaMissingMessage(nodePath(client.doc, first), count)
    this.ctx.problem({ nodeId: first, code: 'media_missing', message })
  }
}
