// Writes the policy of each lent plug-in: it may read what it reads without a state, and what the
// device's states need. Only a state that this computer wrote is ever run to learn that.
import { appendFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import type { SandboxedPlugin } from '../../peersound/index.ts'
import { NO_PROGRAM, moduleStamp } from '../../render/index.ts'
import { asContainerFile } from '../states/index.ts'
import {
  baseLines,
  hasControlCharacter,
  parseCheck,
  placesHere,
  stateLines,
  writePolicy,
} from '../sandbox/index.ts'
import type { PlacesComputer, PolicyFile, SandboxCheck, SandboxPlaces } from '../sandbox/index.ts'
import { KeptChecks } from './kept-checks.ts'

const BASE_TIMEOUT_MS = 200_000
const STATE_TIMEOUT_MS = 330_000
const BASE_RUN = ['-', 'settle', '2', 'max', '120', 'access', '1']
const STATE_RUN = ['base', '0', 'settle', '2', 'max', '300']

export interface LendState {
  path: string
  sha: string
  /** This computer wrote it, and not with a lent plug-in. */
  own: boolean
}

export interface LendSandboxOptions {
  computer: PlacesComputer & Pick<Computer, 'clock' | 'folders' | 'tempDir' | 'randomBytes'>
  /** A render program that can serve and sandbox. */
  tool: () => string | undefined
  /** The lending folder. */
  dir: string
  log: Logger
  /** The lines for a state that this computer didn't write. */
  foreignLines?: () => Promise<string[]>
  /** What the program printed; null when it couldn't be started. */
  run: (exe: string, args: readonly string[], timeoutMs: number) => Promise<string | null>
  places?: SandboxPlaces
  /** Where the policies are written. */
  temp?: string
}

export class LendSandbox {
  private readonly options: LendSandboxOptions
  private readonly places: SandboxPlaces
  private readonly checks: KeptChecks
  private readonly policies = new Map<string, PolicyFile>()
  /** These outlive the policy: checks and renders of the states that the instance made read the same. */
  private readonly allowed = new Map<string, Set<string>>()

  constructor(options: LendSandboxOptions) {
    const { computer, dir, log, places = placesHere(computer) } = options
    this.options = options
    this.places = places
    this.checks = new KeptChecks(join(dir, 'sandbox-checks.json'), computer, log)
  }

  /** Fails when the plug-in's own files can't be known. */
  async prepare(
    dev: string,
    plugin: SandboxedPlugin & { state?: LendState | undefined },
  ): Promise<{ policy: string; temp: string }> {
    const { computer, tool, log, temp = join(computer.tempDir, 'Kestrin', 'lend') } = this.options
    const exe = tool()
    if (exe === undefined) throw new Error(NO_PROGRAM)
    const without = (error: unknown): string[] => {
      const fields = { plugin: plugin.name, error: messageOf(error) }
      log.warn("what a lent plug-in's state needs couldn't be known", fields)
      return []
    }
    const [base, state = []] = await Promise.all([
      this.base(exe, plugin),
      plugin.state && this.stateOf(exe, plugin, plugin.state).catch(without),
    ])

    await this.forget(dev)
    const name = `${dev.replace(/[^\w-]/g, '_')}-${computer.randomBytes(4).toString('hex')}`
    const policy = await writePolicy(join(temp, name), [...base, ...state], this.places)
    this.policies.set(dev, policy)
    this.allowed.set(dev, new Set([...base, ...state]))
    return { policy: policy.file, temp: policy.temp }
  }

  linesOf(dev: string): string[] {
    return [...(this.allowed.get(dev) ?? [])]
  }

  /** Adds what a further state needs, and answers the new lines for the running instance. */
  async more(dev: string, plugin: SandboxedPlugin, state: LendState): Promise<string[]> {
    const [policy, allowed] = [this.policies.get(dev), this.allowed.get(dev)]
    const exe = this.options.tool()
    if (!policy || !allowed || exe === undefined) return []
    const needed = new Set(await this.stateOf(exe, plugin, state))
    const added = [...needed.difference(allowed)].filter((line) => !hasControlCharacter(line))
    if (added.length === 0) return []
    for (const line of added) allowed.add(line)
    // For a program that starts again.
    await appendFile(policy.file, `${added.join('\n')}\n`).catch(() => {})
    return added
  }

  async forget(dev: string): Promise<void> {
    const policy = this.policies.get(dev)
    this.policies.delete(dev)
    await policy?.done()
  }

  base(exe: string, plugin: SandboxedPlugin): Promise<string[]> {
    const { format, classId, module, name } = plugin
    const key = [format, classId || '-', module.toLowerCase(), moduleStamp(module)].join('|')
    const unknown = (why: string): Error => new Error(`${name}'s own files can't be known (${why})`)
    return this.checks.once('bases', key, async () => {
      const check = await this.check(exe, plugin, BASE_RUN, BASE_TIMEOUT_MS)
      if (typeof check === 'string') throw unknown(check)
      if (!check.loaded) throw unknown(check.error ?? "it didn't load")
      if (!check.access) throw unknown("this render program can't say them")
      return baseLines(check, module, this.places)
    })
  }

  async stateOf(exe: string, plugin: SandboxedPlugin, state: LendState): Promise<string[]> {
    const { dir, foreignLines } = this.options
    if (!state.own) return foreignLines?.() ?? []
    const key = [plugin.module.toLowerCase(), moduleStamp(plugin.module), state.sha].join('|')
    return this.checks.once('states', key, async () => {
      const file = await asContainerFile(state.path, plugin.format, dir)
      const check = await this.check(exe, plugin, [file, ...STATE_RUN], STATE_TIMEOUT_MS)
      if (typeof check === 'string')
        throw new Error(`the state's library can't be known (${check})`)
      return stateLines(check, this.places)
    })
  }

  /** A text says why there is no check. */
  private async check(
    exe: string,
    { module, classId }: SandboxedPlugin,
    args: readonly string[],
    timeoutMs: number,
  ): Promise<SandboxCheck | string> {
    const output = await this.options.run(
      exe,
      ['content', module, classId || '-', ...args],
      timeoutMs,
    )
    return output === null ? "the render program didn't run" : parseCheck(output)
  }
}
