// The nodes to plan at the next run, and the one timer that starts it.
import type { Cancel, Clock, DocNode } from '@vantoro/core'
import { increment } from './lookups.ts'

/** Long enough for the changes of one relay batch to go out as one run. */
const RUN_DELAY_MS = 5
/** For a wake-up that comes while Live may still be reporting the change that caused it. */
export const WAKE_DELAY_MS = 250
/** In a row, before a node is planned at the slower pace. */
const QUICK_DEFERS = 40
const SLOW_MS = 30_000

/** What one run plans. */
export interface Work {
  ids: Set<string>
  /** The nodes among them that the document lost, as they were. */
  removed: Map<string, DocNode>
}

export const noWork = (): Work => ({ ids: new Set(), removed: new Map() })

export class DirtySet {
  private readonly clock: Clock
  private readonly failed: Map<string, string>
  private readonly run: () => void
  private work = noWork()
  /** Notes of a large Set, each part for a run of its own. */
  private readonly parts: Work[] = []
  /** Deferred too often to be planned in every run. */
  private slow = noWork()
  /** How many runs in a row deferred a node. */
  private readonly deferrals = new Map<string, number>()
  private cancelTimer: Cancel | null = null

  constructor(clock: Clock, failed: Map<string, string>, run: () => void) {
    this.clock = clock
    this.failed = failed
    this.run = run
  }

  get ids(): ReadonlySet<string> {
    if (!this.hasParts) return this.work.ids
    return new Set([this.work, ...this.parts].flatMap(({ ids }) => [...ids]))
  }

  get size(): number {
    return this.parts.reduce((size, part) => size + part.ids.size, this.work.ids.size)
  }

  get hasParts(): boolean {
    return this.parts.length > 0
  }

  get scheduled(): boolean {
    return this.cancelTimer !== null
  }

  has(docId: string): boolean {
    return this.work.ids.has(docId) || this.parts.some(({ ids }) => ids.has(docId))
  }

  /** The node, or something that it waits for, has changed. */
  mark(docId: string, removed?: DocNode): void {
    this.deferrals.delete(docId)
    this.add(docId, removed)
  }

  markEach(nodes: Iterable<{ id: string }>): void {
    for (const { id } of nodes) this.mark(id)
  }

  /** The node is in the document again. */
  markCreated(docId: string): void {
    this.mark(docId)
    for (const { removed } of [this.work, this.slow, ...this.parts]) removed.delete(docId)
  }

  /** The node is tried again although it failed and hasn't changed since. */
  wake(docId: string): void {
    this.failed.delete(docId)
    this.mark(docId)
  }

  /** Whether the node waits for something that Live lacks, or failed. */
  isStuck(docId: string): boolean {
    return this.deferrals.has(docId) || this.failed.has(docId)
  }

  take(): Work {
    const part = this.parts.shift()
    if (part) this.putBack(part, part.ids)
    const taken = this.work
    this.work = noWork()
    return taken
  }

  planInParts(parts: readonly Work[]): void {
    this.parts.push(...parts)
  }

  /** A removal record that came since is the newer one. */
  putBack({ removed }: Work, ids: Iterable<string>): void {
    for (const id of ids) this.add(id, this.work.removed.get(id) ?? removed.get(id))
  }

  /** Puts back what the planner deferred; true when any of it is for the next run. */
  defer(work: Work, deferred: ReadonlySet<string>): boolean {
    for (const id of work.ids) if (!deferred.has(id)) this.deferrals.delete(id)
    const again = new Set(
      [...deferred].filter((id) => increment(this.deferrals, id) <= QUICK_DEFERS),
    )
    this.putBack(work, again)
    this.planLater(work, deferred.difference(again))
    return again.size > 0
  }

  /** Never shortens a pending timer. */
  soon(ms = RUN_DELAY_MS): void {
    this.cancelTimer ??= this.clock.after(ms, () => {
      this.cancelTimer = null
      this.run()
    })
  }

  /** Replaces a pending timer: no run starts before this one. */
  postpone(ms: number): void {
    this.cancelTimer?.()
    this.cancelTimer = null
    this.soon(ms)
  }

  private add(docId: string, removed?: DocNode): void {
    this.work.ids.add(docId)
    if (removed) this.work.removed.set(docId, removed)
  }

  private planLater({ removed }: Work, ids: ReadonlySet<string>): void {
    if (ids.size === 0) return
    const { slow } = this
    if (slow.ids.size === 0) {
      this.clock.after(SLOW_MS, () => {
        this.slow = noWork()
        this.putBack(slow, slow.ids)
        this.soon(0)
      })
    }
    for (const id of ids) {
      slow.ids.add(id)
      const node = removed.get(id)
      if (node) slow.removed.set(id, node)
    }
  }
}
