// Which of Live's plug-in format switches the app turned on, and which of those the person turned off
// again. One that they turned off is never turned on a second time.
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { Queue, isPlainObject, messageOf, parseJson } from '@vantoro/core'
import type { SyncContext } from '../../../context/index.ts'
import { livePluginSwitchesReady, replaceFile } from '../../../live/index.ts'
import type { PluginFormat } from '../../../live/index.ts'

const FORMATS: readonly PluginFormat[] = ['vst2', 'vst3']
const LISTS = ['on', 'declined'] as const

type List = (typeof LISTS)[number]
type Context = Pick<SyncContext, 'bridge' | 'computer' | 'log'>

export class FormatSwitches {
  private readonly ctx: Context
  private readonly path: string
  /** False says more than no entry: a file that is read only later doesn't bring it back. */
  private readonly lists: Record<List, Map<PluginFormat, boolean>> = {
    on: new Map(),
    declined: new Map(),
  }
  private loaded = false
  private readonly saves = new Queue()

  constructor(ctx: Context, path: string) {
    this.ctx = ctx
    this.path = path
    this.loadSwitches()
  }

  /** Whether Live is to be asked to turn the format's switch on. */
  async switchFor(format: PluginFormat): Promise<{ open: boolean; declined: boolean }> {
    const { bridge, log } = this.ctx
    const { on, declined } = this.lists
    const leave = { open: false, declined: false }
    if (!livePluginSwitchesReady(bridge.welcome)) return leave
    const gate = (await bridge.reloadLivePlugins({ peek: true })).gates?.[format]
    if (gate === undefined) return leave
    this.loadSwitches()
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

  private loadSwitches(): void {
    if (this.loaded) return
    const text = this.ctx.computer.folders.readIndexSync(this.path)
    if (text === undefined) return
    this.loaded = true
    const stored = parseJson(text ?? '')
    for (const name of LISTS) {
      const list = this.lists[name]
      const entries = isPlainObject(stored) && Array.isArray(stored[name]) ? stored[name] : []
      for (const format of FORMATS) {
        if (entries.includes(format) && !list.has(format)) list.set(format, true)
      }
    }
  }

  private saveSwitches(): Promise<void> {
    return this.saves.run(() => this.write())
  }

  /** A file that can't be read just now is not overwritten. */
  private async write(): Promise<void> {
    const { computer, log } = this.ctx
    this.loadSwitches()
    if (!this.loaded) return
    const [on, declined] = LISTS.map((name) =>
      FORMATS.filter((format) => this.lists[name].get(format)),
    )
    try {
      await mkdir(dirname(this.path), { recursive: true })
      await replaceFile(this.path, `${JSON.stringify({ on, declined })}\n`, undefined, computer)
    } catch (error) {
      log.warn("could not keep which of Live's switches Kestrin turned on", {
        error: messageOf(error),
      })
    }
  }
}
