// One loaded plug-in with its state and the files that it has read.
import { readFileSync } from 'node:fs'
import { crc32 } from 'node:zlib'
import { pause } from '@vantoro/core'
import { happens } from '../faults.ts'
import type { Occasion } from '../faults.ts'
import type { System } from '../system.ts'
import type { FileRead, Files } from './files.ts'
import { findPlugin } from './modules.ts'
import type { PluginSpec } from './modules.ts'
import { firstState, readPatch, withKnob } from './states.ts'
import type { Patch } from './states.ts'

/** The fields of a "plugin" line. */
export interface PluginLine {
  /**
   * "-" takes the first plug-in of the module.
   */
  classId: string
  module: string
  /**
   * "-" leaves the plug-in in its first state.
   */
  statePath: string
  role: string
}

/**
 * The first field of the line is skipped. The defaults stand in for missing fields, not for empty
 * ones.
 */
export const pluginLine = ([
  ,
  classId = '-',
  module = '',
  statePath = '-',
  role = '',
]: string[]): PluginLine => ({ classId, module, statePath, role })

export function readStateFile(path: string): Buffer {
  try {
    return readFileSync(path)
  } catch {
    throw new Error('could not read the state file')
  }
}

/** From 0 to 1. `contents`: what is in the samples that it reads. */
const timbreFrom = (name: string, { voice }: Patch, contents: readonly string[] = []): number =>
  crc32([name, voice, ...contents].join('\n')) / 2 ** 32

/**
 * Takes no samples into account, so it equals `Plugin.timbre` just for a state that names none.
 */
export const timbreOf = (name: string, state: Buffer): number => timbreFrom(name, readPatch(state))

export class Plugin {
  readonly spec: PluginSpec
  readonly role: string
  /** What it reads whatever its state. */
  readonly own: FileRead[]
  /**
   * `state` and `patch` are the same thing as bytes and as read by `readPatch`, so they must
   * change together.
   */
  state: Buffer
  patch: Patch
  samples: FileRead[] = []
  private readonly system: System
  private readonly files: Files

  constructor(system: System, files: Files, spec: PluginSpec, role: string) {
    this.system = system
    this.files = files
    this.spec = spec
    this.role = role
    // Read on construction, before any state is given; `loadError` judges the outcomes.
    this.own = (spec.reads ?? []).map((path) => files.read(path))
    this.state = firstState(spec.name)
    this.patch = readPatch(this.state)
  }

  /**
   * Changes with the state, since a patch can bring faults of its own.
   */
  get faults(): string[] {
    return [
      ...(this.system.settings.faults ?? []),
      ...(this.spec.faults ?? []),
      ...this.patch.faults,
    ]
  }

  /** Why it doesn't load. */
  get loadError(): string | undefined {
    if (this.spec.dllsMissing?.length) return 'a library of code that the module needs is missing'
    // An own file that is merely absent doesn't stop the loading; a refused one does.
    return this.own.some(({ outcome }) => outcome === 'refused')
      ? "the plug-in can't read its own files"
      : undefined
  }

  /** From 0 to 1. It follows the samples' contents, and not where they lie. */
  get timbre(): number {
    // A sample that couldn't be read counts as empty text, so it still changes the timbre.
    const contents = this.samples.map((sample) => (sample.outcome === 'read' ? sample.fp : ''))
    return timbreFrom(this.spec.name, this.patch, contents)
  }

  /** A sampler without any of its samples. */
  get silent(): boolean {
    return this.samples.length > 0 && this.samples.every(({ outcome }) => outcome !== 'read')
  }

  /** Whether it took the state. */
  give(state: Buffer, occasion: Occasion): boolean {
    const patch = readPatch(state)
    // The new patch isn't in `this.faults` yet, so its faults are added here: a state can demand
    // its own refusal. After a refusal the old state, patch and samples stay, and no sample file
    // is read.
    if (happens([...this.faults, ...patch.faults], 'refuseState', occasion)) return false
    this.state = state
    this.patch = patch
    this.samples = patch.samples.map((path) => this.files.read(path))
    return true
  }

  /**
   * Writes the knob into a new state and reads the patch back from it, which keeps the two in
   * step. The samples are not read again.
   */
  turnKnob(id: number, value: number): void {
    this.state = withKnob(this.patch, id, value)
    this.patch = readPatch(this.state)
  }
}

/**
 * Loads in the order of the lines, which is the order the sound passes through. The first plug-in
 * that fails rejects the whole chain.
 */
export async function loadChain(
  system: System,
  files: Files,
  lines: readonly PluginLine[],
  occasion: Occasion,
): Promise<Plugin[]> {
  const chain: Plugin[] = []
  for (const { module, classId, statePath, role } of lines) {
    const plugin = new Plugin(system, files, findPlugin(module, classId), role)
    await pause(system.clock, plugin.spec.loadMs ?? 0)
    // Comes before the state, so a plug-in that can't load is never given one.
    if (plugin.loadError) throw new Error(plugin.loadError)
    if (statePath !== '-' && !plugin.give(readStateFile(statePath), occasion)) {
      throw new Error(`${plugin.spec.name} refused its state`)
    }
    chain.push(plugin)
  }
  return chain
}
