// Quick renders through instances that stay loaded. Whatever goes wrong ends in the cold job of the
// same text, so the caller never sees a warm failure.
import { Queue, clamp, messageOf, noopLogger } from '@vantoro/core'
import type { Cancel, Clock, Logger } from '@vantoro/core'
import { parseOutput } from '../jobs/job-output.ts'
import type { RenderResult } from '../jobs/job.ts'
import { NO_TOOL, OLDER_TOOL, SWITCHED_OFF, defaultWarmMemory } from './pool-types.ts'
import type {
  SessionState,
  WarmLimits,
  WarmRendersOptions,
  WarmReport,
  WarmRequest,
  WarmSettings,
  WarmStats,
} from './pool-types.ts'
import { StartError, programKey } from './programs.ts'
import { WarmSlots } from './slots.ts'
import type { WarmSlot } from './slots.ts'
import { StatePushes } from './state-pushes.ts'
import { Strikes, chainOf } from './strikes.ts'

/**
 * Renders through a loaded instance where it can and through the caller's cold job otherwise.
 * `render` and `prime` ask `unusable` first and then get their instance from `withSlot`; a failed
 * render goes to `fallBack`, which counts it, may pause warm work and may strike the plug-ins.
 * Renders, state pushes, trims and closes all take their turn in one queue. `stats` and `bounds`
 * are handed to the helpers as shared objects and changed in place.
 */
const MAX_INSTANCES = 4
const IDLE_MS = 10 * 60_000
const MAX_FAILURES = 3
const PAUSE_MS = 15 * 60_000
/** How long `shutdown` lets the work under way go on. */
const SHUTDOWN_MS = 5000

const TOO_LONG = 'the warm render took too long and its program was ended'
/**
 * Errors that put the blame on the plug-ins. The pattern has to fit the texts of `WarmProcess` and
 * `TOO_LONG`, such as `the render program ended (code 1)`, so rewording one of those can change
 * who is blamed.
 */
const FATAL = /crashed|hung|ended|took too long|isn't running/
const FILE_TROUBLE = /\bcould not (?:write|read the (?:source|state file|job))\b/

/** Undefined for a render that worked. */
function errorOf({ clips, done }: RenderResult): string | undefined {
  // The first failed clip speaks for the whole job, even when the job itself came to its end.
  for (const [id, clip] of clips) if (!clip.ok) return `clip ${id}: ${clip.error || 'it failed'}`
  return done ? undefined : "the job didn't end"
}

export class WarmRenders {
  readonly stats: WarmStats = {
    warm: 0,
    cold: 0,
    failures: 0,
    opened: 0,
    closed: 0,
    states: 0,
    preloads: 0,
    starts: 0,
    pausedUntil: 0,
    closes: {},
  }
  private readonly options: WarmRendersOptions
  private readonly clock: Clock
  private readonly log: Logger
  /**
   * The same object that `slots` holds, so `take` must change its fields and not replace it.
   */
  private readonly bounds: WarmLimits
  private readonly slots: WarmSlots
  private readonly pushes: StatePushes
  private readonly strikes: Strikes
  private readonly queue = new Queue()
  /**
   * Aborted once, in `shutdown`. An abort can't be undone, so `on` stays false from then on.
   */
  private readonly session = new AbortController()
  private enabled = true
  /**
   * Goes back to 0 after a warm success or when a pause begins. Skipped renders leave it alone.
   */
  private failuresInRow = 0
  private cancelIdle: Cancel | undefined

  constructor(options: WarmRendersOptions) {
    const { computer } = options
    this.options = options
    this.clock = computer.clock
    this.log = options.log ?? noopLogger
    // The defaults come first, since `take` overwrites only what the options name.
    this.bounds = { maxInstances: MAX_INSTANCES, memoryCap: defaultWarmMemory(computer) }
    this.slots = new WarmSlots(options, this.bounds, this.stats)
    this.pushes = new StatePushes(options, this.slots, this.stats)
    this.strikes = new Strikes(options.dir, computer.folders, this.log)
    this.take(options)
  }

  get on(): boolean {
    return this.enabled && !this.session.signal.aborted
  }

  devices(): Set<string> {
    return new Set(this.slots.all.flatMap(({ devices }) => devices))
  }

  report(): WarmReport {
    const now = this.clock.monotonic()
    // The stats are cloned, so later renders don't change a report that was already handed out.
    return {
      ...structuredClone(this.stats),
      programs: this.slots.programs.running.length,
      instances: this.slots.all.map(({ devices, renders, lastUse, program }) => ({
        devices,
        renders,
        idleMs: now - lastUse,
        ...(program.policy && { sandboxed: true }),
      })),
      jobsOnly: this.strikes.marks,
    }
  }

  /** `cold` is the owner's cold run of the same job. */
  async render(request: WarmRequest, cold: () => Promise<RenderResult>): Promise<RenderResult> {
    // Taken before the queue, so `lastTotalMs` includes the wait for a turn.
    const began = this.clock.monotonic()
    let outcome: RenderResult | string
    try {
      outcome =
        this.unusable(request) ??
        (await this.withSlot(request, (slot) => this.runJob(slot, request)))
    } catch (failure) {
      const error = messageOf(failure)
      // A program that didn't start isn't the fault of the plug-ins, while a crash, a hang or a
      // timeout is. For other errors the cold job decides.
      const blame =
        failure instanceof StartError ? 'program' : FATAL.test(error) ? 'plugin' : 'unknown'
      return this.fallBack(request, error, blame, cold)
    }
    // A text is a reason to skip. It counts as cold but not as a failure, so it leads to neither a
    // pause nor a strike.
    if (typeof outcome === 'string') {
      this.stats.skipped = outcome
      this.stats.cold++
      return cold()
    }
    const error = errorOf(outcome)
    if (error !== undefined) return this.fallBack(request, error, 'unknown', cold)
    this.failuresInRow = 0
    this.stats.warm++
    this.stats.lastTotalMs = this.clock.monotonic() - began
    return outcome
  }

  /** Opens the request's instance ahead of its first render; true when it is ready. */
  async prime(request: WarmRequest): Promise<boolean> {
    if (this.unusable(request)) return false
    // An error here ends as false and isn't counted as a failure. A text from `withSlot` isn't
    // `true` either, so it gives the same answer.
    const ready = (await this.withSlot(request, async () => true).catch(() => false)) === true
    if (ready) this.stats.primed = (this.stats.primed ?? 0) + 1
    return ready
  }

  /** The session's states by device: new ones are pushed into the instances that are open. */
  refresh(states: ReadonlyMap<string, SessionState>): void {
    if (this.pushes.want(states)) void this.enqueue(() => this.pushes.push())
  }

  /** Closes the instances that hold any other device. */
  retain(devices: ReadonlySet<string>): void {
    const others = this.slots.all.filter((slot) => slot.devices.some((id) => !devices.has(id)))
    if (others.length > 0) void this.enqueue(() => this.slots.release(others, 'not rendered here'))
  }

  configure(settings: WarmSettings): void {
    this.take(settings)
    if (settings.enabled === false) void this.closeAll('switched off')
    this.trim()
  }

  closeAll(why = 'closed'): Promise<void> {
    // The list is read when the step runs, so instances opened by steps ahead of it are closed as
    // well.
    return this.enqueue(() => this.slots.release(this.slots.all, why))
  }

  /** Leaves no program running, not even a hung one. Later renders are cold. */
  async shutdown(): Promise<void> {
    // Comes before `closeAll`, so renders still waiting in the queue give up at their turn instead
    // of opening an instance.
    this.session.abort()
    // A job that hangs would hold up the closing behind it. The kill ends its program, and with it
    // the requests that wait for an answer.
    const cancel = this.clock.after(SHUTDOWN_MS, () => {
      for (const { host } of this.slots.programs.running) host.kill()
    })
    await this.closeAll('the session ended')
    cancel()
  }

  private take({ enabled, maxInstances, memoryCap }: WarmSettings): void {
    const { bounds } = this
    this.enabled = enabled ?? this.enabled
    // Always a whole number of at least 1: 2.7 gives 2, while 0, -3 and NaN all give 1.
    if (maxInstances !== undefined) bounds.maxInstances = Math.max(1, Math.floor(maxInstances) || 1)
    if (memoryCap === undefined) return
    // Zero or less asks for the default cap again.
    const cap = memoryCap > 0 ? memoryCap : defaultWarmMemory(this.options.computer)
    // Chains were marked too big under the old cap, so a different one gives them another try.
    if (cap !== bounds.memoryCap) this.slots.tooBig.clear()
    bounds.memoryCap = cap
  }

  private unusable({ job, devices, states }: WarmRequest): string | undefined {
    if (!this.on) return SWITCHED_OFF
    const exe = this.options.exe()
    if (exe === undefined) return NO_TOOL
    if (exe === this.slots.programs.olderExe) return OLDER_TOOL
    // Has to be `now()`, the reading from which `fallBack` worked out the end of the pause, and
    // not `monotonic()`.
    if (this.stats.pausedUntil > this.clock.now())
      return 'warm renders failed again and again: paused'
    if (job.fresh) return 'the job wants its plug-ins opened anew for each clip'
    if (devices.length !== job.plugins.length || states.length !== devices.length) {
      return "the request doesn't name each plug-in's device and state"
    }
    if (this.strikes.isColdOnly(job)) return 'these plug-ins render in cold jobs only'
    if (this.slots.tooBig.has(chainOf(job)))
      return 'these plug-ins take more memory than warm instances may'
    return undefined
  }

  /** The request's time limit starts when its turn comes. A text is the reason why there is no slot. */
  private withSlot<T>(
    request: WarmRequest,
    use: (slot: WarmSlot) => Promise<T>,
  ): Promise<T | string> {
    return this.enqueue(async () => {
      // Asked again because the switch may have changed while the request waited.
      if (!this.on) return SWITCHED_OFF
      const timeout = new AbortController()
      const cancel = this.clock.after(request.timeoutMs, () => {
        timeout.abort()
        // The abort signal goes only to `slotFor`. A job already under way is stopped by killing
        // its program.
        this.slots.programs.get(programKey(request))?.host.kill()
      })
      try {
        const slot = await this.slots.slotFor(
          request,
          AbortSignal.any([timeout.signal, this.session.signal]),
        )
        return typeof slot === 'string' ? slot : await use(slot)
      } catch (error) {
        // Checked before the time limit, so a shutdown ends as a skip even when the limit has
        // passed too.
        if (this.session.signal.aborted) return SWITCHED_OFF
        // After the kill the job fails with some other error. `TOO_LONG` takes its place, and as
        // `FATAL` matches that text, the plug-ins get the blame.
        throw timeout.signal.aborted ? new Error(TOO_LONG) : error
      } finally {
        cancel()
      }
    })
  }

  private async runJob(slot: WarmSlot, { text, timeoutMs }: WarmRequest): Promise<RenderResult> {
    const { code, ms, lines } = await slot.program.ask(
      (host) => host.job(slot.inst, text),
      timeoutMs,
    )
    this.slots.touch(slot)
    slot.renders++
    this.stats.lastWarmMs = ms
    // Still inside the request's time limit, which is cancelled only after this method has
    // finished.
    await this.slots.guardMemory(slot)
    // `code` and `timedOut` come last, so they win over fields of the same name in the parsed
    // output.
    return { ...parseOutput(lines), code, timedOut: false }
  }

  /** Where the blame is unknown, the plug-ins get it if their cold job works. */
  private async fallBack(
    { job }: WarmRequest,
    error: string,
    blame: 'plugin' | 'program' | 'unknown',
    cold: () => Promise<RenderResult>,
  ): Promise<RenderResult> {
    const { folderOut, maxFailures = MAX_FAILURES, pauseMs = PAUSE_MS } = this.options
    // Trouble with files is excused only while `folderOut` gives a true answer; without that, the
    // cold result decides as for other unknown errors.
    const excused = blame === 'program' || (folderOut?.() && FILE_TROUBLE.test(error))
    this.stats.failures++
    this.stats.lastError = error
    this.log.warn('a warm render failed: it is made by a cold job', { error })
    // With the defaults, the third failure in a row sets `pausedUntil` 15 minutes ahead, and the
    // count starts over for the time after the pause.
    if (++this.failuresInRow >= maxFailures) {
      this.failuresInRow = 0
      this.stats.pausedUntil = this.clock.now() + pauseMs
      this.log.warn('warm renders failed again and again: cold jobs for a while', {
        minutes: Math.round(pauseMs / 60_000),
      })
    }
    this.stats.cold++
    const result = await cold()
    // Blame on the plug-ins brings a strike whatever the cold result says. If `cold()` itself
    // rejects, this point isn't reached and no strike is made.
    if (!excused && (blame === 'plugin' || errorOf(result) === undefined))
      this.strikes.strike(job, error)
    return result
  }

  /** After each step the idle timer runs exactly while a program does. */
  private enqueue<T>(step: () => Promise<T>): Promise<T> {
    // `finally` makes the check run after a failed step too, since that step may have started or
    // lost a program.
    return this.queue.run(() =>
      step().finally(() => {
        if (this.slots.programs.running.length > 0) return this.armIdleTimer()
        this.cancelIdle?.()
        this.cancelIdle = undefined
      }),
    )
  }

  private armIdleTimer(): void {
    // A quarter of the idle time, held between 1 and 60 seconds: ten minutes would give 150
    // seconds and is cut to 60, while 20 seconds give 5.
    const period = clamp((this.options.idleMs ?? IDLE_MS) / 4, 1000, 60_000)
    const tick = (): void => {
      // Cleared before `trim`, because the check after that step arms the next tick only where
      // none is set.
      this.cancelIdle = undefined
      this.trim()
    }
    this.cancelIdle ??= this.clock.after(period, tick, true)
  }

  private trim(): void {
    void this.enqueue(() => this.slots.trim(this.options.idleMs ?? IDLE_MS))
  }
}
