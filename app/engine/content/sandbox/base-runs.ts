// Learns what each plug-in reads by itself, by running it once without a state.
import { createHash } from 'node:crypto'
import type { Clock } from '@vantoro/core'
import type { SandboxedPlugin } from '../../peersound/index.ts'
import { NO_PROGRAM, lowerSlashPath, moduleStamp } from '../../render/index.ts'
import type { ContentManifest, RenderProgram } from '../../render/index.ts'
import type { SandboxPlaces } from './places.ts'
import { LISTED, baseLines } from './policy.ts'
import { rawOf } from './sandbox-check.ts'
import type { SandboxBase, SandboxIndex } from './sandbox-index.ts'
import { tempShape } from './temp-shapes.ts'
import type { TempFolder } from './temp-shapes.ts'

const BASE_TIMEOUT_MS = 200_000
const BASE_KEEP_MS = 7 * 24 * 3_600_000
const BASE_RUN = { settle: 2, max: 120, notes: false, access: true }
const MOST_WINDOWS = 16

/** Its message says why a plug-in's own files can't be known. */
export class BaseUnknown extends Error {
  override readonly name = 'BaseUnknown'
  readonly noProgram: true | undefined

  constructor(message: string, noProgram?: true) {
    super(message)
    this.noProgram = noProgram
  }
}

export interface BaseManifest {
  manifest: ContentManifest
  /** Whether a `lowerSlashPath` is one of the plug-in's own files, or has the shape of one. */
  has: (path: string, shapes?: boolean) => boolean
}

export interface BaseRunner {
  /** A render program that can sandbox. */
  tool: () => string | undefined
  whyNoTool?: (() => string) | undefined
  run: RenderProgram['runContent']
}

interface Parts extends BaseRunner {
  clock: Clock
  index: SandboxIndex
  places: SandboxPlaces
  temps: readonly TempFolder[]
}

const hashOfCompared = (text: string): string =>
  createHash('sha1').update(text).digest('hex').slice(0, 16)

const baseStamp = (module: string): string => moduleStamp(module) || '?'

export const baseKey = ({ format, classId, module }: SandboxedPlugin): string =>
  [format, classId || '-', module.toLowerCase(), baseStamp(module)].join('|')

export class BaseRuns {
  private readonly parts: Parts
  private readonly running = new Map<string, Promise<SandboxBase>>()
  private readonly hashSets = new WeakMap<SandboxBase, ReadonlySet<string>>()

  constructor(parts: Parts) {
    this.parts = parts
  }

  /** One run serves everybody who asks meanwhile. */
  async baseOf(plugin: SandboxedPlugin, fresh: boolean): Promise<SandboxBase> {
    const key = baseKey(plugin)
    const kept = this.parts.index.base(key)
    if (kept && !fresh && this.parts.clock.now() - kept.at < BASE_KEEP_MS) return kept
    const run =
      this.running.get(key) ?? this.learn(key, plugin).finally(() => this.running.delete(key))
    this.running.set(key, run)
    return run
  }

  /** Of the kept base, however old. */
  baseManifest(plugin: SandboxedPlugin): BaseManifest | null {
    const base = this.parts.index.base(baseKey(plugin))
    if (!base) return null
    const hashes = this.hashSets.get(base) ?? new Set(base.hashes)
    this.hashSets.set(base, hashes)
    return {
      manifest: {
        v: 1,
        plugin: {},
        state: null,
        loaded: true,
        stateTaken: false,
        seconds: 0,
        settled: true,
        libraries: [],
        files: [],
        absent: [],
        dlls: { missing: [] },
        windows: (base.windows ?? []).map((title) => ({ title, texts: [], phase: 'base' })),
      },
      has: (path, shapes = true) => {
        const shape = shapes ? tempShape(path, this.parts.temps) : null
        return [path, shape].some((text) => text !== null && hashes.has(hashOfCompared(text)))
      },
    }
  }

  private async learn(key: string, plugin: SandboxedPlugin): Promise<SandboxBase> {
    const base = await this.makeBase(plugin)
    if (!base.passing) await this.parts.index.keepBase(key, base)
    return base
  }

  private async makeBase({ module, classId, name }: SandboxedPlugin): Promise<SandboxBase> {
    const { tool, whyNoTool, run, clock, places, temps } = this.parts
    const unknown = (why: string, noProgram?: true): Error =>
      new BaseUnknown(`${name}'s own files can't be known (${why})`, noProgram)
    const exe = tool()
    if (exe === undefined) throw new BaseUnknown(whyNoTool?.() ?? NO_PROGRAM)
    const args = { module, classId, ...BASE_RUN }
    const { manifest, error, noProgram } = await run(exe, args, BASE_TIMEOUT_MS)
    if (!manifest) throw unknown(error || 'the check failed', noProgram)

    const [check, at] = [rawOf(manifest), clock.now()]
    if (!check.loaded)
      return {
        at,
        lines: baseLines({ ...check, access: [] }, module, places),
        hashes: [],
        passing: true,
      }
    if (!check.access) throw unknown("this render program can't say them: an older one")

    const read = [...check.files, ...check.absent].map(({ path }) => lowerSlashPath(path))
    const accessed = check.access
      .filter(({ dir, how }) => !dir && !(how & LISTED))
      .flatMap(({ path, final = path }) => [path, final].map(lowerSlashPath))
    const shapes = [...read, ...accessed].flatMap((path) => tempShape(path, temps) ?? [])
    return {
      at,
      lines: baseLines(check, module, places),
      hashes: [...new Set([...read, ...shapes])].map(hashOfCompared),
      windows: manifest.windows.slice(0, MOST_WINDOWS).map(({ title }) => title),
    }
  }
}
