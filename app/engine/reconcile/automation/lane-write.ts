// One write of the session's lanes into Live: a job for each lane that differs, driven in batches of
// versioned steps. A step counts once the mirror has followed it, and the outcome holds each lane as
// that step left it, so that what the person draws meanwhile is still seen as theirs afterwards.
import { errorCode, messageOf } from '@vantoro/core'
import type { Clock, Logger, Point } from '@vantoro/core'
import { isUnmappedTarget } from '../../live/index.ts'
import type { AutomationOutcome, DesiredLanes } from '../../sets/index.ts'
import { keyOf, readResult } from './helper-protocol.ts'
import type { Grants, LiveLane, WriteOp, WriteResult } from './helper-protocol.ts'
import type { LaneForms } from './lane-forms.ts'
import type { LaneMirror, LaneWatch } from './lane-mirror.ts'
import type { LaneRetries } from './lane-retries.ts'
import { MAX_REQUEST_POINTS, isEmpty, nextStep } from './lane-steps.ts'
import type { Step, StepGoal } from './lane-steps.ts'

const MAX_OPS = 64
const MAX_STEPS = 100

export interface WriteContext {
  clock: Clock
  mirror: LaneMirror
  forms: LaneForms
  retries: LaneRetries
  grants: Grants
  log: Logger
  catchUpMs: number
  /** Gives the answer's "results". */
  send(ops: WriteOp[]): Promise<unknown>
  isStopped(): boolean
  changed(): void
  lostTrack(why: string): void
}

interface Job extends StepGoal {
  key: string
  /** The lane's id in the document. */
  id: string
  watch: LaneWatch
  /** The version that the job saw last, and that its next step needs; null while Live lacks the lane. */
  expect: number | null
  /** The lane as the job's last successful step left it. */
  final: LiveLane | null
  removed: boolean
  steps: number
  unresolved: boolean
}

type Success = WriteResult & { ok: true }
type Refusal = WriteResult & { ok: false }

/** As every new lane is, whichever points Live gives it by itself. */
const isFlat = (points: readonly Point[]): boolean =>
  points.every(([, value]) => value === points[0]![1])

export class LaneWrite {
  private readonly context: WriteContext
  private readonly jobs = new Map<string, Job>()
  private readonly running = new Set<Job>()
  private readonly queue: Job[] = []
  private answeredAt = 0

  constructor(context: WriteContext) {
    this.context = context
  }

  async run(desired: DesiredLanes, changed: ReadonlySet<string>): Promise<AutomationOutcome> {
    const { mirror, forms, retries, log } = this.context
    const before = [...mirror.lanes.values()].filter(
      (lane) => forms.isCarried(lane) && mirror.isListed(lane) && desired.has(forms.ownerOf(lane)),
    )
    let failure: Extract<AutomationOutcome, { ok: false }> | undefined
    try {
      this.plan(desired, changed, before)
      await this.drive()
    } catch (error) {
      // After a closed connection all lanes are compared anew.
      const retried = ['timeout', 'closed'].includes(errorCode(error) ?? '')
      failure = { ok: false, reason: messageOf(error), ...(retried && { retried }) }
    }
    const unfinished = Array.from(this.running, ({ id }) => id)
    for (const job of this.running) this.end(job)
    if (this.context.isStopped()) return { ok: false, reason: 'arrangement automation was stopped' }
    // Nothing else would write them again before the next change.
    if (failure) for (const id of unfinished) retries.retryLater(id)

    const jobs = [...this.jobs.values()]
    if (failure) {
      log.warn('could not write arrangement automation', { error: failure.reason })
      if (!jobs.some(({ final }) => final)) return failure
    }
    const after = new Map(before.map((lane) => [keyOf(lane), lane]))
    for (const { key, final } of jobs) if (final) after.set(key, final)
    return {
      ok: true,
      lanes: [...after.values()].flatMap((lane) => forms.toRecord(lane) ?? []),
      unresolved: jobs.flatMap(({ id, want, unresolved }) =>
        want && unresolved && retries.reportOnce(id) ? [want] : [],
      ),
      reloading: false,
    }
  }

  private plan(desired: DesiredLanes, changed: ReadonlySet<string>, present: LiveLane[]): void {
    const { forms, retries, grants } = this.context
    const isDue = (id: string): boolean => changed.has(id) && !retries.isBlocked(id)
    const wantedIds = new Set<string>()
    for (const want of [...desired.values()].flat()) {
      const id = forms.ids.of(want)
      wantedIds.add(id)
      if (!isDue(id)) continue
      const name = { ...forms.toLive(want), api: want.api === true }
      if (!forms.isCarried(name) || isUnmappedTarget(name.target)) continue
      // A copy: the document changes its points in place while the job waits for Live.
      this.addJob(id, { ...name, want: { ...want, points: [...want.points] }, created: false })
    }
    for (const lane of present) {
      const id = forms.idOf(lane)
      if (wantedIds.has(id) || !isDue(id) || lane.api || isEmpty(lane, grants)) continue
      const { parent, target, clip } = lane
      this.addJob(id, { parent, target, clip, api: false, want: null, created: false })
    }
  }

  private addJob(id: string, goal: StepGoal): void {
    const { mirror } = this.context
    const key = keyOf(goal)
    if (this.jobs.has(key) || mirror.unreadable.has(key)) return
    const lane = mirror.lanes.get(key)
    const job: Job = {
      ...goal,
      api: goal.api || lane?.api === true,
      key,
      id,
      watch: mirror.watch(key),
      expect: lane?.ver ?? null,
      final: null,
      removed: false,
      steps: 0,
      unresolved: false,
    }
    this.jobs.set(key, job)
    this.running.add(job)
    this.queue.push(job)
  }

  private async drive(): Promise<void> {
    while (this.queue.length > 0 && !this.context.isStopped()) {
      const batch = this.fillBatch()
      if (batch.length === 0) return
      const results = await this.context.send(batch.map(([, { op }]) => op))
      this.answeredAt = this.context.clock.monotonic()
      if (!Array.isArray(results)) {
        throw new Error("Vantoro in Live answered in a way this app can't read")
      }
      for (const [i, [job, step]] of batch.entries()) {
        if (this.context.isStopped()) return
        if (await this.settle(job, step, readResult(results[i]))) this.queue.push(job)
        else this.end(job)
      }
    }
  }

  private fillBatch(): [Job, Step][] {
    const batch: [Job, Step][] = []
    let points = 0
    for (let job; batch.length < MAX_OPS && (job = this.queue[0]); this.queue.shift()) {
      const step = this.stepOf(job)
      if (!step) {
        this.end(job)
        continue
      }
      points += step.op.o === 'splice' ? step.op.points.length : 0
      if (batch.length > 0 && points > MAX_REQUEST_POINTS) break
      job.steps++
      batch.push([job, step])
    }
    return batch
  }

  private stepOf(job: Job): Step | null {
    const { mirror, grants, log } = this.context
    if (job.steps >= MAX_STEPS) {
      log.warn('arrangement automation: a lane took too many steps to write', { lane: job.target })
      return null
    }
    const lane = mirror.lanes.get(job.key)
    // The person drew meanwhile: the next cycle shares that first.
    if ((lane?.ver ?? null) !== job.expect) return null
    return nextStep(job, lane, grants)
  }

  /** Whether the job has another step to take. */
  private async settle(job: Job, { op, more }: Step, result: WriteResult): Promise<boolean> {
    if (!result.ok) return this.settleRefusal(job, op, result)
    const followed = await (op.o === 'remove'
      ? this.awaitRemoval(job, result)
      : this.catchUp(job, result))
    if (!followed) return false
    this.context.retries.succeeded(job.id)
    if (op.o !== 'create') return more
    job.created = true
    if (isFlat(job.final!.points)) return more
    // The person drew its first points meanwhile: the next cycle shares them.
    job.final = job.expect = null
    return false
  }

  private async awaitRemoval(job: Job, { ver }: Success): Promise<boolean> {
    const { mirror, catchUpMs } = this.context
    const { key, parent, target, clip } = job
    const kind = job.watch.versions.get(job.expect ?? 0)?.kind ?? 'float'
    if (!(await mirror.until(() => !mirror.lanes.has(key), catchUpMs))) {
      this.context.lostTrack(`the end of ${target} did not arrive`)
    }
    job.final = { parent, target, clip, api: false, kind, ver: ver ?? job.expect ?? 0, points: [] }
    job.removed = true
    return true
  }

  private async catchUp(job: Job, { ver, total }: Success): Promise<boolean> {
    const { mirror, retries, catchUpMs } = this.context
    const { key, target, watch } = job
    // A lane that reached the version and was deleted since has been followed all the same.
    const reached = (): boolean =>
      ver === null || watch.versions.has(ver) || (mirror.lanes.get(key)?.ver ?? -1) >= ver
    if (!(await mirror.until(reached, catchUpMs))) {
      this.context.lostTrack(`the events of a write of ${target} did not arrive (version ${ver})`)
      // The next announcement may lack this lane again.
      if (mirror.incomplete && !this.context.isStopped()) retries.retryLater(job.id)
      return false
    }
    const lane = mirror.lanes.get(key)
    if (!lane) return false
    mirror.noteTold(this.answeredAt)
    if (lane.ver === ver && total !== null && total !== lane.points.length) {
      this.context.lostTrack(`${target} has ${lane.points.length} points here, ${total} in Live`)
      return false
    }
    job.final = watch.versions.get(ver ?? lane.ver) ?? lane
    job.expect = job.final.ver
    return true
  }

  private async settleRefusal(job: Job, op: WriteOp, { code, why }: Refusal): Promise<boolean> {
    const { mirror, retries, grants, log, catchUpMs } = this.context
    const lane = mirror.lanes.get(job.key)
    const fields = { lane: job.target, parent: job.parent, code, why }
    switch (code) {
      case 'stale': {
        // Live may tell a moment later what the person has just drawn.
        const hasChanged = (): boolean => mirror.lanes.get(job.key)?.ver !== job.expect
        if (!(await mirror.until(hasChanged, catchUpMs))) {
          this.context.lostTrack(
            `a write of ${job.target} was refused as stale, but nothing changed it`,
          )
        }
        return false
      }
      case 'unknown_target':
      case 'no_param':
      case 'no_lane': {
        const { count, formerWhy } = retries.noteUnplaced(job.id, why)
        job.unresolved = count >= 2
        log.debug('arrangement automation: a lane refused', fields)
        if (count === 2 || (count > 2 && why !== null && why !== formerWhy)) {
          log.info("arrangement automation: Live's script can't name a lane's parameter", {
            ...fields,
            count,
          })
        }
        retries.retryLater(job.id)
        return false
      }
      case 'busy':
      case 'timeout':
        log.info('arrangement automation: Live was busy; trying this lane again soon', fields)
        retries.retryLater(job.id)
        return false
      case 'mismatch':
        log.warn('arrangement automation: Live ended up with other points than written', fields)
        job.final = lane ?? job.final
        job.expect = lane?.ver ?? null
        return false
    }
    // By the step and not by `removeOn`, which an earlier result of this batch may have cleared.
    if (code === 'disabled' && op.o === 'remove' && !job.clip) {
      grants.removeOn = false
      log.warn(
        "arrangement automation: the helper inside Live can't take a lane away now; reducing it to its first point",
        fields,
      )
      return true
    }
    log.warn('arrangement automation: Live would not take a write', fields)
    return false
  }

  private end(job: Job): void {
    const { mirror } = this.context
    this.running.delete(job)
    mirror.unwatch(job.key)
    const lane = mirror.lanes.get(job.key)
    const isAsLeft = lane ? !job.removed && lane.ver === job.expect : job.removed
    if (job.watch.deferred && !isAsLeft) this.context.changed()
  }
}
