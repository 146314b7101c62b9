// Which of the session's plug-ins are installed on this computer. A pass never waits for the catalog:
// it gets what is known, and runs again when a lookup has ended.
import type { ChainPlugin, FoundPlugin, PluginCatalog } from '../../render/index.ts'
import type { RenderScope } from './scope.ts'

const NOT_FOUND_MS = 60_000

interface Answer {
  found: FoundPlugin | undefined
  /** When it is to be looked up again. */
  until: number
  /** The catalog's count of retries when it was asked. */
  retries: number
}

const keyOf = ({ deviceId, format, pluginId }: ChainPlugin): string =>
  [deviceId, format, pluginId].join('|')

export class ModuleFinder {
  private readonly scope: RenderScope
  private readonly catalog: PluginCatalog
  private readonly answers = new Map<string, Answer>()
  private readonly resolving = new Set<string>()

  constructor(scope: RenderScope, catalog: PluginCatalog) {
    this.scope = scope
    this.catalog = catalog
  }

  /** The last answer; it asks for no new one. */
  known(plugin: ChainPlugin): FoundPlugin | undefined {
    return this.answers.get(keyOf(plugin))?.found
  }

  fileOf(plugin: ChainPlugin): FoundPlugin | undefined {
    const key = keyOf(plugin)
    const answer = this.answers.get(key)
    if (answer?.found) return answer.found
    const holds =
      answer?.retries === this.catalog.retries && this.scope.ctx.clock.monotonic() < answer.until
    if (!holds && !this.resolving.has(key) && this.scope.tool()) void this.lookUp(key, plugin)
    return undefined
  }

  /** Waits for the catalog where nothing is known yet. */
  async fileFor(plugin: ChainPlugin): Promise<FoundPlugin | undefined> {
    return this.fileOf(plugin) ?? this.resolve(plugin)
  }

  private async resolve(plugin: ChainPlugin): Promise<FoundPlugin | undefined> {
    const id = plugin.pluginId.replace(/^VST[23]:/, '')
    const name = this.scope.here.nameOf(plugin)
    return (await this.catalog.resolve({ format: plugin.format, id, name })) ?? undefined
  }

  private async lookUp(key: string, plugin: ChainPlugin): Promise<void> {
    const { ctx, loop } = this.scope
    const { retries } = this.catalog
    this.resolving.add(key)
    try {
      const found = await this.resolve(plugin)
      this.answers.set(key, { found, retries, until: ctx.clock.monotonic() + NOT_FOUND_MS })
    } catch {
      this.answers.set(key, { found: undefined, retries, until: Infinity })
    }
    this.resolving.delete(key)
    loop.schedule(0)
  }
}
