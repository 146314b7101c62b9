// The audio that Loopers have recorded: shared as one file each, and put into this Live's Loopers.
import { join } from 'node:path'
import { isFileRef } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import {
  EMPTY_LOOP_SIG,
  NO_LOOP,
  crcText,
  isViewer,
  loopHeld,
  loopStanding,
  textProp,
} from '../../context/index.ts'
import type { LoopManager, LoopPlan, PreparedLoop, Wanted } from '../../context/index.ts'
import { liveLoopsReady } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { AppliedFiles } from './applied-files.ts'
import { consuming } from './disk.ts'
import {
  DEVICE_GONE,
  NOT_SHARED,
  ShareError,
  shortFileName,
  tooManyBytes,
} from './manager-parts.ts'
import type { LocalCopies, ManagerContext, SessionFiles } from './manager-parts.ts'
import { ShareCopies } from './share-copies.ts'

const MAX_LOOP_BYTES = 512 * 2 ** 20

export class LoopStates extends AppliedFiles implements LoopManager {
  private readonly ctx: ManagerContext
  private readonly files: SessionFiles | undefined
  private readonly samples: LocalCopies
  private readonly out: ShareCopies
  private readonly theirs = new Map<string, string>()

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
    this.out = new ShareCopies(ctx, join(dir, 'loops', 'out'))
    void this.out.tidy()
  }

  get available(): boolean {
    return this.files !== undefined && liveLoopsReady(this.ctx.bridge.welcome)
  }

  wants({ type, props }: LiveNode): boolean {
    return type === 'device' && props.className === 'Looper' && typeof props._loop === 'string'
  }

  noteTheirs(id: string, word: string): void {
    this.noteKnown(id, word)
    this.theirs.set(id, word)
  }

  theirsOf(id: string): string | undefined {
    return this.theirs.get(id)
  }

  noteEmptied(id: string, word?: string): { loop: null; loopSig: string } {
    this.noteApplied(id, NO_LOOP, word)
    return { loop: null, loopSig: EMPTY_LOOP_SIG }
  }

  override forget(id: string): void {
    super.forget(id)
    this.theirs.delete(id)
  }

  async prepare(live: LiveNode, wanted: Wanted): Promise<PreparedLoop> {
    if (!this.files) throw new Error(NOT_SHARED)
    const { path, frames, crc, size } = await this.ctx.bridge.exportLoop(live.id)
    const copy = await consuming(path, this.ctx, async () => {
      if (frames === 0) return null
      if (size > MAX_LOOP_BYTES) {
        throw new ShareError('too_big', tooManyBytes('the loop', size, MAX_LOOP_BYTES))
      }
      if (!wanted()) throw new Error(DEVICE_GONE)
      const name = shortFileName(textProp(live, 'name') || 'Looper')
      return this.out.write(`${name} loop.loop`, { from: path })
    })
    if (copy === null) return { empty: true }
    const { announced } = this.out.announce(this.files, copy, wanted, {
      kind: 'loop',
      liveId: live.id,
    })
    return { ref: await announced, sig: `${crcText(crc)}:${frames}` }
  }

  plan(node: DocNode, live: LiveNode | undefined): LoopPlan | undefined {
    if (node.type !== 'device' || !live || !this.wants(live) || !this.available) return undefined
    const { ahead, behind } = loopStanding(this, node, live)
    if (!behind) return undefined
    if (ahead && !isViewer(this.ctx)) return { kind: 'wait' }
    const ref = isFileRef(node.props.loop) ? node.props.loop : null
    if (!ref) {
      const isHeld = loopHeld(textProp(live, '_loop')!)
      return isHeld ? { kind: 'apply', path: null, sha: NO_LOOP } : undefined
    }
    const path = this.samples.cachedPath(ref)
    return path ? { kind: 'apply', path, sha: ref.sha256 } : { kind: 'need', ref }
  }
}
