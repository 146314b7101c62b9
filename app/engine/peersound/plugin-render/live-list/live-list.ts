// Adds the plug-ins that are installed here but unknown to Live, and the Player, to Live's plug-in list.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { KeyedTimers } from '../../../context/index.ts'
import { livePluginListReady, livePluginLoadReady } from '../../../live/index.ts'
import type { Computer, PluginFormat } from '../../../live/index.ts'
import { installedPlayerBundle, installedPlayerPath } from '../../player-install/index.ts'
import type { PluginRenderOptions } from '../options.ts'
import type { RenderScope } from '../scope.ts'
import { FormatSwitches } from './format-switches.ts'

const LIVE_ADD_AGAIN_MS = 600_000
/** Live may still be scanning when it answers. */
const LIVE_RETRIES_MS = [2500, 10_000]
const LIVE_TIDY_AFTER_SCAN_MS = 30_000

export type LiveAdd =
  | { state: 'failed'; at: number; reason: string }
  | {
      state: 'added'
      at: number
      /** Live reads no plug-ins of the format even now, and whether that is the person's doing. */
      off: boolean
      declined: boolean
      /** The app turned the format's switch on; `back`: the person's own plug-ins that came with it. */
      switched: { format: PluginFormat; back: string[] } | undefined
    }

export type AddState = LiveAdd | { state: 'off' } | { state: 'working' }

type Options = Pick<PluginRenderOptions, 'livePlugins' | 'playerModule'>

interface Module {
  path: string
  format: PluginFormat
  isPlayer: boolean
}

function installedPlayer(computer: Computer): string | undefined {
  const runsLive = computer.platform === 'win32' || computer.platform === 'darwin'
  const there = runsLive && existsSync(installedPlayerPath(computer))
  return there ? installedPlayerBundle(computer) : undefined
}

export class LiveList {
  /** How the Player's last addition ended. */
  playerAdd: LiveAdd | undefined

  private readonly scope: RenderScope
  private readonly options: Options
  private readonly added: () => void
  private readonly switches: FormatSwitches
  private readonly timers: KeyedTimers
  /** By the module's path in lower case. */
  private readonly outcomes = new Map<string, LiveAdd>()
  private readonly adding = new Set<string>()

  /** `added` is called when Live may load a plug-in that it didn't before. */
  constructor(scope: RenderScope, options: Options, added: () => void) {
    this.scope = scope
    this.options = options
    this.added = added
    this.switches = new FormatSwitches(scope.ctx, join(scope.dir, 'live-switches.json'))
    this.timers = new KeyedTimers(scope.ctx.clock)
  }

  liveAdd(path: string, format: PluginFormat): AddState {
    if (!livePluginLoadReady(this.scope.ctx.bridge.welcome)) return { state: 'off' }
    return this.add({ path, format, isPlayer: false })
  }

  playerToLive(): AddState {
    const { playerModule } = this.options
    const path = playerModule ? playerModule() : installedPlayer(this.scope.ctx.computer)
    return path ? this.add({ path, format: 'vst3', isPlayer: true }) : { state: 'off' }
  }

  async tidyLive(): Promise<void> {
    const { bridge, log } = this.scope.ctx
    if (!livePluginListReady(bridge.welcome)) return
    try {
      if (this.options.livePlugins?.tidy()) await bridge.reloadLivePlugins()
    } catch (error) {
      log.warn("could not tidy Live's plug-in list", { error: messageOf(error) })
    }
  }

  forgetOutcomes(): void {
    this.outcomes.clear()
    this.playerAdd = undefined
  }

  stop(): void {
    this.timers.clear()
  }

  private add(module: Module): AddState {
    const { ctx, switches, loop } = this.scope
    const { livePlugins } = this.options
    if (!livePlugins || !switches.addToLive || !livePluginListReady(ctx.bridge.welcome)) {
      return { state: 'off' }
    }
    const key = module.path.toLowerCase()
    if (this.adding.has(key)) return { state: 'working' }
    const last = this.outcomes.get(key)
    if (last && ctx.clock.monotonic() - last.at < LIVE_ADD_AGAIN_MS) return last
    this.adding.add(key)
    void this.addToLiveNow(livePlugins, module)
      .catch((error: unknown) => this.failure(messageOf(error)))
      .then((outcome) => {
        this.adding.delete(key)
        this.outcomes.set(key, outcome)
        if (module.isPlayer) this.playerAdd = outcome
        loop.schedule(0)
      })
    return { state: 'working' }
  }

  private failure(reason: string): LiveAdd {
    return { state: 'failed', at: this.scope.ctx.clock.monotonic(), reason }
  }

  private async addToLiveNow(
    list: NonNullable<Options['livePlugins']>,
    { path: module, format, isPlayer }: Module,
  ): Promise<LiveAdd> {
    const { ctx, loop } = this.scope
    const result = await list.add(module, format)
    if (!result.ok) return this.failure(result.reason)
    if (!loop.started) return this.failure('the session ended')
    const { open, declined } = await this.switches.switchFor(format)
    const back = open ? list.customOff(format) : []
    const live = await ctx.bridge.reloadLivePlugins({ open: open ? [format] : [] })
    const switched = live.opened.includes(format) ? { format, back } : undefined
    if (switched) await this.switches.turnedOn(format)
    ctx.log.info(
      isPlayer
        ? "the Vantoro Player was added to Live's plug-in list, and Live read it again"
        : 'Live read its plug-in list again',
      { module, already: result.already, ...live },
    )
    if (loop.started) this.followUp(!isPlayer, live.scanning && !result.already)
    const readsNone = live[format] === 0 || live.gates?.[format] === false
    const off = isPlayer && live.player ? !live.player.installed : readsNone
    return { state: 'added', at: ctx.clock.monotonic(), off, declined, switched }
  }

  private followUp(retry: boolean, scans: boolean): void {
    // Its scan may find the plug-in in a folder of its own, which makes the app's entry a double.
    if (scans) this.timers.set('tidy', LIVE_TIDY_AFTER_SCAN_MS, () => void this.tidyLive())
    if (!retry) return
    this.added()
    for (const ms of LIVE_RETRIES_MS) this.timers.set(`retry ${ms}`, ms, this.added)
  }
}
