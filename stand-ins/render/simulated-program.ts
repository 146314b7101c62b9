// The render program as it is installed on a simulated computer, with a folder of plug-ins.
import type { ChildProcess } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '@vantoro/core'
import { installPlugin } from './plugins/modules.ts'
import type { PluginSpec } from './plugins/modules.ts'
import { SimulatedProcess } from './simulated-process.ts'
import { capsLine } from './system.ts'
import type { RenderSettings } from './system.ts'

export class SimulatedRenderProgram {
  readonly exe: string
  readonly pluginDir: string
  /** May be changed at any time, also for processes that run. */
  readonly settings: RenderSettings
  /** Every process so far, oldest first. */
  readonly started: SimulatedProcess[] = []
  /** The system refuses to start it. */
  blocked = false
  private readonly clock: Clock
  private readonly firstPid: number

  constructor(folder: string, clock: Clock, settings: RenderSettings = {}, firstPid = 1) {
    this.exe = join(folder, 'kestrin-render')
    this.pluginDir = join(folder, 'Plug-Ins')
    this.clock = clock
    this.settings = { ...settings }
    this.firstPid = firstPid
    mkdirSync(this.pluginDir, { recursive: true })
    writeFileSync(this.exe, '')
  }

  /** How the engine finds the program and its plug-ins. */
  get env(): Record<string, string> {
    return { KESTRIN_RENDER_EXE: this.exe, KESTRIN_PLUGIN_DIRS: this.pluginDir }
  }

  get running(): SimulatedProcess[] {
    return this.started.filter(({ running }) => running)
  }

  /** Gives the module's path. */
  install(plugin: PluginSpec, ...others: PluginSpec[]): string {
    return installPlugin(this.pluginDir, plugin, ...others)
  }

  /** The one command that the engine runs synchronously. */
  caps(): { code: number | null; stdout: string } {
    return this.blocked ? { code: null, stdout: '' } : { code: 0, stdout: capsLine(this.settings) }
  }

  spawn(args: readonly string[]): ChildProcess {
    if (this.blocked) throw Object.assign(new Error('spawn UNKNOWN'), { code: 'UNKNOWN' })
    const pid = this.firstPid + this.started.length
    const child = new SimulatedProcess(pid, args, this.clock, this.settings)
    this.started.push(child)
    // It has the pipes, the events and `kill`, which is all that the engine uses of a child.
    return child as unknown as ChildProcess
  }

  stop(): void {
    for (const child of this.running) child.kill('SIGKILL')
  }
}
