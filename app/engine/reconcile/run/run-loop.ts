// One run at a time: takes the dirty nodes, has them planned, sends the batches one after the other, and
// decides when the next run starts.
import type { TimerScope } from '@vantoro/core'
import { messageOf } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { WAKE_DELAY_MS } from '../dirty-set.ts'
import type { DirtySet, Work } from '../dirty-set.ts'
import type { AppliedStats } from '../options.ts'
import type { PlanResult, PlannedCommand } from '../planner/index.ts'
import type { Dependents } from '../waits/dependents.ts'
import type { RoutingWaits } from '../waits/routing-waits.ts'
import type { WaitingSets } from '../waits/waiting-sets.ts'
import type { Arrivals } from './answer-reading.ts'
import type { BatchSender } from './batch-sender.ts'
import { chunk } from './batches.ts'
import type { InFlight } from './batches.ts'
import type { RunPlanner } from './run-planner.ts'

const DEFERRED_ONLY_MS = 300
const BACKOFF_FIRST_MS = 250
const BACKOFF_MAX_MS = 30_000

const backoff = (attempt: number): number =>
  Math.min(BACKOFF_MAX_MS, BACKOFF_FIRST_MS * 2 ** attempt)

type Context = Pick<SyncContext, 'bridge' | 'status' | 'log' | 'problem'>

interface Parts {
  clock: TimerScope
  dirty: DirtySet
  planner: RunPlanner
  sender: BatchSender
  inFlight: InFlight
  waiting: WaitingSets
  dependents: Dependents
  routing: RoutingWaits
  applied(stats: AppliedStats): void
}

export class RunLoop {
  private readonly ctx: Context
  private readonly parts: Parts
  private applying = false
  private holds = 0
  /** In a row. */
  private failedPlans = 0
  private failedRuns = 0

  constructor(ctx: Context, parts: Parts) {
    this.ctx = ctx
    this.parts = parts
  }

  get writing(): boolean {
    return this.applying
  }

  hold(): () => void {
    const { dirty } = this.parts
    let open = true
    this.holds++
    return () => {
      if (!open) return
      open = false
      if (--this.holds === 0 && dirty.size > 0) dirty.soon(0)
    }
  }

  run(): void {
    const { dirty, planner } = this.parts
    if (this.applying || this.holds > 0 || !this.mayWrite() || dirty.size === 0) return
    const [work, ...later] = planner.inParts(dirty.take())
    dirty.planInParts(later)
    let plan: PlanResult
    try {
      plan = planner.plan(work)
    } catch (error) {
      return this.planFailed(work, error)
    }
    this.failedPlans = 0
    const retryable = dirty.defer(work, plan.deferred)
    if (plan.commands.length > 0) {
      this.apply(work, plan).catch((error: unknown) => this.tellInternal(error))
    } else if (dirty.hasParts) dirty.soon(0)
    else if (retryable) dirty.soon(DEFERRED_ONLY_MS)
  }

  private mayWrite(): boolean {
    return this.ctx.status.ready && this.ctx.bridge.connected && !this.parts.clock.stopped
  }

  /** One odd node must not cost this Live the other changes of its run. */
  private planFailed(work: Work, error: unknown): void {
    const { dirty, planner } = this.parts
    const odd = planner.unplannable(work)
    dirty.putBack(work, work.ids.difference(odd))
    dirty.postpone(backoff(this.failedPlans++))
    this.tellInternal(error, [...odd])
  }

  private tellInternal(error: unknown, leftOut: string[] = []): void {
    const stack = error instanceof Error ? error.stack : String(error)
    this.ctx.log.error('could not plan changes for Live', { error: stack, leftOut })
    const message = `Could not update Live: ${messageOf(error)}`
    this.ctx.problem({ nodeId: '', code: 'internal', message })
  }

  private async apply(work: Work, { commands, deferred }: PlanResult): Promise<void> {
    const { clock, dirty, sender, inFlight, waiting } = this.parts
    const batches = chunk(commands)
    const arrivals: Arrivals = { tracks: false, grooves: false, devices: [], movedDevices: [] }
    let failed = 0
    this.applying = true
    inFlight.start(batches)
    try {
      for (const batch of batches) {
        // Live is being paired anew, and the ids in the remaining commands may mean nothing to it.
        if (!this.mayWrite()) {
          dirty.putBack(work, work.ids)
          break
        }
        failed += await sender.send(batch, work, arrivals)
      }
      this.failedRuns = 0
    } catch (error) {
      this.ctx.log.warn('applying changes to Live failed; will retry', { error: messageOf(error) })
      dirty.putBack(work, work.ids)
      // A failure that repeats would load the same devices into Live many times a second.
      if (++this.failedRuns > 1) dirty.postpone(backoff(this.failedRuns - 2))
    }
    this.applying = false
    for (const id of inFlight.end()) dirty.mark(id)
    if (clock.stopped) return

    try {
      this.parts.applied({ commands: commands.length, failed })
    } finally {
      this.wakeFor(arrivals)
      const freezes =
        commands.some((command) => this.bearsOnFreezes(command)) && waiting.wake('freeze')
      if (dirty.size > 0) dirty.soon(freezes || deferred.size > 0 ? WAKE_DELAY_MS : 0)
    }
  }

  /**
   * A waiting track's own settings free nothing in it. Live may refuse one for good: woken by it, the
   * track would be written again and again.
   */
  private bearsOnFreezes({ cmd, docId }: PlannedCommand): boolean {
    return cmd.c !== 'set' || 'frozen' in cmd.props || !this.parts.waiting.has('freeze', docId)
  }

  private wakeFor({ tracks, grooves, devices, movedDevices }: Arrivals): void {
    const { dependents, routing } = this.parts
    if (tracks) routing.wakeRoutes()
    dependents.wakeEnvelopes([...devices, ...movedDevices])
    dependents.wakeOutputs(devices)
    if (grooves) dependents.wakeGrooves()
  }
}
