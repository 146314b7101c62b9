// Which plug-ins Live loads: those in its own folders and in its database, as they were when it last
// read its list, and only of formats whose switch is on. The plug-ins in its own folders are VST3s.
import type { Live } from './live.ts'
import { listedPlugins } from './scanner/database.ts'
import type { Format } from './scanner/database.ts'

const FORMATS: readonly Format[] = ['vst2', 'vst3']
/** Its bundle on macOS still has the app's former name. */
const PLAYER = ['Vantoro Player', 'Kestrin Player']
const SCAN_MS = 1000

export interface ListReport extends Record<Format, number> {
  scanning: boolean
  gates: Record<Format, boolean>
  opened: Format[]
}

export class PluginList {
  readonly installed: Set<string>
  /** False: all of Live's switches for the format are off. */
  readonly gates: Record<Format, boolean>
  private readonly live: Live
  private listed: Record<Format, string[]> = { vst2: [], vst3: [] }
  private scans = 0

  constructor(live: Live) {
    const { plugins = [], deadPlugins = [], pluginFormatsOff: off = [], player } = live.options
    this.live = live
    this.installed = new Set([...plugins, ...deadPlugins, ...(player ? PLAYER.slice(0, 1) : [])])
    this.gates = { vst2: !off.includes('vst2'), vst3: !off.includes('vst3') }
    this.read()
  }

  /** The Player is one plug-in: whoever has it has its effect and its recorder. */
  get hasPlayer(): boolean {
    return this.listed.vst3.some((name) => PLAYER.includes(name))
  }

  /** Turning a switch on starts a scan: what it finds loads only once that has ended. */
  read(open: readonly unknown[] = []): ListReport {
    const opened = FORMATS.filter((format) => open.includes(format) && !this.gates[format])
    for (const format of opened) this.gates[format] = true
    this.listed = { vst2: this.find('vst2'), vst3: this.find('vst3') }
    if (opened.length > 0) void this.scan()
    else if (this.scans === 0) this.take()
    return { ...this.peek(), opened }
  }

  peek(): ListReport {
    const { listed, gates, scans } = this
    const counts = { vst2: listed.vst2.length, vst3: listed.vst3.length }
    return { ...counts, scanning: scans > 0, gates: { ...gates }, opened: [] }
  }

  private find(format: Format): string[] {
    const { pluginList } = this.live.options
    const own = format === 'vst3' ? this.installed : []
    const added = pluginList === undefined ? [] : listedPlugins(pluginList, format)
    return this.gates[format] ? [...new Set([...own, ...added])] : []
  }

  private async scan(): Promise<void> {
    this.scans++
    await this.live.pass(SCAN_MS)
    this.scans--
    this.take()
  }

  private take(): void {
    const { rig, options } = this.live
    const names = [...this.listed.vst3, ...this.listed.vst2].filter(
      (name) => !PLAYER.includes(name),
    )
    rig.dead = names.filter((name) => options.deadPlugins?.includes(name))
    rig.plugins = names.filter((name) => !rig.dead?.includes(name))
  }
}
