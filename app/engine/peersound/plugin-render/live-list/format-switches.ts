// Which of Live's plug-in format switches the app turned on, and which of those the person turned off
// again. One that they turned off is never turned on a second time.
import { listOf, messageOf } from '@vantoro/core'
import type { SyncContext } from '../../../context/index.ts'
import { IndexFile, livePluginSwitchesReady } from '../../../live/index.ts'
import type { PluginFormat } from '../../../live/index.ts'

const FORMATS: readonly PluginFormat[] = ['vst2', 'vst3']
const LISTS = ['on', 'declined'] as const

type List = (typeof LISTS)[number]
type Context = Pick<SyncContext, 'bridge' | 'computer' | 'log'>

export class FormatSwitches {
  private readonly ctx: Context
  private readonly file: IndexFile
  /** False says more than no entry: a file that is read only later doesn't bring it back. */
  private readonly lists: Record<List, Map<PluginFormat, boolean>> = {
    on: new Map(),
    declined: new Map(),
  }

  constructor(ctx: Context, path: string) {
    this.ctx = ctx
    this.file = new IndexFile(path, ctx.computer, (stored) => this.merge(stored))
    this.file.load()
  }

  /** Whether Live is to be asked to turn the format's switch on. */
  async switchFor(format: PluginFormat): Promise<{ open: boolean; declined: boolean }> {
    const { bridge, log } = this.ctx
    const { on, declined } = this.lists
    const leave = { open: false, declined: false }
    if (!livePluginSwitchesReady(bridge.welcome)) return leave
    const gate = (await bridge.reloadLivePlugins({ peek: true })).gates?.[format]
    if (gate === undefined) return leave
    this.file.load()
    if (gate) {
      const was = declined.get(format)
      declined.set(format, false)
      if (was) await this.saveSwitches()
      return leave
    }
    if (on.get(format)) {
      on.set(format, false)
      declined.set(format, true)
      await this.saveSwitches()
      log.info(
        "the person turned off a switch of Live's that Vantoro had turned on: it stays off",
        { format },
      )
    }
    return declined.get(format) ? { open: false, declined: true } : { open: true, declined: false }
  }

  turnedOn(format: PluginFormat): Promise<void> {
    this.lists.on.set(format, true)
    return this.saveSwitches()
  }

  private merge(stored: Record<string, unknown>): void {
    for (const name of LISTS) {
      const list = this.lists[name]
      const entries = listOf(stored[name])
      for (const format of FORMATS) {
        if (entries.includes(format) && !list.has(format)) list.set(format, true)
      }
    }
  }

  private async saveSwitches(): Promise<void> {
    const formats = (name: List) => FORMATS.filter((format) => this.lists[name].get(format))
    try {
      await this.file.save(() => ({ on: formats('on'), declined: formats('declined') }))
    } catch (error) {
      this.ctx.log.warn("could not keep which of Live's switches Kestrin turned on", {
        error: messageOf(error),
      })
    }
  }
}
