// The pool's open instances: finds or opens the one for a request, and keeps their number and memory
// within the limits. The caller runs one operation at a time.
import { PLAIN_BLOCK, RENDER_RATE, jobValue } from '../jobs/job-text.ts'
import { roleOf } from '../jobs/job.ts'
import type { RenderJob } from '../jobs/job.ts'
import { OPEN_WATCHDOG_S } from './pool-types.ts'
import type { WarmLimits, WarmRendersOptions, WarmRequest, WarmStats } from './pool-types.ts'
import { WarmPrograms } from './programs.ts'
import type { WarmProgram } from './programs.ts'
import { chainOf } from './strikes.ts'
import { NOT_RUNNING } from './warm-process.ts'

export interface WarmSlot {
  readonly key: string
  readonly chain: string
  readonly program: WarmProgram
  readonly inst: number
  readonly devices: readonly string[]
  /** The SHA-256 that each plug-in holds; null for one that was opened without a state. */
  readonly states: (string | null)[]
  /** Of the sandbox's policy, when the plug-ins took their states: each line lets them read more. */
  policyLines: number
  /** The job that opened it, without its clips. */
  readonly head: RenderJob
  lastUse: number
  renders: number
}

const megabytes = (bytes: number): number => Math.round(bytes / 2 ** 20)

export class WarmSlots {
  readonly programs: WarmPrograms
  /** Chains whose instance alone takes more than the cap. */
  readonly tooBig = new Set<string>()
  private readonly options: WarmRendersOptions
  private readonly limits: Readonly<WarmLimits>
  private readonly stats: WarmStats
  /** Least recently used first. */
  private readonly slots = new Map<string, WarmSlot>()
  /** What each chain's instance took when it was last opened. */
  private readonly sizes = new Map<string, number>()

  constructor(options: WarmRendersOptions, limits: Readonly<WarmLimits>, stats: WarmStats) {
    this.options = options
    this.limits = limits
    this.stats = stats
    this.programs = new WarmPrograms(options, stats, (program) => {
      for (const slot of this.all) if (slot.program === program) this.slots.delete(slot.key)
    })
  }

  get all(): WarmSlot[] {
    return [...this.slots.values()]
  }

  isOpen(slot: WarmSlot): boolean {
    return this.slots.get(slot.key) === slot
  }

  allows(device: string, sha: string): boolean {
    return this.options.gate?.(device, sha) !== false
  }

  /** The request's instance with the request's states in it, or the reason why there is none. */
  async slotFor(request: WarmRequest, signal: AbortSignal): Promise<WarmSlot | string> {
    const program = await this.programs.ensure(request, signal)
    if (typeof program === 'string') return program
    const rate = Number(jobValue(request.text, 'rate') ?? RENDER_RATE)
    const block = Number(jobValue(request.text, 'block') ?? PLAIN_BLOCK)
    const key = [program.key, rate, block, chainOf(request.job), request.devices.join(',')].join(
      '|',
    )
    const slot = this.slots.get(key)
    if (!slot) return this.open(request, program, key, { rate, block })

    const policyLines = program.policy?.lines.size ?? 0
    // They read the files of their states only as they take them.
    if (slot.policyLines < policyLines) slot.states.fill(null)
    slot.policyLines = policyLines
    for (const [index, { statePath }] of request.job.plugins.entries()) {
      const sha = request.states[index]!
      if (!statePath || slot.states[index] === sha) continue
      if (!this.allows(request.devices[index]!, sha)) {
        return "the content check hasn't let the session's new state be given here yet"
      }
      if (!(await this.giveState(slot, index, sha, statePath))) {
        return "the plug-in didn't take the state"
      }
    }
    this.touch(slot)
    return slot
  }

  touch(slot: WarmSlot): void {
    slot.lastUse = this.options.computer.clock.monotonic()
    if (this.isOpen(slot) && this.slots.delete(slot.key)) this.slots.set(slot.key, slot)
  }

  /** An instance that refuses a state may hold half of it, and is closed. */
  async giveState(slot: WarmSlot, index: number, sha: string, file: string): Promise<boolean> {
    const taken = await slot.program.ask((host) => host.setState(slot.inst, index, { file }))
    this.stats.states++
    if (taken) slot.states[index] = sha
    else await this.close(slot, "a state it didn't take")
    return taken
  }

  async close(slot: WarmSlot, why: string): Promise<void> {
    if (!this.isOpen(slot)) return
    this.slots.delete(slot.key)
    this.stats.closed++
    this.stats.closes[why] = (this.stats.closes[why] ?? 0) + 1
    await slot.program.ask((host) => host.close(slot.inst)).catch(() => {})
  }

  /** Closes these, and stops the programs that are left without an instance. */
  async release(slots: readonly WarmSlot[], why: string): Promise<void> {
    for (const slot of slots) await this.close(slot, why)
    await this.programs.stopUnless((program) => this.all.some((slot) => slot.program === program))
  }

  /** After a job: the other instances go first, and the one just used only if it is too big alone. */
  async guardMemory(used: WarmSlot): Promise<void> {
    const memory = await this.shrink(0, used)
    const { memoryCap } = this.limits
    if (memory <= memoryCap) return
    this.tooBig.add(used.chain)
    this.options.log?.info(
      'a warm instance takes more memory than warm instances may: cold jobs for it',
      { mb: megabytes(memory), capMb: megabytes(memoryCap) },
    )
    await this.release([used], 'memory')
  }

  async trim(idleMs: number): Promise<void> {
    const now = this.options.computer.clock.monotonic()
    for (const slot of this.all) if (now - slot.lastUse >= idleMs) await this.close(slot, 'unused')
    await this.keepAtMost(this.limits.maxInstances)
    if (this.slots.size > 0) await this.shrink(0)
    await this.release([], 'unused')
  }

  private async open(
    { job, devices, states, timeoutMs }: WarmRequest,
    program: WarmProgram,
    key: string,
    format: { rate: number; block: number },
  ): Promise<WarmSlot | string> {
    const held = job.plugins.map(({ statePath }, index) => (statePath ? states[index]! : null))
    if (held.some((sha, index) => sha !== null && !this.allows(devices[index]!, sha))) {
      return "the content check hasn't let the session's state be given here yet"
    }
    const chain = chainOf(job)
    await this.keepAtMost(this.limits.maxInstances - 1)
    const size = this.sizes.get(chain)
    if (size !== undefined && this.slots.size > 0) await this.shrink(size)

    const before = await program.memory()
    const plugins = job.plugins.map((plugin, index) => ({ ...plugin, role: roleOf(job, index) }))
    const { inst } = await program.ask(
      (host) => host.open({ plugins, ...format, watchdog: OPEN_WATCHDOG_S }),
      timeoutMs,
    )
    if (!program.alive) throw new Error(NOT_RUNNING)
    const slot: WarmSlot = {
      key,
      chain,
      program,
      inst,
      devices,
      states: held,
      policyLines: program.policy?.lines.size ?? 0,
      head: { ...job, clips: [] },
      lastUse: 0,
      renders: 0,
    }
    this.slots.set(key, slot)
    this.touch(slot)
    this.stats.opened++
    const after = await program.memory()
    if (before !== undefined && after !== undefined)
      this.sizes.set(chain, Math.max(0, after - before))
    return slot
  }

  private async keepAtMost(count: number): Promise<void> {
    while (this.slots.size > count) await this.close(this.all[0]!, 'the most instances')
  }

  /** Closes the least recently used until `room` bytes are free under the cap; gives the memory left in use. */
  private async shrink(room: number, spared?: WarmSlot): Promise<number> {
    for (;;) {
      const memory = await this.programs.memory()
      if (memory === undefined) return 0
      const oldest = this.all.find((slot) => slot !== spared)
      if (!oldest || memory + room <= this.limits.memoryCap) return memory
      await this.close(oldest, 'memory')
    }
  }
}
