// The data that Max for Live devices keep beside their knobs: shared as a file, small ones inside the
// document too, and put into this Live's devices.
import { readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isFileRef } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import {
  EMPTY_BLOB_SIG,
  NO_BLOB,
  blobStanding,
  deviceName,
  isViewer,
  sessionHasBlob,
  textProp,
} from '../../../context/index.ts'
import type {
  BlobManager,
  BlobPlan,
  BlobRef,
  PreparedBlob,
  Wanted,
} from '../../../context/index.ts'
import { isMaxClass, liveBlobsReady } from '../../../live/index.ts'
import type { LiveNode } from '../../../live/index.ts'
import { AppliedFiles } from '../applied-files.ts'
import { consuming, fileStats } from '../disk.ts'
import {
  DEVICE_GONE,
  NOT_SHARED,
  ShareError,
  shortFileName,
  tooManyBytes,
} from '../manager-parts.ts'
import type { LocalCopies, ManagerContext, SessionFiles } from '../manager-parts.ts'
import { ShareCopies } from '../share-copies.ts'
import { BlobInputs, INLINE_BLOB_BYTES, inlineBytes } from './blob-inputs.ts'
import { BlobSets } from './blob-sets.ts'
import type { GivenBlob } from './blob-sets.ts'
import { blobValuesApart, givenBytes, sameBlob, wordOfBytes } from './blob-values.ts'

const MAX_BLOB_BYTES = 256 * 1024

export class BlobStates extends AppliedFiles implements BlobManager {
  private readonly ctx: ManagerContext
  private readonly files: SessionFiles | undefined
  private readonly samples: LocalCopies
  private readonly out: ShareCopies
  private readonly inputs: BlobInputs
  private readonly sets: BlobSets

  constructor(
    ctx: ManagerContext,
    files: SessionFiles | undefined,
    samples: LocalCopies,
    dir: string,
  ) {
    super()
    this.ctx = ctx
    this.files = files
    this.samples = samples
    this.sets = new BlobSets(ctx.clock)
    this.inputs = new BlobInputs(ctx, join(dir, 'blobstate'))
    this.out = new ShareCopies(ctx, join(dir, 'blobstate', 'out'))
    void this.out.tidy()
  }

  get available(): boolean {
    return this.files !== undefined && liveBlobsReady(this.ctx.bridge.welcome)
  }

  wants({ type, props }: LiveNode): boolean {
    return type === 'device' && typeof props._blobsig === 'string' && isMaxClass(props.className)
  }

  noteEmptied(id: string): { blob: null; blobSig: string } {
    this.noteApplied(id, NO_BLOB, EMPTY_BLOB_SIG)
    return { blob: null, blobSig: EMPTY_BLOB_SIG }
  }

  override forget(id: string): void {
    super.forget(id)
    this.sets.forget(id)
  }

  setLately(id: string, ms: number): boolean {
    return this.sets.setLately(id, ms)
  }

  noteSetting(id: string, sha: string, wordBefore: string | undefined, path: string): void {
    this.sets.noteSetting(id, sha, wordBefore, path)
  }

  noteSet(id: string, ok: boolean, word?: string, crc?: number, sha?: string): void {
    this.sets.noteSet(id, ok, word, crc, sha)
  }

  takeOwnForm(id: string, word: string): string | undefined {
    return this.sets.takeOwnForm(id, word)
  }

  noteRefused(id: string, sha: string | undefined): boolean {
    const set = this.sets.refuted(id, sha)
    if (!set) {
      this.sets.noteSet(id, false, undefined, undefined, sha)
      return false
    }
    this.giveAgain(id)
    // A new device tells its first word only after it was given the blob.
    if (set.wordBefore === undefined) super.forget(id)
    else this.noteKnown(id, set.wordBefore)
    return true
  }

  sessionBytes(ref: BlobRef): Buffer | null {
    const inline = inlineBytes(ref)
    const cached = inline ? null : this.samples.cachedPath(ref)
    try {
      return cached && !isTooLarge(cached) ? readFileSync(cached) : inline
    } catch {
      return null
    }
  }

  async prepare(
    live: LiveNode,
    wanted: Wanted,
    session?: BlobRef | null,
    id?: string,
    loading?: () => boolean,
  ): Promise<PreparedBlob> {
    if (!this.files) throw new Error(NOT_SHARED)
    const sig = textProp(live, '_blobsig') ?? ''
    const bytes = givenBytes(live, sig) ?? (await this.exported(live.id))
    assertShareable(bytes.length)
    if (!wanted()) throw new Error(DEVICE_GONE)

    const earlier = this.earlierBlobs(session, id)
    const same = earlier.find((blob) => sameBlob(bytes, blob.bytes))
    if (same) return { same: same.sha, sig }
    if (loading?.())
      return { load: earlier[0] ? blobValuesApart(bytes, earlier[0].bytes) : null, sig }

    const name = `${shortFileName(deviceName(live, 'max device'))} blob.bin`
    const copy = await this.out.write(name, bytes)
    const about = { kind: 'blob', liveId: live.id } as const
    const ref = await this.out.announce(this.files, copy, wanted, about).announced
    const inline = bytes.length <= INLINE_BLOB_BYTES && bytes.length === ref.size
    return {
      ref: inline ? { ...ref, data: bytes.toString('base64') } : ref,
      sig,
      blobSig: wordOfBytes(bytes),
    }
  }

  private async exported(liveId: string): Promise<Buffer> {
    const { path, n } = await this.ctx.bridge.exportBlob(liveId)
    return consuming(path, this.ctx, () => {
      assertShareable(n)
      return readFile(path)
    })
  }

  /** The session's blob, then those just put into the device, the newest first. */
  private earlierBlobs(session: BlobRef | null | undefined, id: string | undefined): GivenBlob[] {
    const bytes = session && this.sessionBytes(session)
    const given = id === undefined ? [] : this.sets.givenLately(id).toReversed()
    return bytes ? [{ sha: session.sha256, bytes }, ...given] : given
  }

  plan(node: DocNode, live: LiveNode | undefined): BlobPlan | undefined {
    const { id, props } = node
    if (node.type !== 'device' || !live || !sessionHasBlob(props) || !this.available)
      return undefined
    const ref = isFileRef(props.blob) ? props.blob : null
    const sha = ref?.sha256 ?? NO_BLOB
    const word = textProp(live, '_blobsig')
    const { ahead, behind } = blobStanding(this, node, live)
    // Live soon says what a new patch holds, and never what one holds that it can't run.
    const isUntold = word === undefined && live.props._pmissing !== true
    if (!behind || (isUntold && !ref)) return undefined
    const cached = ref && this.samples.cachedPath(ref)
    if (cached && isTooLarge(cached)) return undefined
    if (ref && word !== undefined && this.holdsAlready(live, word, ref)) {
      this.noteApplied(id, sha, word)
      return undefined
    }
    if (ahead && !isViewer(this.ctx)) return { kind: 'wait' }
    const path = ref ? (this.inputs.inlineFile(ref) ?? cached) : this.inputs.emptyFile()
    if (path) return { kind: 'apply', path, sha }
    return ref ? { kind: 'need', ref } : undefined
  }

  private holdsAlready(live: LiveNode, word: string, ref: BlobRef): boolean {
    const held = givenBytes(live, word)
    const session = held && this.sessionBytes(ref)
    return held !== null && session !== null && sameBlob(held, session)
  }
}

/** A collaborator may name any file of the session, and to read one of gigabytes holds the event loop. */
const isTooLarge = (path: string): boolean => (fileStats(path)?.size ?? 0) > MAX_BLOB_BYTES

function assertShareable(bytes: number): void {
  if (bytes <= MAX_BLOB_BYTES) return
  throw new ShareError('too_big', tooManyBytes('the blob', bytes, MAX_BLOB_BYTES))
}
