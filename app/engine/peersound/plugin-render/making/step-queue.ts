// When each unit is rendered: after its clips have settled, one at a time, later after each failure,
// and no more after too many.
import { messageOf } from '@vantoro/core'
import { KeyedTimers } from '../../../context/index.ts'
import { gaveUpMessage, renderFailedMessage } from '../../messages/index.ts'
import type { RenderScope } from '../scope.ts'
import { unitParts } from './steps.ts'

const MAX_FAILURES = 6
/** After so many in a row it is another computer's turn, if there is one. */
const FAILING = 3
const LONGEST_BACKOFF_MS = 600_000
const ROOM_WAIT_MS = 60_000
const COMES_BACK_WAIT_MS = 300_000

export type StepOutcome =
  | { is: 'nothing' | 'done' | 'comingBack' }
  | { is: 'roomless'; bytes: number }
  | { is: 'failed'; why: string }

export interface DueStep {
  key: string
  render(): Promise<StepOutcome>
}

export class StepQueue {
  private readonly scope: RenderScope
  private readonly dueStep: (unit: string) => DueStep | undefined
  private readonly timers: KeyedTimers
  /** By unit: the work that it waits for, and the work that it gave up on. */
  private readonly armed = new Map<string, string>()
  private readonly gaveUp = new Map<string, string>()
  private readonly failures = new Map<string, { n: number; until: number }>()
  private readonly roomless = new Set<string>()
  private readonly queue = new Set<string>()
  private draining = false

  /** `dueStep` looks up what a unit has to render at the moment when its turn comes. */
  constructor(scope: RenderScope, dueStep: StepQueue['dueStep']) {
    this.scope = scope
    this.dueStep = dueStep
    this.timers = new KeyedTimers(scope.ctx.clock)
  }

  armedUnits(): string[] {
    return [...this.armed.keys()]
  }

  arm(unit: string, key: string): void {
    if (this.gaveUp.get(unit) === key) return this.disarm(unit)
    this.gaveUp.delete(unit)
    if (!this.active || this.armed.get(unit) === key) return
    this.armed.set(unit, key)
    this.timers.set(unit, Math.max(this.scope.timings.settleMs, this.backoffLeft(unit)), () => {
      this.armed.delete(unit)
      this.queue.add(unit)
      void this.drain()
    })
  }

  disarm(unit: string): void {
    this.armed.delete(unit)
    this.timers.cancel(unit)
  }

  /** A job that already runs goes on. */
  cancel(): void {
    this.timers.clear()
    this.armed.clear()
    this.queue.clear()
  }

  isFailing(deviceId: string): boolean {
    return [...this.failures].some(
      ([unit, { n }]) =>
        n >= FAILING && unitParts(unit).deviceId === deviceId && this.backoffLeft(unit) > 0,
    )
  }

  forgetFailures(): void {
    this.failures.clear()
    this.gaveUp.clear()
  }

  private get active(): boolean {
    return this.scope.loop.started && this.scope.switches.render
  }

  private backoffLeft(unit: string): number {
    return (this.failures.get(unit)?.until ?? -Infinity) - this.scope.ctx.clock.monotonic()
  }

  private backOff(unit: string, n: number, ms: number): void {
    this.failures.set(unit, { n, until: this.scope.ctx.clock.monotonic() + ms })
  }

  private async drain(): Promise<void> {
    if (this.draining) return
    this.draining = true
    // A Set's iterator also visits what is added while a job runs.
    for (const unit of this.queue) {
      this.queue.delete(unit)
      if (this.active) await this.take(unit)
    }
    this.draining = false
    this.scope.loop.schedule(0)
  }

  private async take(unit: string): Promise<void> {
    let step: DueStep | undefined
    let outcome: StepOutcome
    try {
      step = this.dueStep(unit)
      if (!step || this.gaveUp.get(unit) === step.key || this.backoffLeft(unit) > 0) return
      outcome = await step.render()
    } catch (error) {
      outcome = { is: 'failed', why: messageOf(error) }
    }
    if (!this.scope.loop.started) return
    if (outcome.is === 'failed') this.failed(unit, outcome.why, step?.key)
    else if (outcome.is === 'roomless') this.waitForRoom(unit, outcome.bytes)
    else if (outcome.is === 'comingBack') this.backOff(unit, 1, COMES_BACK_WAIT_MS)
    else if (outcome.is === 'done') {
      this.failures.delete(unit)
      this.roomless.delete(unit)
    }
  }

  private waitForRoom(unit: string, bytes: number): void {
    this.backOff(unit, this.failures.get(unit)?.n ?? 0, ROOM_WAIT_MS)
    if (!this.roomless.has(unit))
      this.scope.ctx.log.info('a render waits for disk space', { unit, bytes })
    this.roomless.add(unit)
  }

  private failed(unit: string, why: string, key: string | undefined): void {
    const { ctx, timings, notices, tool } = this.scope
    const { trackId, deviceId } = unitParts(unit)
    // Without the render program it is no failure of the plug-in's.
    const n = (this.failures.get(unit)?.n ?? 0) + (tool() === undefined ? 0 : 1)
    this.backOff(unit, n, Math.min(LONGEST_BACKOFF_MS, timings.retryMs * 2 ** (n - 1)))
    ctx.log.warn('a plug-in could not be rendered', { track: trackId, error: why, tries: n })
    const node = ctx.client.doc.has(deviceId) ? deviceId : trackId
    // A crash names another address each time.
    const reason = why.replace(/0x[0-9a-f]+/gi, '0x…')
    notices.warn(`failed:${unit}:${reason}`, node, (where) => renderFailedMessage(where, why))
    if (n < MAX_FAILURES || key === undefined) return
    this.gaveUp.set(unit, key)
    this.disarm(unit)
    notices.warn(`gaveup:${unit}:${key}`, node, (where) => gaveUpMessage(where, n))
  }
}
