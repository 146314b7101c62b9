// Who renders which step. Nobody is in charge: every peer works out the same plan from the presences.
import { planSteps } from '../../render/index.ts'
import type { StepPlan } from '../../render/index.ts'
import { hasOwnVersion } from '../base/own-versions.ts'
import { peersListing } from '../base/render-words.ts'
import { hasBackup } from '../sound/clip-captures.ts'
import type { ModuleFinder } from './module-finder.ts'
import { deviceIds } from './scope.ts'
import type { OkChain, RenderScope } from './scope.ts'

export class Roles {
  /** The devices that this computer can render now, and those whose content check still runs. */
  can: ReadonlySet<string> = new Set()
  soon: ReadonlySet<string> = new Set()

  private readonly scope: RenderScope
  private readonly modules: ModuleFinder

  constructor(scope: RenderScope, modules: ModuleFinder) {
    this.scope = scope
    this.modules = modules
  }

  get mayRender(): boolean {
    const { switches, ctx, tool } = this.scope
    return switches.render && ctx.client.role !== 'viewer' && tool() !== undefined
  }

  update(chains: readonly OkChain[], isFailing: (deviceId: string) => boolean): void {
    const { ctx, neighbours } = this.scope
    const { content } = neighbours
    const isLeft = (id: string): boolean => isFailing(id) && hasBackup(ctx, id)
    const made = chains.filter(({ trackId }) => !hasOwnVersion(ctx, trackId))
    // The render program is looked for on the disk, which most passes needn't.
    const renders = made.length > 0 && this.mayRender
    const plugins = renders ? made.flatMap((chain) => chain.plugins) : []
    const installed = deviceIds(plugins.filter((plugin) => this.modules.fileOf(plugin)))
    this.can = new Set(installed.filter((id) => content?.rendersHere(id) !== false && !isLeft(id)))
    this.soon = new Set(installed.filter((id) => !this.can.has(id) && content?.rendersSoon(id)))
  }

  planOf({ plugins }: OkChain): StepPlan {
    const { ctx, neighbours } = this.scope
    const { clientId = '', peers } = ctx.client
    const ids = deviceIds(plugins)
    // A collaborator may have picked another patch since the last pass, whose samples may not be here.
    const own = ids.filter(
      (id) => this.can.has(id) && neighbours.content?.rendersHere(id) !== false,
    )
    const others = peers
      .filter(({ role }) => role !== 'viewer')
      .map(({ clientId: id, focus }) => ({ id, can: new Set(focus?.render?.can) }))
    return planSteps(ids, [{ id: clientId, can: new Set(own) }, ...others])
  }

  /** A viewer's need counts like anybody's. */
  neededByOthers(deviceId: string): boolean {
    return peersListing(this.scope.ctx.client.peers, 'need', deviceId).length > 0
  }
}
