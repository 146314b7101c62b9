// Decides in each pass which steps this computer renders: those whose first maker it is, and those that
// the makers before it have left stale for too long.
import { stepsToMake } from '../../../render/index.ts'
import type { StepMaker, StepPlan, TrackRenders } from '../../../render/index.ts'
import { tooLongMessage } from '../../messages/index.ts'
import type { Roles } from '../roles.ts'
import type { OkChain, RenderScope } from '../scope.ts'
import type { RenderPublisher } from './render-publisher.ts'
import type { StepQueue } from './step-queue.ts'
import {
  MAX_RENDER_SECONDS,
  clipsToRender,
  isRenderable,
  isStale,
  unitOf,
  withFiles,
  workKey,
} from './steps.ts'

interface Parts {
  roles: Roles
  queue: StepQueue
  publisher: RenderPublisher
}

type Renders = TrackRenders & { chain: OkChain }

const unitAt = ({ trackId, plugins }: OkChain, m: number): string =>
  unitOf(trackId, plugins[m]!.deviceId)

export class StepLeader {
  private readonly scope: RenderScope
  private readonly parts: Parts
  /** By unit: since when the same clips have been stale. */
  private readonly stale = new Map<string, { key: string; since: number }>()

  constructor(scope: RenderScope, parts: Parts) {
    this.scope = scope
    this.parts = parts
  }

  /** `need`: the devices whose sound this computer needs itself. */
  lead(chains: readonly OkChain[], need: ReadonlySet<string>): void {
    const { roles, queue } = this.parts
    const isWanted = (id: string): boolean => need.has(id) || roles.neededByOthers(id)
    const led = new Set(
      chains
        .filter(({ plugins }) => plugins.some(({ deviceId }) => roles.can.has(deviceId)))
        .filter(({ plugins }) => plugins.some(({ deviceId }) => isWanted(deviceId)))
        .flatMap(({ trackId }) => this.leadChain(trackId, isWanted)),
    )
    for (const unit of [...queue.armedUnits(), ...this.stale.keys()]) {
      if (led.has(unit)) continue
      queue.disarm(unit)
      this.stale.delete(unit)
    }
  }

  forgetStaleTimes(): void {
    this.stale.clear()
  }

  /** Returns the units that are to be made, by whomever. */
  private leadChain(trackId: string, isWanted: (deviceId: string) => boolean): string[] {
    const { ctx, model } = this.scope
    const { roles, publisher } = this.parts
    const { chain, ...rest } = model.rendersOf(ctx.client.doc, trackId)
    if (chain.kind !== 'ok') return []
    const renders = { ...rest, chain }
    const plan = roles.planOf(chain)
    const wanted = chain.plugins.flatMap(({ deviceId }, m) => (isWanted(deviceId) ? [m] : []))
    const steps = this.withFailover(renders, plan, wanted)
    const renderer = plan[steps.at(-1) ?? -1]?.[0]
    if (renderer && renderer.id === ctx.client.clientId) publisher.clearSilent(renders.clips)
    for (const m of steps) this.leadStep(renders, m, plan[m]!)
    return steps.map((m) => unitAt(chain, m))
  }

  /** A backup whose turn has come needs the step that it starts from. */
  private withFailover(renders: Renders, plan: StepPlan, wanted: readonly number[]): number[] {
    const steps = stepsToMake(plan, wanted)
    const sources = steps.flatMap((m) =>
      plan[m]!.filter(({ from }, rank) => from >= 0 && this.hasTurn(renders, m, rank)).map(
        ({ from }) => from,
      ),
    )
    const grows = sources.some((m) => !steps.includes(m))
    return grows ? this.withFailover(renders, plan, [...wanted, ...sources]) : steps
  }

  private leadStep(renders: Renders, m: number, makers: readonly StepMaker[]): void {
    const { ctx, notices } = this.scope
    const { queue, publisher } = this.parts
    const { chain, clips, timing } = renders
    const unit = unitAt(chain, m)
    const rank = makers.findIndex(({ id }) => id === ctx.client.clientId)
    // Every peer keeps the time, since it may become a maker, or the maker of a backup's source.
    this.stuckSince(renders, m)
    if (rank < 0) return queue.disarm(unit)
    const { from } = makers[rank]!
    publisher.noteCurrent(clips, m)
    if (rank === 0) publisher.dropLost(clips, m)
    for (const one of clips) {
      if (!isStale(one, m) || isRenderable(one, timing.tempo)) continue
      const minutes = MAX_RENDER_SECONDS / 60
      notices.warn(`long:${one.clip.id}`, one.clip.id, (where) => tooLongMessage(where, minutes))
    }
    const due = this.hasTurn(renders, m, rank) ? clipsToRender(renders, m, from) : []
    const left = due.length > 0 ? publisher.reuse(due, chain.plugins, m) : []
    const used = chain.plugins.slice(from + 1, m + 1)
    const ready = withFiles(this.scope, left, used, from)
    if (ready.length > 0) queue.arm(unit, workKey(ready, m))
    else queue.disarm(unit)
  }

  private hasTurn(renders: Renders, m: number, rank: number): boolean {
    const { loop, timings } = this.scope
    if (rank === 0) return true
    const since = this.stuckSince(renders, m)
    return since !== undefined && loop.reached(since + rank * timings.failoverMs)
  }

  /** Any change of the stale clips, by an edit or by renders that came, starts the time anew. */
  private stuckSince(renders: Renders, m: number): number | undefined {
    const unit = unitAt(renders.chain, m)
    const key = workKey(clipsToRender(renders, m), m)
    if (key === '') this.stale.delete(unit)
    else if (this.stale.get(unit)?.key !== key) {
      this.stale.set(unit, { key, since: this.scope.ctx.clock.monotonic() })
    }
    return this.stale.get(unit)?.since
  }
}
