// Has the lacking plug-ins that are installed here added to Live's list, and tells the person how that
// went, or what to do.
import { livePluginLoadReady } from '../../../live/index.ts'
import type { ChainPlugin } from '../../../render/index.ts'
import { WaitTimes } from '../../base/wait-times.ts'
import {
  addedNotTakenMessage,
  addedToLiveMessage,
  formatOffMessage,
  missingHereMessage,
  notAddedMessage,
  playerMissingMessage,
  playerNotAddedMessage,
  rescanMessage,
  switchedOnMessage,
} from '../../messages/index.ts'
import type { ModuleFinder } from '../module-finder.ts'
import type { OkChain, RenderScope } from '../scope.ts'
import type { LiveAdd, LiveList } from './live-list.ts'

/** How long Live gets to take a plug-in that was added. */
const LIVE_ADD_GRACE_MS = 45_000

export class ListNotices {
  private readonly scope: RenderScope
  private readonly list: LiveList
  private readonly modules: ModuleFinder
  private readonly installedSince: WaitTimes

  constructor(scope: RenderScope, list: LiveList, modules: ModuleFinder) {
    this.scope = scope
    this.list = list
    this.modules = modules
    this.installedSince = new WaitTimes(scope)
  }

  /** All plug-ins of the chains that don't play here. */
  lookAfter(lacking: readonly ChainPlugin[]): void {
    const { here, notices } = this.scope
    const installed = new Set<string>()
    for (const plugin of lacking) {
      const id = plugin.deviceId
      const found = this.modules.fileOf(plugin)
      if (here.isPlaceholder(id)) {
        notices.clear(`missing:${id}:${!found}`)
        notices.info(`missing:${id}:${Boolean(found)}`, id, (where) =>
          missingHereMessage(where, here.nameOf(plugin), Boolean(found)),
        )
      }
      if (!found || here.isSilent(id) || here.isKeptOut(id)) continue
      installed.add(id)
      this.installedSince.start(id)
      this.add(plugin, found.module)
    }
    this.installedSince.keepOnly(installed)
  }

  tellPlayerSwitch(): void {
    this.tellSwitch(this.list.playerAdd, '', 'the Vantoro Player')
  }

  /** For a chain that plays on a shadow track because Live has no Player. */
  tellPlayerMissing({ trackId, plugins }: OkChain): void {
    const { notices } = this.scope
    const add = this.list.playerAdd
    const where = (): string => notices.where(plugins[0]!.deviceId)
    if (add?.state === 'failed') {
      notices.info('player-live-add', trackId, () =>
        playerNotAddedMessage(where(), add.reason || 'it failed'),
      )
    } else if (add?.off) {
      notices.info('player-format-off', trackId, () =>
        formatOffMessage(where(), 'The Vantoro Player', 'vst3', add.declined),
      )
    } else notices.info('player-missing', trackId, () => playerMissingMessage(where()))
  }

  private add(plugin: ChainPlugin, module: string): void {
    const { ctx, here, notices, loop, timings } = this.scope
    const { deviceId: id, format } = plugin
    const name = here.nameOf(plugin)
    const add = this.list.liveAdd(module, format)
    if (add.state === 'working') return
    if (add.state === 'off') {
      if (!this.installedSince.lasted(id, timings.rescanNoticeMs)) return
      const loads = livePluginLoadReady(ctx.bridge.welcome)
      return notices.info(`rescan:${id}`, id, (where) => rescanMessage(where, name, loads))
    }
    if (add.state === 'failed') {
      const why = add.reason || 'it failed'
      return notices.info(`live-add:${id}`, id, (where) => notAddedMessage(where, name, why))
    }
    this.tellSwitch(add, id, name)
    if (add.off) {
      return notices.info(`format-off:${id}`, id, (where) =>
        formatOffMessage(where, name, format, add.declined),
      )
    }
    notices.done(`live-added:${id}`, id, (where) => addedToLiveMessage(where, name))
    if (loop.reached(add.at + LIVE_ADD_GRACE_MS)) {
      notices.info(`live-not-taken:${id}`, id, (where) => addedNotTakenMessage(where, name))
    }
  }

  private tellSwitch(add: LiveAdd | undefined, id: string, name: string): void {
    if (add?.state !== 'added' || !add.switched) return
    const { format, back } = add.switched
    this.scope.notices.done(`live-switch:${format}`, id, () =>
      switchedOnMessage(name, format, back),
    )
  }
}
