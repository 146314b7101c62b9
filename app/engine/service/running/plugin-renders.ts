// The person's settings for hearing and rendering plug-ins: given to each new session, and to the
// running one when they change.
import { join } from 'node:path'
import type { PluginRender } from '../../peersound/index.ts'
import type { SessionOptions } from '../../session/index.ts'
import { LivePlugins, liveScannerPath, runningFromWelcome } from '../../setup/index.ts'
import type { Flow, ServiceContext } from '../base/index.ts'

const MIB = 2 ** 20

export class PluginRenders implements Flow {
  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.events.on('settingsChanged', (changed) => {
      const render = ctx.current?.session.sync.render
      if (!render) return
      this.applyTo(render)
      if ('renderWarm' in changed || 'renderWarmMemoryMb' in changed) render.setWarm(this.warm())
      if ('pluginFolders' in changed) render.catalog.retryMissing()
    })
  }

  sessionOptions(): Partial<SessionOptions> {
    const { state, config, options } = this.ctx
    const { hearPlugins, renderPlugins, pluginPlayer, addPluginsToLive } = state.settings
    return {
      render: {
        hear: hearPlugins,
        render: renderPlugins,
        player: pluginPlayer,
        addToLive: addPluginsToLive,
        warm: { ...this.warm(), maxInstances: config.current.renderWarmInstances },
        folders: () => state.settings.pluginFolders,
        // A virtual Live has nothing to do with the list of a real one on this computer.
        livePlugins: options.bridge ? undefined : this.livePlugins(),
      },
    }
  }

  private applyTo(render: PluginRender): void {
    const { settings } = this.ctx.state
    render.setHear(settings.hearPlugins)
    render.setRender(settings.renderPlugins)
    render.setPlayer(settings.pluginPlayer)
    render.setAddToLive(settings.addPluginsToLive)
  }

  private warm(): { enabled: boolean; memoryCap: number } {
    const { renderWarm, renderWarmMemoryMb } = this.ctx.state.settings
    return { enabled: renderWarm, memoryCap: renderWarmMemoryMb * MIB }
  }

  private livePlugins(): LivePlugins {
    const { computer, cacheDir, log, live } = this.ctx
    const scanner = (): Promise<string | undefined> => {
      const running = runningFromWelcome(live.welcome)
      return liveScannerPath(computer, { running: running && [running] })
    }
    return new LivePlugins({ computer, work: join(cacheDir, 'live-plugins'), scanner, log })
  }
}
