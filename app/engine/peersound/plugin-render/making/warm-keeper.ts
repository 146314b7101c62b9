// Keeps the pool of warm instances to the chains that this computer can render, and opens a chain ahead
// of its first render once a peer needs it.
import { dirname } from 'node:path'
import { WarmRenders } from '../../../render/index.ts'
import type { SessionState } from '../../../render/index.ts'
import { jobPlugin } from '../../base/job-plugins.ts'
import type { ModuleFinder } from '../module-finder.ts'
import type { PluginRenderOptions } from '../options.ts'
import type { Roles } from '../roles.ts'
import type { OkChain, RenderScope } from '../scope.ts'
import type { JobRunner } from './job-runner.ts'
import { requestFor, songPart } from './jobs.ts'

interface Parts {
  roles: Roles
  modules: ModuleFinder
  runner: JobRunner
}

export class WarmKeeper {
  readonly pool: WarmRenders | undefined
  private readonly scope: RenderScope
  private readonly parts: Parts
  /** By track: the devices and states that were opened ahead. */
  private readonly primed = new Map<string, string>()

  constructor(
    scope: RenderScope,
    parts: Parts,
    { run, warm = run ? false : {} }: PluginRenderOptions,
  ) {
    const { ctx, neighbours, dir } = scope
    this.scope = scope
    this.parts = parts
    if (warm === false) return
    this.pool = new WarmRenders({
      ...warm,
      computer: ctx.computer,
      exe: () => parts.runner.servingTool(),
      gate: (deviceId, sha256) => neighbours.content?.allows(deviceId, sha256) !== false,
      dir: dirname(dir),
      log: ctx.log,
      folderOut: () => ctx.folder.out(),
    })
  }

  keepWarm(chains: readonly OkChain[]): void {
    const { pool, scope } = this
    const { roles, runner } = this.parts
    if (!pool) return
    pool.retain(roles.can)
    const held = pool.devices()
    const states = new Map<string, SessionState>()
    for (const plugin of chains.flatMap(({ plugins }) => plugins)) {
      if (!held.has(plugin.deviceId)) continue
      const file = (): string | undefined => scope.fetches.pathOf(plugin.state)
      states.set(plugin.deviceId, { sha: plugin.state.sha256, file, own: runner.isTrusted(plugin) })
    }
    pool.refresh(states)

    for (const trackId of this.primed.keys()) {
      if (!chains.some((chain) => chain.trackId === trackId)) this.primed.delete(trackId)
    }
    for (const chain of chains) {
      const ours = chain.plugins.every(
        (one) => roles.can.has(one.deviceId) && runner.isTrusted(one),
      )
      const needed = ours && chain.plugins.some(({ deviceId }) => roles.neededByOthers(deviceId))
      if (needed) void this.primeWarm(pool, chain)
    }
  }

  private async primeWarm(pool: WarmRenders, { trackId, plugins: used }: OkChain): Promise<void> {
    const { scope } = this
    const key = used.map(({ deviceId, state }) => `${deviceId}:${state.sha256}`).join(',')
    if (this.primed.get(trackId) === key) return
    const plugins = used.flatMap((plugin) => {
      const found = this.parts.modules.fileOf(plugin)
      const statePath = scope.samples.cachedPath(plugin.state)
      return found && statePath ? [jobPlugin(plugin, found, statePath)] : []
    })
    if (plugins.length < used.length) return
    this.primed.set(trackId, key)
    if (!(await pool.prime(requestFor({ ...songPart(scope), plugins, clips: [] }, used)))) return
    scope.ctx.log.info('opened a plug-in ahead of its first render for the others', {
      track: trackId,
      plugins: used.map(({ name }) => name),
    })
  }
}
