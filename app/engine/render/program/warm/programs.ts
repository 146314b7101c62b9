// The pool's render programs: one for all instances outside a sandbox, and one for each sandboxed chain.
// A `WarmProgram` is a single life of a process, so whatever was opened in it dies with it.
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { BELOW_NORMAL } from '../child.ts'
import { POLICY_HEAD, policyLine } from '../fields.ts'
import { NO_TOOL, OLDER_TOOL, OPEN_WATCHDOG_S } from './pool-types.ts'
import type { WarmRendersOptions, WarmRequest, WarmStats } from './pool-types.ts'
import { chainOf } from './strikes.ts'
import { WarmHost } from './warm-host.ts'
import { NOT_RUNNING } from './warm-process.ts'

const FIRST_WARM_VERSION = 2
const MEMORY_MS = 30_000

/** The program's failure, for which no plug-in is to blame. */
export class StartError extends Error {}

export const programKey = ({ sandbox, job }: WarmRequest): string =>
  sandbox ? `sbx:${chainOf(job)}` : ''

interface Policy {
  folder: string
  file: string
  lines: Set<string>
}

export class WarmProgram {
  readonly key: string
  readonly host: WarmHost
  readonly policy: Policy | undefined
  private readonly clock: Clock
  private stopping: Promise<void> | undefined

  constructor(key: string, host: WarmHost, policy: Policy | undefined, clock: Clock) {
    this.key = key
    this.host = host
    this.policy = policy
    this.clock = clock
  }

  get alive(): boolean {
    return !this.stopping
  }

  /** Never starts the program anew, and kills it when it doesn't answer: the whole pool waits for this. */
  async ask<T>(
    request: (host: WarmHost) => Promise<T>,
    limitMs = OPEN_WATCHDOG_S * 1000,
  ): Promise<T> {
    if (!this.alive) throw new Error(NOT_RUNNING)
    const cancel = this.clock.after(limitMs, () => this.host.kill())
    try {
      return await request(this.host)
    } finally {
      cancel()
    }
  }

  /** In bytes; undefined when unknown. */
  async memory(): Promise<number | undefined> {
    const answer = await this.ask((host) => host.memory(), MEMORY_MS).catch(() => undefined)
    return Number.isFinite(answer?.private) ? answer?.private : undefined
  }

  stop(): Promise<void> {
    return (this.stopping ??= this.host.quit().then(async () => {
      if (this.policy)
        await rm(this.policy.folder, { recursive: true, force: true }).catch(() => {})
    }))
  }
}

export class WarmPrograms {
  /** A program that is too old for warm renders. */
  olderExe: string | undefined
  private readonly options: WarmRendersOptions
  private readonly stats: WarmStats
  private readonly onEnd: (program: WarmProgram) => void
  /** Also those that are still ending. */
  private readonly all = new Set<WarmProgram>()

  constructor(
    options: WarmRendersOptions,
    stats: WarmStats,
    onEnd: (program: WarmProgram) => void,
  ) {
    this.options = options
    this.stats = stats
    this.onEnd = onEnd
  }

  get running(): WarmProgram[] {
    return [...this.all].filter(({ alive }) => alive)
  }

  get(key: string): WarmProgram | undefined {
    return this.running.find((program) => program.key === key)
  }

  /** The request's program, running under the request's policy, or the reason why there is none. */
  async ensure(request: WarmRequest, signal: AbortSignal): Promise<WarmProgram | string> {
    const exe = this.options.exe()
    if (exe === undefined) return NO_TOOL
    const key = programKey(request)
    const lines = request.sandbox?.lines
      .filter((line) => line !== POLICY_HEAD && !line.startsWith('temp '))
      .map(policyLine)
    const program = this.get(key)
    if (program?.host.exe === exe && (await this.widen(program, new Set(lines)))) return program
    if (program) await this.stop(program)
    return this.start(key, exe, lines, signal)
  }

  async stop(program: WarmProgram): Promise<void> {
    const stopped = program.stop()
    this.onEnd(program)
    await stopped
    this.all.delete(program)
  }

  /** Resolves when they, and those that died by themselves, are gone with their policies. */
  async stopUnless(inUse: (program: WarmProgram) => boolean): Promise<void> {
    const unused = [...this.all].filter((program) => !inUse(program))
    await Promise.all(unused.map((program) => this.stop(program)))
  }

  /** The sum over the programs that say. */
  async memory(): Promise<number | undefined> {
    const figures = await Promise.all(this.running.map((program) => program.memory()))
    const known = figures.filter((bytes) => bytes !== undefined)
    if (known.length === 0) return undefined
    return (this.stats.memory = known.reduce((sum, bytes) => sum + bytes))
  }

  /** False when the program can't be brought to this policy: what was opened to it can't be closed again. */
  private async widen(program: WarmProgram, wanted: Set<string>): Promise<boolean> {
    const held = program.policy?.lines ?? wanted
    if (!held.isSubsetOf(wanted)) return false
    const added = [...wanted.difference(held)]
    try {
      await program.ask((host) => host.sandboxAdd(added))
    } catch {
      return false
    }
    for (const line of added) held.add(line)
    return true
  }

  private async start(
    key: string,
    exe: string,
    lines: string[] | undefined,
    signal: AbortSignal,
  ): Promise<WarmProgram | string> {
    const { computer } = this.options
    const { stats } = this
    const policy = lines && this.newPolicy(lines)
    const args = policy ? ['sandbox', policy.file] : []
    const host = new WarmHost({ computer, exe, args, restart: false, priority: BELOW_NORMAL })
    const program = new WarmProgram(key, host, policy, computer.clock)
    this.all.add(program)
    host.on('exit', () => void this.stop(program))
    const fail = async (message: string): Promise<never> => {
      if (policy) stats.sandboxFailures = (stats.sandboxFailures ?? 0) + 1
      await this.stop(program)
      throw new StartError(message)
    }

    try {
      if (policy) await writePolicy(policy)
      signal.throwIfAborted()
      await program.ask(() => host.start())
    } catch (error) {
      return fail(`the warm program didn't start: ${messageOf(error)}`)
    }
    stats.starts++
    if ((host.version ?? 0) < FIRST_WARM_VERSION) {
      this.olderExe = exe
      await this.stop(program)
      return OLDER_TOOL
    }
    if (!policy) return program
    stats.sandboxStarts = (stats.sandboxStarts ?? 0) + 1
    if (host.sandbox === 'on') return program
    return fail("the warm program couldn't keep its plug-ins to a sandbox")
  }

  private newPolicy(lines: string[]): Policy {
    const { computer, sandboxDir = join(computer.tempDir, 'Kestrin', 'sbx-warm') } = this.options
    const folder = join(sandboxDir, computer.randomBytes(6).toString('hex'))
    return { folder, file: join(folder, 'policy.txt'), lines: new Set(lines) }
  }
}

async function writePolicy({ folder, file, lines }: Policy): Promise<void> {
  const temp = join(folder, 'temp')
  await mkdir(temp, { recursive: true })
  await writeFile(file, [POLICY_HEAD, policyLine(`temp ${temp}`), ...lines, ''].join('\n'))
}
