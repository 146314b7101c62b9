// Finds the module file of a plug-in that the session names only by format, id and name.
import { existsSync } from 'node:fs'
import { Queue } from '@vantoro/core'
import type { Computer } from '../../../live/index.ts'
import { RenderProgram, renderTool } from '../render-program.ts'
import type { RenderProgramComputer } from '../render-program.ts'
import { matches, rankCandidates } from './candidates.ts'
import type { WantedPlugin } from './candidates.ts'
import { defaultPluginDirs, pluginFiles } from './plugin-folders.ts'
import type { FoldersComputer, PluginDirs } from './plugin-folders.ts'
import { ScanCache, fileStamp } from './scan-cache.ts'
import type { ScanResult } from './scan-output.ts'

export interface FoundPlugin {
  module: string
  name: string
  classId?: string
}

export interface PluginCatalogOptions {
  computer: RenderProgramComputer & FoldersComputer & Pick<Computer, 'folders'>
  /** By default `renderTool`. */
  exe?: () => string | undefined
  /** "render/catalog.json" in the cache folder; without it nothing is kept. */
  file?: string | undefined
  /** By default `defaultPluginDirs` without extra folders. */
  dirs?: () => PluginDirs | Promise<PluginDirs>
  scan?: (exe: string, module: string) => Promise<ScanResult>
  /** Scans after which a lookup lets the others take a turn. */
  maxLooks?: number
  /** How long "not found" holds. */
  missingMs?: number
}

const MAX_LOOKS = 12
const MISSING_MS = 10 * 60_000
const DIRS_MS = 60_000
const MORE_TO_ASK = 'more'

const keyOf = ({ format, id }: WantedPlugin): string => `${format}:${id}`

export class PluginCatalog {
  private readonly options: PluginCatalogOptions
  private readonly program: RenderProgram
  private readonly cache: ScanCache
  private readonly turns = new Queue()
  private readonly found = new Map<string, FoundPlugin>()
  private readonly missing = new Map<string, number>()
  private readonly working = new Map<string, Promise<FoundPlugin | null>>()
  private folders: { dirs: PluginDirs; at: number } | undefined
  private retried = 0
  private stopped = false

  constructor(options: PluginCatalogOptions) {
    this.options = options
    this.program = new RenderProgram(options.computer)
    this.cache = new ScanCache(options.file, options.computer)
  }

  /** How often `retryMissing` was called: a null from before the last call may be out of date. */
  get retries(): number {
    return this.retried
  }

  /** What is known without looking. */
  peek(wanted: WantedPlugin): FoundPlugin | null {
    return this.found.get(keyOf(wanted)) ?? null
  }

  async resolve(wanted: WantedPlugin): Promise<FoundPlugin | null> {
    const key = keyOf(wanted)
    const known = this.found.get(key)
    if (known && existsSync(known.module)) return known
    this.found.delete(key)
    const { missingMs = MISSING_MS } = this.options
    if (this.now() - (this.missing.get(key) ?? -Infinity) < missingMs) return null

    const lookup =
      this.working.get(key) ?? this.lookUp(wanted).finally(() => this.working.delete(key))
    this.working.set(key, lookup)
    return lookup
  }

  retryMissing(): void {
    this.missing.clear()
    // The person may just have added a folder.
    this.folders = undefined
    this.retried++
  }

  /** Ends a scan under way; lookups answer null from here on. */
  async stop(): Promise<void> {
    this.stopped = true
    await this.program.stop()
    await Promise.allSettled(this.working.values())
    await this.cache.save()
  }

  private now(): number {
    return this.options.computer.clock.monotonic()
  }

  private async lookUp(wanted: WantedPlugin): Promise<FoundPlugin | null> {
    const scanned = new Set<string>()
    for (;;) {
      const answer = await this.turns.run(() => this.search(wanted, scanned))
      if (answer !== MORE_TO_ASK) return answer
    }
  }

  private async search(
    wanted: WantedPlugin,
    scanned: Set<string>,
  ): Promise<FoundPlugin | null | typeof MORE_TO_ASK> {
    const { computer, maxLooks = MAX_LOOKS } = this.options
    this.cache.load()
    const exe = this.options.exe ? this.options.exe() : renderTool(computer)
    if (exe === undefined || this.stopped) return null
    const retriedBefore = this.retried
    const files = await pluginFiles(
      (await this.dirs())[wanted.format],
      wanted.format,
      computer.platform,
    )

    let looks = 0
    for (const module of rankCandidates(files, wanted.name)) {
      // Taken before the scan: a module that an installer replaces meanwhile is scanned again.
      const stamp = await fileStamp(module)
      if (this.stopped) return null
      let plugins = this.cache.pluginsOf(module, stamp)
      if (!plugins) {
        if (scanned.has(module)) continue
        if (looks++ >= Math.max(1, maxLooks)) return MORE_TO_ASK
        scanned.add(module)
        const scan = await (this.options.scan?.(exe, module) ??
          this.program.scanPlugin(exe, module))
        if (!scan.inconclusive) this.cache.remember(module, stamp, scan)
        plugins = scan.plugins
      }
      const plugin = plugins.find((candidate) => matches(candidate, wanted))
      if (!plugin) continue
      const { name, classId } = plugin
      const found = { module, name, ...(classId !== undefined && { classId }) }
      this.found.set(keyOf(wanted), found)
      this.missing.delete(keyOf(wanted))
      return found
    }
    // The folders have changed since this search listed them.
    if (this.retried !== retriedBefore) return MORE_TO_ASK
    this.missing.set(keyOf(wanted), this.now())
    return null
  }

  private async dirs(): Promise<PluginDirs> {
    if (this.folders && this.now() - this.folders.at < DIRS_MS) return this.folders.dirs
    const retriedBefore = this.retried
    const dirs = await (this.options.dirs?.() ?? defaultPluginDirs([], this.options.computer))
    if (this.retried === retriedBefore) this.folders = { dirs, at: this.now() }
    return dirs
  }
}
