// A Set on its way between two computers. The giver shares it as a template, which names files by their
// content and tracks by their document id, with those files and a manifest of it all; the asker fills
// in its own paths and its own Live's ids.
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { Pauses, errorCode, isFileRef, isPlainObject, messageOf, parseJson } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { DevicePresetError, readWhenFree, replaceFile } from '../../live/index.ts'
import { alsBuildOf, checkLoad, editionKind } from '../../setup/index.ts'
import { wroteWhole } from '../../storage/index.ts'
import {
  isAbsolutePath,
  isPackSample,
  isSharedPatch,
  isUserSample,
  packRefOf,
  packSampleOf,
} from '../presets/index.ts'
import type { FileRefBlock, TemplatePlan } from '../presets/index.ts'
import { ResyncError } from './resync-texts.ts'
import type { CopyProgress, FetchedCopy, ResyncContext, ResyncFiles } from './types.ts'
import type { ResyncHooks, ResyncOptions } from './types.ts'

/** Live's refusals to save a copy that may pass, and the waits before asking again. */
const COPY_AGAIN: ReadonlySet<string | undefined> = new Set(['unavailable', 'busy', 'timeout'])
const COPY_WAITS_MS = [2000, 4000, 8000, 16_000]
const LONGEST_NAME = 40
/** More than a manifest of 100,000 files. It is read whole, and a peer chose it. */
const MOST_MANIFEST_BYTES = 32 * 2 ** 20

interface Manifest {
  v: 1
  set: FileRef
  files: FileRef[]
  /** The giver's Live version, and the kind of session that its edition is for. */
  live?: string | undefined
  kind?: string | undefined
  by?: string | undefined
  at: number
}

export class SetCopies {
  private readonly ctx: ResyncContext
  private readonly files: ResyncFiles
  private readonly hooks: Pick<ResyncHooks, 'apart' | 'checksStates' | 'packFile' | 'packHere'>
  private readonly options: ResyncOptions
  private readonly pauses: Pauses
  private stopped = false

  constructor(
    ctx: ResyncContext,
    files: ResyncFiles,
    hooks: SetCopies['hooks'],
    options: ResyncOptions,
  ) {
    this.ctx = ctx
    this.files = files
    this.hooks = hooks
    this.options = options
    this.pauses = new Pauses(ctx.computer.clock)
  }

  stop(): void {
    this.stopped = true
    this.pauses.end()
  }

  /** Runs `use` while the Set, as this Live has it now, lies in a file. */
  async withOwn<T>(use: (path: string) => Promise<T>): Promise<T> {
    const { path } = await this.ctx.bridge.saveSetCopy()
    try {
      return await use(path)
    } finally {
      await rm(path, { force: true }).catch(() => {})
    }
  }

  /**
   * Shares this Live's Set; the answer is its manifest. With `toJoin` as it was saved last if need be, and without the files
   * that can't be read here: the session brings it up to date.
   */
  async makeCopy(toJoin = false): Promise<FileRef> {
    const { bridge, ids, computer } = this.ctx
    const own = await this.ownSet(toJoin)
    const names = await this.hooks.apart('namesIn', own)
    const { files, ...shared } = await this.shareFiles(names.files, toJoin)
    const copy = await this.hooks.apart('toShared', own, {
      ...shared,
      ids: new Map(names.trackIds.map((id) => [id, ids.toDoc(id)])),
    })
    const at = Math.floor(computer.clock.now())
    const set = await this.shareData(`${at}-copy.als`, copy, 'the copy')
    const manifest: Manifest = {
      v: 1,
      set: { ...set, name: 'Set.als' },
      files,
      live: bridge.welcome?.live.version,
      kind: this.ownKind(),
      by: this.options.me,
      at,
    }
    return this.shareData(`${at}-resync.json`, JSON.stringify(manifest), "the copy's manifest")
  }

  private async ownSet(orSaved: boolean): Promise<Uint8Array> {
    const { bridge, computer } = this.ctx
    if ((await bridge.alsInfo().catch(() => undefined))?.docsave) return this.saveCopy()
    const saved = bridge.welcome?.set.path
    if (orSaved && saved) return readWhenFree(saved, computer)
    throw new ResyncError('unavailable', "Vantoro can't write a copy of the Set in this Live")
  }

  /** Fetches a collaborator's copy, and its files into `project`; with `withSounds` also what its plug-ins hold. */
  async fetchCopy(
    ref: FileRef,
    from: string,
    project: string | null,
    progress: (progress: CopyProgress) => void,
    withSounds = false,
  ): Promise<Omit<FetchedCopy, 'ms'>> {
    const { bridge, ids } = this.ctx
    // A download is cut off at its size, unless that is 0.
    const isReadable = ref.size > 0 && ref.size <= MOST_MANIFEST_BYTES && (await this.has([ref]))
    const manifest = isReadable && parseManifest(String(await this.read(ref)))
    if (!manifest || !(await this.has([manifest.set, ...manifest.files])))
      throw new ResyncError('bad', `${from}'s copy of their Set couldn't be read.`)
    const ownKind = this.ownKind()
    if (manifest.kind && ownKind && manifest.kind !== ownKind) {
      const message = `${from}'s Live is of another edition (a resync is between Lives of one kind).`
      throw new ResyncError('kind', message)
    }
    const shared = await this.read(manifest.set)
    const names = await this.hooks.apart('namesIn', shared)
    const build = alsBuildOf(names.header)
    const loads = checkLoad(build, { version: bridge.welcome?.live.version }, from)
    if (!loads.ok) throw new ResyncError('build', loads.reason)

    const inPacks = this.packFilesHere(names.files)
    const wanted = manifest.files.filter(({ sha256 }) => !inPacks.has(sha256))
    const { paths, bytes } = await this.fetchFiles(wanted, project, progress)
    const set = await this.hooks.apart('fromShared', shared, {
      paths,
      inPacks,
      ids: new Map(names.trackIds.map((id) => [id, ids.toLive(id)])),
      // What the plug-ins hold follows from the session, once it is checked.
      bare: this.hooks.checksStates?.() ?? false,
    })
    const { files, live } = manifest
    return {
      set,
      from,
      files: files.length,
      fetched: wanted.length,
      bytes,
      ...(live && { live }),
      ...(withSounds && { sounds: await this.hooks.apart('soundsIn', shared) }),
    }
  }

  /** Runs `use` while the copy lies in a file that Live can load from. */
  async asFile<T>(n: number, copy: FetchedCopy, use: (path: string) => Promise<T>): Promise<T> {
    const path = await this.write(`${n}-${safeName(copy.from)}.als`, copy.set)
    try {
      return await use(path)
    } finally {
      await rm(path, { force: true }).catch(() => {})
    }
  }

  /** A copy is offered once the session has its files: what isn't there then never comes. */
  private async has(refs: readonly FileRef[]): Promise<boolean> {
    return (await this.files.missing(refs.map(({ sha256 }) => sha256))).length === 0
  }

  private async read(ref: FileRef): Promise<Buffer> {
    return readWhenFree(await this.files.fetch(ref, null), this.ctx.computer)
  }

  private ownKind(): string | undefined {
    return editionKind(this.ctx.bridge.welcome?.edition) ?? undefined
  }

  /** The Set as this Live has it now; waits for a Live that is busy. */
  private async saveCopy(): Promise<Buffer> {
    const read = () => this.withOwn((path) => readWhenFree(path, this.ctx.computer))
    for (const wait of COPY_WAITS_MS) {
      try {
        return await read()
      } catch (error) {
        if (!(error instanceof DevicePresetError) || !COPY_AGAIN.has(errorCode(error))) throw error
        await this.pauses.wait(wait)
        if (this.stopped) throw error
      }
    }
    return read()
  }

  private async shareFiles(blocks: readonly FileRefBlock[], toJoin: boolean) {
    const files = new Map<string, FileRef>()
    /** By path; undefined for what couldn't be shared. */
    const tried = new Map<string, string | undefined>()
    const shareOnce = async (path: string): Promise<string | undefined> => {
      if (tried.has(path)) return tried.get(path)
      tried.set(path, undefined)
      const isThere = isAbsolutePath(path) && existsSync(path)
      const ref = isThere ? await this.files.share(path, () => !this.stopped) : null
      if (ref && !files.has(ref.sha256)) files.set(ref.sha256, ref)
      tried.set(path, ref?.sha256)
      return ref?.sha256
    }
    const shas = new Map<string, string>()
    const plans = new Map<number, TemplatePlan>()
    for (const block of blocks) {
      if (isUserSample(block) || isSharedPatch(block)) {
        const sha = await shareOnce(block.path).catch((error: unknown) => {
          if (!toJoin) throw error
          this.ctx.log.warn('a copy of the Set goes without a file', { error: messageOf(error) })
        })
        if (sha) shas.set(block.path, sha)
      } else {
        // The asker may have the pack, so the copy goes without this one if it must.
        const path = this.hooks.packFile?.(block)
        const sha = path && (await shareOnce(path).catch(() => undefined))
        if (sha) plans.set(block.start, { kind: 'file', sha, pack: packRefOf(block) })
      }
    }
    return { shas, plans, files: [...files.values()] }
  }

  private async shareData(name: string, data: string | Uint8Array, what: string): Promise<FileRef> {
    const path = await this.write(name, data)
    await wroteWhole(path, this.ctx.computer.clock)
    const ref = await this.files.share(path, () => !this.stopped)
    if (!ref) throw new ResyncError('failed', `${what} couldn't be shared`)
    return ref
  }

  private async write(name: string, data: string | Uint8Array): Promise<string> {
    const { clock, folders } = this.ctx.computer
    const path = join(this.options.dir, name)
    folders.assertFolderKnownIn(this.options.dir)
    await replaceFile(path, data, undefined, { clock })
    return path
  }

  /** Paths by SHA-256. */
  private packFilesHere(blocks: readonly FileRefBlock[]): Map<string, string> {
    const paths = new Map<string, string>()
    for (const sample of blocks.filter(isPackSample).map(packSampleOf)) {
      if (!sample.sha || paths.has(sample.sha)) continue
      const path = this.hooks.packHere?.(sample)
      if (path) paths.set(sample.sha, path)
    }
    return paths
  }

  private async fetchFiles(
    refs: readonly FileRef[],
    project: string | null,
    progress: (progress: CopyProgress) => void,
  ): Promise<{ paths: Map<string, string>; bytes: number }> {
    const paths = new Map<string, string>()
    const total = refs.reduce((sum, { size }) => sum + size, 0)
    let [done, bytes, failed] = [0, 0, false]
    const tell = (): void => progress({ stage: 'files', done, of: refs.length, bytes, total })
    tell()
    const fetchOne = async (ref: FileRef): Promise<void> => {
      paths.set(ref.sha256, await this.files.fetch(ref, project))
      done++
      bytes += ref.size
      // The caller has gone on to something else after a failure.
      if (!failed) tell()
    }
    await Promise.all(refs.map(fetchOne)).finally(() => (failed = done < refs.length))
    return { paths, bytes }
  }
}

const safeName = (name: string): string =>
  basename(name)
    .replace(/[^\w.-]+/g, '_')
    .slice(0, LONGEST_NAME) || 'theirs'

function parseManifest(text: string): Manifest | null {
  const parsed = parseJson(text)
  if (!isPlainObject(parsed)) return null
  const { v, set, files, at, live, kind, by } = parsed
  if (v !== 1 || typeof at !== 'number' || !isFileRef(set)) return null
  if (!Array.isArray(files) || !files.every(isFileRef)) return null
  const plain = ({ sha256, name, size }: FileRef): FileRef => ({ sha256, name, size })
  return {
    v,
    set: plain(set),
    files: files.map(plain),
    at,
    ...(typeof live === 'string' && { live }),
    ...(typeof kind === 'string' && { kind }),
    ...(typeof by === 'string' && { by }),
  }
}
