// What the components of one `EffectRenders` share.
import { messageOf } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import type { Samples } from '../../capture/index.ts'
import type { PresetManager, SyncContext } from '../../context/index.ts'
import { innerNameHere, unitPluginOf } from '../../render/index.ts'
import type {
  ChainPlugin,
  JobClipExact,
  LiveClipRenders,
  OkLiveChain,
  RenderModel,
} from '../../render/index.ts'
import type { FileSync } from '../../storage/index.ts'
import { FileFetches } from '../base/file-fetches.ts'
import type { LostFiles } from '../base/lost-files.ts'
import type { EffectDeps } from '../base/ports.ts'
import { peersListing } from '../base/render-words.ts'
import { FAILOVER_MS, WaitTimes } from '../base/wait-times.ts'
import type { PassLoop } from '../passes/pass-loop.ts'
import { hasBackup, otherEditors } from '../sound/clip-captures.ts'

const MAX_TRIES = 3
const SELDOM_MS = 300_000
export const MAX_JOB_CLIPS = 8
/** How soon to look again while Live is still loading a rack. */
export const RACK_LOOK_MS = 3000
/** Times the failures in a row: how long a backup has the unit to itself. */
const UNIT_REST_MS = 120_000
const MOST_TOLD = 2000

export interface EffectRendersDeps extends EffectDeps {
  files: FileSync | undefined
  samples: Pick<Samples, 'cachedPath'>
  presets: PresetManager
  model: RenderModel
}

/** One clip's sound after one unit, to be made under the step's signature. */
export interface Work {
  trackId: string
  deviceId: string
  /** The plug-ins that the render applies, in order. */
  used: readonly ChainPlugin[]
  one: LiveClipRenders
  sig: string
  tempo: number
  exact: JobClipExact | undefined
}

export class EffectScope {
  readonly ctx: SyncContext
  readonly model: RenderModel
  readonly deps: EffectRendersDeps
  readonly loop: PassLoop
  /** The output folder. */
  readonly dir: string
  readonly retryMs: number
  readonly where: (id: string) => string
  readonly fetches: FileFetches
  readonly lost: LostFiles
  /** By signature, of all that this computer could make. */
  private readonly dueSince: WaitTimes
  private readonly due = new Set<string>()
  /** By signature, and by unit. */
  private readonly failures = new Map<string, { n: number; until: number }>()
  private readonly told = new Set<string>()

  constructor(parts: Pick<EffectScope, 'ctx' | 'deps' | 'loop' | 'dir' | 'retryMs' | 'where'>) {
    this.ctx = parts.ctx
    this.deps = parts.deps
    this.model = parts.deps.model
    this.loop = parts.loop
    this.dir = parts.dir
    this.retryMs = parts.retryMs
    this.where = parts.where
    this.lost = parts.deps.lost
    this.dueSince = new WaitTimes(parts)
    this.fetches = new FileFetches({ ...parts.deps, ctx: parts.ctx, loop: parts.loop })
  }

  event(event: string): void {
    this.ctx.log.info("a plug-in effect's sound for the others", { event })
  }

  /** Says once for each signature why its sound is left to Live. */
  leaveToLive(sig: string, event: string): void {
    if (this.told.has(sig)) return
    if (this.told.size > MOST_TOLD) this.told.clear()
    this.told.add(sig)
    this.event(event)
  }

  /** For a file that was here when its work was planned. */
  local(ref: FileRef): string {
    const path = this.fetches.pathOf(ref)
    if (path === undefined) throw new Error(`${ref.name} isn't here any more`)
    return path
  }

  pluginOf(unitId: string): ChainPlugin | undefined {
    const { ctx } = this
    return unitPluginOf(ctx.client.doc, unitId, (rackId, path) => innerNameHere(ctx, rackId, path))
  }

  /** When this computer can render the plug-in; "soon" is once its content is checked. */
  async renders(plugin: ChainPlugin): Promise<'now' | 'soon' | undefined> {
    const { deps } = this
    const now = deps.rendersHere(plugin.deviceId)
    if (!(now || deps.rendersSoon(plugin.deviceId)) || !(await deps.fileFor(plugin)))
      return undefined
    return now ? 'now' : 'soon'
  }

  /** False when its devices have changed since: their change brings another pass. */
  isCurrent({ trackId, units }: OkLiveChain): boolean {
    const { chain } = this.model.liveRendersOf(this.ctx.client.doc, trackId)
    return chain.kind === 'ok' && units.every(({ key }, i) => key === chain.units[i]?.key)
  }

  /** When it only has to wait, a pass is scheduled for then. */
  mayTry(deviceId: string, key: string): boolean {
    const me = this.ctx.client.clientId ?? ''
    const rank = peersListing(otherEditors(this.ctx), 'can', deviceId).filter(
      ({ clientId }) => clientId < me,
    ).length
    this.due.add(key)
    if (!this.dueSince.lasted(key, rank * FAILOVER_MS)) return false
    const failure = this.failures.get(key)
    return !failure || this.loop.reached(failure.until)
  }

  /** Forgets since when the sounds are due that were not asked for since the last call. */
  passed(): void {
    this.dueSince.keepOnly(this.due)
    this.due.clear()
  }

  /** For a while after it failed at the unit again and again. */
  leavesToBackup(deviceId: string): boolean {
    const { n = 0, until = 0 } = this.failures.get(deviceId) ?? {}
    return n >= MAX_TRIES && !this.loop.reached(until) && hasBackup(this.ctx, deviceId)
  }

  /**
   * Returns how often it has failed; the n-th failure waits n times `waitMs`, and after too many it is
   * tried again now and then. Without the render program it is no failure of the plug-in's.
   */
  countFailure(key: string, waitMs = this.retryMs): number {
    if (this.deps.tool() === undefined) return 0
    const n = (this.failures.get(key)?.n ?? 0) + 1
    const ms = n < MAX_TRIES ? waitMs * n : Math.max(waitMs * n, SELDOM_MS)
    this.failures.set(key, { n, until: this.ctx.clock.monotonic() + ms })
    return n
  }

  unitFailed(deviceId: string): void {
    if (this.countFailure(deviceId, UNIT_REST_MS) >= MAX_TRIES) this.loop.schedule(0)
  }

  failed({ sig, deviceId }: Work, from: string, error: unknown): void {
    const n = this.countFailure(sig)
    this.unitFailed(deviceId)
    const seldom = n < MAX_TRIES ? '' : ': tried again every 5 minutes'
    this.event(
      `${this.where(deviceId)}: its sound could not be made from ${from} (${messageOf(error)})${seldom}`,
    )
    if (!seldom) this.loop.schedule(this.retryMs * n)
  }

  succeeded({ sig, deviceId }: Work): void {
    this.failures.delete(sig)
    this.failures.delete(deviceId)
  }
}
