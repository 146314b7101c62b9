// The side of a `PluginRender` that renders for the others.
import type { WarmSettings } from '../../../render/index.ts'
import type { ModuleFinder } from '../module-finder.ts'
import type { PluginRenderOptions } from '../options.ts'
import type { Roles } from '../roles.ts'
import type { OkChain, RenderScope } from '../scope.ts'
import { JobRunner } from './job-runner.ts'
import { RenderPublisher } from './render-publisher.ts'
import { StepLeader } from './step-leader.ts'
import { StepQueue } from './step-queue.ts'
import { StepRenderer } from './step-renderer.ts'
import { WarmKeeper } from './warm-keeper.ts'

export class RenderMaker {
  readonly runner: JobRunner
  private readonly warm: WarmKeeper
  private readonly publisher: RenderPublisher
  private readonly queue: StepQueue
  private readonly leader: StepLeader

  constructor(
    scope: RenderScope,
    roles: Roles,
    modules: ModuleFinder,
    options: PluginRenderOptions,
  ) {
    const runner = (this.runner = new JobRunner(scope, options))
    const { pool } = (this.warm = new WarmKeeper(scope, { roles, modules, runner }, options))
    const publisher = (this.publisher = new RenderPublisher(scope))
    const renderer = new StepRenderer(scope, { roles, modules, runner, publisher, pool })
    const queue = (this.queue = new StepQueue(scope, (unit) => renderer.dueStep(unit)))
    this.leader = new StepLeader(scope, { roles, queue, publisher })
  }

  /** At the start of a pass, also on a computer that renders nothing. */
  prepare(chains: readonly OkChain[]): void {
    this.warm.keepWarm(chains)
    this.publisher.settleProvisional()
  }

  isFailing(deviceId: string): boolean {
    return this.queue.isFailing(deviceId)
  }

  lead(chains: readonly OkChain[], need: ReadonlySet<string>): void {
    this.leader.lead(chains, need)
  }

  provideMissing(): Promise<void> {
    return this.publisher.provideMissing()
  }

  setWarm(settings: WarmSettings): void {
    this.warm.pool?.configure(settings)
  }

  switched(on: boolean): void {
    if (on) return this.queue.forgetFailures()
    this.cancelRenders()
    void this.warm.pool?.closeAll('renders switched off')
  }

  reset(): void {
    this.queue.forgetFailures()
    this.leader.forgetStaleTimes()
  }

  /** Leaves no render program running. */
  async stop(): Promise<void> {
    this.cancelRenders()
    await Promise.all([this.runner.stop(), this.warm.pool?.shutdown()])
  }

  private cancelRenders(): void {
    this.queue.cancel()
    this.leader.forgetStaleTimes()
  }
}
