// The changes that wait for the person's pause, and the timer that lets them go.
import type { Cancel, Clock, DocNode } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { DirtySet, Work } from '../dirty-set.ts'
import { inputOf } from '../lookups.ts'
import type { PlanDeps } from '../planner/index.ts'
import { PauseGate } from './pause-gate.ts'
import type { PauseOptions } from './pause-gate.ts'

const REMOVAL_LOOK_MS = 3000
const NOTICE_GAP_MS = 60_000

type Context = Pick<SyncContext, 'bridge' | 'shadow' | 'pauseWaits' | 'log'>

export class PauseWaits {
  readonly gate: PauseGate
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly dirty: DirtySet
  private readonly notice: (count: number) => void
  private readonly removed = new Map<string, DocNode>()
  /** Live ids of the devices that were switched off ahead of their delete. */
  private readonly silenced = new Set<string>()
  /** Nodes that the person changed through the app's undo: they can't wait for the person. */
  private readonly own = new Set<string>()
  private onlyRemovals = false
  private cancelTimer: Cancel | undefined
  private noticedAt = -Infinity

  constructor(
    ctx: Context,
    clock: Clock,
    dirty: DirtySet,
    notice: (count: number) => void,
    options?: PauseOptions,
  ) {
    this.gate = new PauseGate(() => inputOf(ctx), clock, options)
    this.ctx = ctx
    this.clock = clock
    this.dirty = dirty
    this.notice = notice
  }

  markOwn(docId: string): void {
    this.own.add(docId)
  }

  noteSilenced(liveId: string, on: boolean): void {
    if (on) this.silenced.add(liveId)
    else this.silenced.delete(liveId)
  }

  /** What the planner is to hold back in this run. */
  planDeps({ ids }: Work): Pick<PlanDeps, 'pause' | 'pauseRemovals' | 'silenced'> {
    for (const id of this.silenced) if (!this.ctx.shadow.has(id)) this.silenced.delete(id)
    const own = !this.own.isDisjointFrom(ids)
    const pause = !own && this.gate.holds()
    const pauseRemovals = !own && this.gate.holdsRemoval()
    this.onlyRemovals = pauseRemovals && !pause
    return { pause, pauseRemovals, silenced: this.silenced }
  }

  notePause(work: Work, held: ReadonlySet<string>): void {
    const { pauseWaits, log } = this.ctx
    const waitedBefore = pauseWaits.size > 0
    this.own.clear()
    for (const id of pauseWaits.intersection(work.ids).difference(held)) {
      pauseWaits.delete(id)
      this.removed.delete(id)
    }
    for (const id of held) {
      pauseWaits.add(id)
      const removed = work.removed.get(id)
      if (removed) this.removed.set(id, removed)
    }
    const nodes = pauseWaits.size
    this.gate.noteWaiting(nodes > 0)
    if (nodes === 0) return
    this.armPause()
    if (waitedBefore) return
    log.info("collaborators' device or track changes wait for the person's pause in Live", {
      nodes,
    })
    const now = this.clock.monotonic()
    if (now - this.noticedAt < NOTICE_GAP_MS) return
    this.noticedAt = now
    this.notice(nodes)
  }

  inputChanged(): void {
    if (this.ctx.pauseWaits.size === 0) return
    if (this.gate.holds() || (this.onlyRemovals && this.gate.holdsRemoval())) this.armPause()
    else this.wakePause()
  }

  setOn(on: boolean): void {
    this.gate.on = on
    if (!on) this.wakePause()
  }

  /** Marks all that waits dirty, without starting a run; true when anything waited. */
  release(): boolean {
    const { pauseWaits } = this.ctx
    const any = pauseWaits.size > 0
    this.cancelTimer?.()
    this.dirty.putBack({ ids: pauseWaits, removed: this.removed }, pauseWaits)
    pauseWaits.clear()
    this.removed.clear()
    return any
  }

  private wakePause(): void {
    if (this.release()) this.dirty.soon(0)
  }

  private armPause(): void {
    this.cancelTimer?.()
    const ceiling = this.gate.nextCeiling()
    if (ceiling === null) return
    const delay = this.onlyRemovals && !this.gate.holds() ? REMOVAL_LOOK_MS : ceiling
    this.cancelTimer = this.clock.after(delay + 1, () => this.inputChanged())
  }
}
