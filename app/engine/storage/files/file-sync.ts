// One session's files. What this computer shares is hashed and sent to the session's relay, each content
// once; what others shared is fetched into the storage folder and, where a Set needs it, copied into its
// project.
import { lstat, mkdir, realpath, rename } from 'node:fs/promises'
import { basename, dirname, extname, isAbsolute } from 'node:path'
import { Emitter, backoffDelay, noopLogger, Pauses } from '@vantoro/core'
import type { FileRef, Logger } from '@vantoro/core'
import type { Computer, FileStamp, TakeReader } from '../../live/index.ts'
import type { RelayApi } from '../relay/index.ts'
import type { WriteGate } from '../space/index.ts'
import { ContentCache } from './content-cache.ts'
import { Downloads } from './downloads.ts'
import { FileHashes } from './file-hashes.ts'
import type { HashFile, SettledFile } from './file-hashes.ts'
import type { FileUses } from './file-uses.ts'
import { HeldTakes } from './held-takes.ts'
import { SingleFlight } from './single-flight.ts'
import { LocalFiles } from './local-files.ts'
import { ProjectCopies } from './project-copies.ts'
import { ProjectImport } from './project-import.ts'
import { ReadableFiles } from './readable-files.ts'
import { RelayFiles } from './relay-files.ts'
import { sha256File } from './sha256-file.ts'
import { statFile } from './stat-file.ts'
import { StorageFolder } from './storage-folder.ts'
import type { FolderWatch } from './storage-folder.ts'
import type { TransferContext } from './transfer-context.ts'
import type { FileTransfer } from './transfer-report.ts'
import { FileChangedError, RetryPolicy } from './retry-policy.ts'
import { RunningUploads } from './running-uploads.ts'
import { Uploads } from './uploads.ts'

export interface FileSyncOptions {
  /** The most uploads, and the most downloads, at once. */
  concurrency?: number
  /** How long a failing transfer is retried. */
  giveUpMs?: number
  retryBaseMs?: number
  /** The first and the longest wait before another look at a file that can't be read yet. */
  waitBaseMs?: number
  waitMaxMs?: number
  /** A file changed less than this long ago is looked at again. */
  settleMs?: number
  lookStandsMs?: number
  /** How long the relay may hold a download until the file's upload begins. */
  announcedWaitMs?: number
  /** For callers of `fetch`: the first delay before a failed download is retried. */
  refetchMs?: number
  hash?: HashFile
  /** Copies a file that Live holds open. */
  readLocked?: TakeReader
  /** Without one, nothing waits for space or for the storage folder. */
  space?: WriteGate
  uses?: FileUses
  /** Those of all sessions that this app has been in. */
  uploads?: RunningUploads
  /** The API's, unless given. */
  computer?: Computer
}

const DEFAULTS = {
  concurrency: 3,
  giveUpMs: 600_000,
  retryBaseMs: 1000,
  waitBaseMs: 2000,
  waitMaxMs: 30_000,
  settleMs: 1000,
  lookStandsMs: 1000,
  announcedWaitMs: 20_000,
  refetchMs: 15_000,
  hash: sha256File,
}

export interface FileSyncEvents {
  transfer: [transfer: FileTransfer]
  /** A file to share is held open by another program. */
  waiting: [file: { path: string; name: string }]
}

export interface FetchOptions {
  /** "set" for what a Set needs; anything else waits behind that when space is short. */
  kind?: string
  /** Once it is false, others go first. */
  wanted?: () => boolean
}

const always = (): boolean => true

/** A project that somebody sent may have a "kick.wav" that is a link to any file of this computer. */
async function isDisguised(path: string): Promise<boolean> {
  const isLink = (await lstat(path).catch(() => null))?.isSymbolicLink() === true
  const kindOf = (file: string): string => extname(file).toLowerCase()
  return isLink && kindOf(await realpath(path).catch(() => path)) !== kindOf(path)
}

export class FileSync extends Emitter<FileSyncEvents> {
  /** What is known of the storage folder; undefined when nobody watches it. */
  readonly folder: FolderWatch | undefined
  private readonly session = new AbortController()
  private readonly stay = new AbortController()
  private readonly joined = new SingleFlight()
  private readonly relay: RelayFiles
  private readonly storage: StorageFolder
  private readonly settings: Required<Pick<FileSyncOptions, keyof typeof DEFAULTS | 'computer'>>
  private readonly pauses: Pauses
  private readonly retryPolicy: RetryPolicy
  private readonly hashes: FileHashes
  private readonly readable: ReadableFiles
  private readonly local: LocalFiles
  private readonly cache: ContentCache
  private readonly uploads: Uploads
  private readonly downloads: Downloads
  private readonly projects: ProjectImport

  constructor(
    api: RelayApi,
    room: string,
    key: string,
    cacheDir: string,
    log: Logger = noopLogger,
    options: FileSyncOptions = {},
  ) {
    super()
    const settings = { ...DEFAULTS, computer: api.computer, ...options }
    const { computer, hash, space, uses } = settings
    const { clock, random, platform } = computer
    const stopped = this.session.signal
    this.settings = settings
    this.relay = new RelayFiles(api, room, key, clock)
    this.storage = new StorageFolder(cacheDir, space, AbortSignal.any([stopped, this.stay.signal]))
    this.folder = this.storage.watch
    const tell = (transfer: FileTransfer): void => this.emit('transfer', transfer)
    const { giveUpMs, retryBaseMs: firstPauseMs } = settings
    this.retryPolicy = new RetryPolicy({
      clock,
      random,
      platform,
      log,
      giveUpMs,
      firstPauseMs,
      stopped,
    })

    const takes = new HeldTakes(this.storage, settings.readLocked, clock, log)
    const pauses = new Pauses(clock)
    this.pauses = pauses
    stopped.addEventListener('abort', () => pauses.end())
    this.hashes = new FileHashes({
      computer,
      pauses,
      settleMs: settings.settleMs,
      lookStandsMs: settings.lookStandsMs,
      hash,
      takes,
      uses,
    })
    this.readable = new ReadableFiles({
      clock,
      random,
      platform,
      log,
      hashes: this.hashes,
      takes,
      tell,
      held: (path, name) => this.emit('waiting', { path, name }),
      firstWaitMs: settings.waitBaseMs,
      longestWaitMs: settings.waitMaxMs,
      stopped,
    })

    const { hashes, relay, storage, retryPolicy } = this
    const context: TransferContext = { clock, log, relay, storage, retryPolicy, tell }
    const copies = new ProjectCopies(cacheDir, log, computer)
    this.cache = new ContentCache(cacheDir, hashes, uses, log, platform)
    this.local = new LocalFiles(this.cache, copies, hashes, computer.folders)
    this.uploads = new Uploads(
      context,
      settings.concurrency,
      options.uploads ?? new RunningUploads(),
    )
    this.downloads = new Downloads(context, settings)
    this.projects = new ProjectImport({
      context,
      computer,
      cache: this.cache,
      copies,
      hashes,
      uses,
    })
  }

  /**
   * Shares a file once it is whole, and resolves when the relay has it; null when nobody wants it any
   * more. `ready` is called before the upload, and again should the file change during it.
   */
  async share(
    path: string,
    wanted: () => boolean = always,
    ready: (ref: FileRef) => void = () => {},
  ): Promise<FileRef | null> {
    // Live names a sample that it misses as a collaborator's rack does, and macOS has the app run in "/".
    if (!isAbsolute(path) || (await isDisguised(path)))
      throw Object.assign(new Error(`no such file: ${path}`), { code: 'ENOENT' })
    const { computer, waitBaseMs, waitMaxMs } = this.settings
    const since = computer.clock.monotonic()
    /** The file's last known hash, when its content turned out to have changed. */
    let outdated: string | null = null
    for (let changes = 0; ; changes++) {
      const file = await this.readable.when(path, wanted).catch(async (error) => {
        throw await this.storage.explain(error, path, false)
      })
      if (!file) return null
      try {
        this.local.note(file)
        ready(file.ref)
        await this.uploads.send(file, wanted, since)
        return file.ref
      } catch (error) {
        const { sha256 } = file.ref
        if (!(error instanceof FileChangedError) || sha256 === outdated) throw error
        outdated = sha256
        this.forget(file)
      } finally {
        await file.release()
      }
      // A file that is rewritten constantly mustn't saturate the connection.
      await this.pauses.wait(backoffDelay(changes, waitBaseMs, waitMaxMs, computer.random))
    }
  }

  /** How many files are being uploaded or wait for their turn, of which no transfer tells yet. */
  get uploadsLeft(): number {
    return this.uploads.left
  }

  /** Sends the file for a reference that the session has; false when it can't be read or holds another content. */
  async provide(ref: FileRef, path: string): Promise<boolean> {
    const file = await this.hashes.readSettled(path).catch(() => null)
    if (!file) return false
    try {
      if (file.ref.sha256 !== ref.sha256) return false
      this.local.note(file)
      await this.uploads.send(file, always)
      return true
    } catch (error) {
      if (!(error instanceof FileChangedError)) throw error
      this.forget(file)
      return false
    } finally {
      await file.release()
    }
  }

  /** The content differs from what was hashed, whatever the modification time says. */
  private forget({ path, ref }: SettledFile): void {
    this.hashes.forget(path)
    this.local.forgetOwn(ref)
  }

  /** A path that holds the content, inside the project when one is given and takes it. */
  async fetch(
    ref: FileRef,
    project: string | null = null,
    options: FetchOptions = {},
  ): Promise<string> {
    const here = await this.local.find(ref, project)
    if (here) return here
    if (project && this.projects.isClosed(project)) return this.fetch(ref, null, options)
    // `localPath` finds no other project's copy: given one, the planner would ask again without end.
    let source = await (project ? this.local.source(ref) : this.cache.find(ref))
    if (!source) {
      if (this.storage.isOut(this.cache.pathOf(ref))) return this.fetchLater(ref, project, options)
      source = await this.download(ref, options)
    }
    if (!project) return source
    const from = source
    try {
      return await this.joined.run(
        `copy:${ref.sha256}:${project}`,
        async () => (await this.local.find(ref, project)) ?? this.projects.put(ref, from, project),
      )
    } catch (error) {
      if (!(await this.projects.refuses(project, error))) throw error
      return this.fetch(ref, null, options)
    }
  }

  /** Puts the content into the storage folder: where a file of the person's own lies is known only for now. */
  async keep(ref: FileRef): Promise<void> {
    if (!(await this.cache.find(ref))) await this.download(ref, { kind: 'spare' })
  }

  /** Takes over a file that was only written to be shared: whoever made it may want its content again. */
  async adopt(ref: FileRef, path: string): Promise<void> {
    if (await this.cache.find(ref)) return
    const dest = this.cache.pathOf(ref)
    await mkdir(dirname(dest), { recursive: true })
    await rename(path, dest)
    this.noteCached(ref, dest)
  }

  private noteCached(ref: FileRef, path: string): void {
    const stamp = statFile(path, this.settings.computer.folders)
    if (stamp) this.hashes.remember(path, stamp, ref.sha256)
    this.cache.touch(ref)
  }

  private async download(ref: FileRef, options: FetchOptions): Promise<string> {
    const { kind = 'set', wanted = always } = options
    const dest = this.cache.pathOf(ref)
    const path = await this.downloads.get(ref, dest, kind, wanted)
    // Someone else had asked for the same content under another extension, or another case of it.
    if (path !== dest) return this.fetch(ref, null, options)
    this.noteCached(ref, path)
    return path
  }

  /** The storage folder can't be used now; when it is back, the file may be in it. */
  private async fetchLater(
    ref: FileRef,
    project: string | null,
    options: FetchOptions,
  ): Promise<string> {
    const report = this.downloads.report(ref)
    const tell = (why: string): void => report.waiting(why)
    await this.storage.untilUsable(ref, this.cache.pathOf(ref), tell)
    const path = await this.fetch(ref, project, options)
    if (report.open) report.done()
    return path
  }

  localPath(ref: FileRef, project: string | null = null): string | null {
    const here = this.local.pathOf(ref, project)
    return !here && project && this.projects.isClosed(project) ? this.local.pathOf(ref) : here
  }

  /** Which of the files the session's relay lacks. */
  missing(sha256s: readonly string[]): Promise<string[]> {
    return this.relay.missing(sha256s)
  }

  /** Names a file without sharing it; null while it is being written or can't be read. */
  async nameOf(path: string): Promise<FileRef | null> {
    const file = await this.hashes.readSettled(path).catch(() => null)
    if (!file) return null
    this.local.note(file)
    await file.release()
    return file.ref
  }

  contentOf(path: string): Promise<string | null> {
    return this.hashes.contentOf(path)
  }

  knownContent(path: string): string | null {
    return this.hashes.knownContent(path)
  }

  copyOf(path: string): string | null {
    return this.local.copyOf(path)
  }

  /** What a file held when it was last read, which it may no longer. Asks no disk. */
  lastContent(path: string): string | null {
    return this.hashes.lastContent(path) ?? this.local.copyOf(path)
  }

  writtenAt(path: string, { sha256 }: FileRef): number | undefined {
    return this.hashes.writtenAt(path, sha256)
  }

  /** Null when the file isn't there, or its folder is away. */
  stampOf(path: string): Promise<FileStamp | null> {
    return this.hashes.statUnlessOut(path)
  }

  isRewritten(path: string, { size }: FileRef, writtenAt?: number): Promise<boolean> {
    return this.hashes.isRewritten(path, size, writtenAt)
  }

  async hasRoom(path: string, bytes: number, hold?: string): Promise<boolean> {
    const { gate } = this.storage
    return !gate || gate.allows(path, bytes, hold === undefined ? undefined : { id: hold })
  }

  /** Runs the write of a file that a Set needs, once its folder is there and its disk has room. */
  async withRoom(path: string, bytes: number, write: () => Promise<void>): Promise<void> {
    const { gate, leaving: signal } = this.storage
    const grant = await gate?.whenFits(dirname(path), bytes, 'set', {
      signal,
      name: basename(path),
    })
    try {
      await write()
    } finally {
      grant?.release()
    }
  }

  waitsForFolder(sha256: string): boolean {
    return this.storage.waitsForFolder(sha256)
  }

  waitsForUpload(sha256: string): boolean {
    return this.downloads.waitsForUpload(sha256)
  }

  waitsForDisk(sha256: string): boolean {
    return this.downloads.waitsForDisk(sha256)
  }

  /** Call when a file, the network or the storage folder is back: retries everything that waits. */
  retryNow(): void {
    this.readable.now()
    this.retryPolicy.now()
  }

  /** Call when Live may have let go of its files: what waits is tried, what moves goes on. */
  lookAgain(): void {
    this.readable.now()
    this.retryPolicy.wake()
  }

  setKey(key: string): void {
    this.relay.key = key
  }

  /** The session was left: transfers in progress go on, but nothing waits any more. */
  leave(): void {
    this.stay.abort(new Error('the session was left'))
    // The next session may want the same files, and would wait for a connection that hangs.
    this.retryPolicy.now()
  }

  stop(): void {
    this.session.abort(new Error('the session ended'))
  }

  get refetchMs(): number {
    return this.settings.refetchMs
  }

  get stopped(): boolean {
    return this.session.signal.aborted
  }
}
