// Which of two clashing nodes is the later one, by the relay's order of batches, and when a clash has
// rested long enough to be settled. Events only record and set the timer; decisions are taken on it.
import type { BatchRecord, Cancel, Doc, DocOp } from '@vantoro/core'
import { isViewer } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'

const SHORTEST_TIMER_MS = 50

export interface ClashTiming {
  /** How long the loser's maker waits. */
  settleMs?: number
  /** How long the host waits for a maker who may have left. */
  fallbackMs?: number
}

export interface PlacementRules extends Required<ClashTiming> {
  host: boolean
  /** For the log, in the plural. */
  what: string
  places(op: DocOp): boolean
  /** Settles every clash for which `isDue` says so. */
  settle(): void
}

type Context = Pick<SyncContext, 'client' | 'clock' | 'log'>

export class Placements {
  private readonly ctx: Context
  private readonly rules: PlacementRules
  /** The number of the batch that last placed a node. */
  private readonly placed = new Map<string, number>()
  /** Placed here, by a batch that hasn't come back yet. */
  private readonly pending = new Set<string>()
  private readonly changedAt = new Map<string, number>()
  private readonly listeners: Cancel[]
  private cancelTimer: Cancel | undefined
  private nextCheck = Infinity
  /** The latest moment of the pending check. */
  private checkBy = Infinity
  private stopped = false

  constructor(ctx: Context, rules: PlacementRules) {
    const { client } = ctx
    this.ctx = ctx
    this.rules = rules
    this.listeners = [
      client.on('batch', (batch, own) => this.number(batch, own)),
      client.on('synced', () => {
        for (const batch of client.lastCatchup ?? []) this.number(batch, true)
      }),
    ]
  }

  /** The greater, the later; undefined for a node that no batch of this run has placed. */
  order(id: string): number | undefined {
    return this.pending.has(id) && this.unconfirmed() ? Infinity : this.placed.get(id)
  }

  noteChanged(id: string, placedHere: boolean): void {
    this.changedAt.set(id, this.ctx.clock.monotonic())
    if (placedHere) this.pending.add(id)
  }

  forget(id: string): void {
    this.placed.delete(id)
    this.pending.delete(id)
    this.changedAt.delete(id)
  }

  /** Puts the pending check off, but not for as long as people go on working: a loser lies in no other Live. */
  checkIn(ms = this.rules.settleMs): void {
    if (this.stopped) return
    const { clock } = this.ctx
    const now = clock.monotonic()
    this.checkBy = Math.min(this.checkBy, now + Math.max(ms, 2 * this.rules.settleMs))
    this.cancelTimer?.()
    const wait = Math.max(SHORTEST_TIMER_MS, Math.min(ms, this.checkBy - now))
    this.cancelTimer = clock.after(wait, () => this.check())
  }

  check(): void {
    if (this.stopped || isViewer(this.ctx)) return
    if (this.pending.size > 0 && !this.unconfirmed()) {
      this.ctx.log.info(
        `${this.rules.what} changed here that the session never numbered: counted as the session has them`,
        { ids: [...this.pending] },
      )
      this.pending.clear()
    }
    this.nextCheck = this.checkBy = Infinity
    this.rules.settle()
    if (this.pending.size > 0) this.nextCheck = Math.min(this.nextCheck, this.rules.settleMs)
    if (this.nextCheck < Infinity) this.checkIn(this.nextCheck)
  }

  /**
   * The losers that lose in the session too. A clash with a version that only this person previews is
   * settled once that version is kept.
   */
  sessionLosers(find: (doc: Doc) => Set<string>): Set<string> {
    const { client } = this.ctx
    const losers = find(client.doc)
    return client.holds().length > 0 ? losers.intersection(find(client.confirmedDoc)) : losers
  }

  /**
   * Whether this peer is to settle the clash among these nodes now. `mine`: it made the loser. A clash
   * that is this peer's to settle later gets another check.
   */
  isDue(nodes: readonly { id: string }[], mine: boolean, complete = true): boolean {
    const { settleMs, fallbackMs, host } = this.rules
    if (!mine && !host) return false
    const changedAt = Math.max(...nodes.map(({ id }) => this.changedAt.get(id) ?? -Infinity))
    const left = changedAt + (mine ? settleMs : fallbackMs) - this.ctx.clock.monotonic()
    if (left <= 0 && complete && !nodes.some(({ id }) => this.pending.has(id))) return true
    this.nextCheck = Math.min(this.nextCheck, Math.max(left, settleMs))
    return false
  }

  stop(): void {
    this.stopped = true
    this.cancelTimer?.()
    for (const cancel of this.listeners) cancel()
  }

  private number({ seq, ops }: BatchRecord, confirms: boolean): void {
    const placing = ops.filter((op) => this.rules.places(op))
    for (const { id } of placing) {
      this.placed.set(id, seq)
      if (confirms) this.pending.delete(id)
    }
    if (placing.length > 0) this.checkIn()
  }

  private unconfirmed(): boolean {
    return this.ctx.client.pendingOps > 0 || this.ctx.client.isMerging
  }
}
