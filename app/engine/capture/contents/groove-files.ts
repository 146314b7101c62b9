// Grooves of the pool: shared as groove files, and copied under their names for this Live to load.
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Pauses, isFileRef, messageOf } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { GrooveManager, GroovePlan, PackFileRef, Wanted } from '../../context/index.ts'
import { GrooveFileError, liveGrooveFilesReady, putFileAtomicSync } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { readPreset } from '../../sets/index.ts'
import { fileStats, removeLeftovers, takeFile } from './disk.ts'
import { FileFormats } from './file-format.ts'
import {
  grooveFileName,
  grooveSource,
  grooveXml,
  isLibraryGroove,
  loadableGrooveBytes,
  sharedGrooveBytes,
} from './groove-text.ts'
import {
  EXPORT_TRIES,
  GROOVE_GONE,
  NOT_SHARED,
  PASSING_CODES,
  tooManyBytes,
} from './manager-parts.ts'
import type { LocalCopies, ManagerContext, SessionFiles } from './manager-parts.ts'
import { ShareCopies } from './share-copies.ts'

const MAX_GROOVE_BYTES = 4 * 2 ** 20
const RETRY_MS = 400

export class GrooveFiles implements GrooveManager {
  private readonly ctx: ManagerContext
  private readonly files: SessionFiles | undefined
  private readonly samples: LocalCopies
  private readonly out: ShareCopies
  private readonly inFolder: string
  private readonly formats = new FileFormats()
  /** The copies made in this run. */
  private readonly made = new Set<string>()
  private readonly pauses: Pauses

  constructor(
    ctx: ManagerContext,
    files: SessionFiles | undefined,
    samples: LocalCopies,
    dir: string,
  ) {
    this.ctx = ctx
    this.files = files
    this.samples = samples
    this.pauses = new Pauses(ctx.clock)
    this.out = new ShareCopies(ctx, join(dir, 'grooves', 'out'), '')
    this.inFolder = join(dir, 'grooves', 'in')
    void this.out.tidy()
    removeLeftovers(ctx, this.inFolder)
  }

  get canShare(): boolean {
    return this.files !== undefined && liveGrooveFilesReady(this.ctx.bridge.welcome)
  }

  get canLoad(): boolean {
    return this.canShare
  }

  wants(live: LiveNode): boolean {
    return live.type === 'groove' && this.canShare
  }

  async prepare(live: LiveNode, wanted: Wanted): Promise<{ ref: PackFileRef }> {
    if (!this.files) throw new Error(NOT_SHARED)
    const bytes = await takeFile(await this.exported(live.id, wanted), this.ctx)
    if (!wanted()) throw new Error(GROOVE_GONE)
    if (bytes.length > MAX_GROOVE_BYTES) {
      throw new Error(tooManyBytes("the groove's file", bytes.length, MAX_GROOVE_BYTES))
    }
    const source = grooveSource(grooveXml(bytes) ?? '')
    const name = grooveFileName(textProp(live, 'name'))
    const copy = await this.out.write(name, sharedGrooveBytes(bytes))
    const about = { kind: 'groove', liveId: live.id } as const
    const ref = await this.out.announce(this.files, copy, wanted, about).announced
    return { ref: source && isLibraryGroove(source) ? { ...ref, pack: source.pack } : ref }
  }

  private async exported(liveId: string, wanted: Wanted): Promise<string> {
    for (let attempt = 1; ; attempt++) {
      try {
        return (await this.ctx.bridge.exportGroove(liveId)).path
      } catch (error) {
        const mayPass = error instanceof GrooveFileError && PASSING_CODES.has(error.code)
        if (!mayPass || attempt === EXPORT_TRIES || !wanted()) throw error
      }
      await this.pauses.wait(RETRY_MS * attempt)
      if (!wanted()) throw new Error(GROOVE_GONE)
    }
  }

  plan(node: DocNode): GroovePlan | undefined {
    const { file } = node.props
    if (!isFileRef(file)) return undefined
    const ref: PackFileRef = file
    const name = textProp(node, 'name') ?? ''
    if (!this.canLoad) {
      // A groove of Live's library is made by its name.
      if (ref.pack) return undefined
      const message = `“${name}” is a groove of a collaborator's own, which comes as its file: this Live can't load one (Vantoro in it is out of date, or doesn't run fully: restart Live if Vantoro was just updated)`
      return { kind: 'unsupported', message }
    }
    const cached = this.samples.cachedPath(ref)
    if (!cached) return { kind: 'need', ref }
    const format = this.formats.check(ref.sha256, cached, this.ctx.bridge.welcome)
    if (!format.ok) {
      const message = `“${name}” is a groove your Live can't load: ${format.why}. It stays in the session for everyone, and the clips that use it play without it here.`
      return { kind: 'unsupported', message }
    }
    const path = join(this.inFolder, ref.sha256.slice(0, 16), grooveFileName(name))
    try {
      if (!this.made.has(path) || !fileStats(path)) {
        mkdirSync(dirname(path), { recursive: true })
        putFileAtomicSync(path, { data: loadableGrooveBytes(readPreset(cached)) })
        this.made.add(path)
      }
      return { kind: 'path', path }
    } catch (error) {
      const fields = { name, error: messageOf(error) }
      this.ctx.log.warn("could not make a copy of a groove's file for Live", fields)
      return { kind: 'need', ref }
    }
  }

  stop(): void {
    this.pauses.end()
  }
}
