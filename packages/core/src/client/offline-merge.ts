// Work done offline isn't simply replayed: the session may have moved on. At the return it is merged,
// and what can stand goes to the relay in merge batches, one at a time, each refused by the relay when
// someone changed the same nodes since the merge was computed.
import { canonicalJson } from '../base/index.ts'
import type { Cancel, Clock, Logger } from '../base/index.ts'
import type { Doc, DocOp } from '../document/index.ts'
import { merge3, provenanceOf } from '../merge/index.ts'
import type { Conflict, MergeAuthor, MergeSettings, Provenance } from '../merge/index.ts'
import type { BatchRecord, DroppedOp, RejectCode } from '../protocol/index.ts'
import type { HeldPreviews } from './held-previews.ts'
import { halve, separateCreates, splitRefused } from './merge-room.ts'
import type { Batch, Outbox } from './outbox.ts'
import type { Replica } from './replica.ts'

const MERGES_AT_ONCE = 3
const MERGE_WAIT_STEP_MS = 100
const MERGE_WAIT_MAX_MS = 2000
const RATE_LIMIT_WAIT_MS = 1000

type HistoryBatch = Pick<BatchRecord, 'b' | 'ops' | 'actor'>

/** Work that the session hasn't seen, with what is known of its past. */
export interface OfflineWork {
  base: Doc
  mine: Doc
  settings: MergeSettings
  history: HistoryBatch[]
  /** Batches of this person within the history. */
  own: Set<string>
}

interface Run extends OfflineWork {
  queue: Batch[]
  held: Set<string>
  applied: number
  conflicts: Conflict[]
  attempts: number
  /** Set once the session had no room for new objects: nothing that creates is sent any more. */
  full: { message: string; told: Set<string> } | null
  /** The confirmed sequence number at which the merge was computed. */
  seq: number
}

/** What the merge needs of its client. */
export interface MergeHost {
  replica: Replica
  outbox: Outbox
  held: HeldPreviews
  clock: Clock
  logger: Logger
  author(): MergeAuthor
  /** Makes the optimistic document anew and tells what changed. */
  rebuild(): void
  /** Adds a batch to the pending ones and sends it, if there is a line. */
  send(batch: Batch): void
  refused(ops: DocOp[], message: string, b?: string): void
  finished(applied: number, conflicts: Conflict[]): void
  settled(): void
}

export class OfflineMerge {
  private readonly host: MergeHost
  private run: Run | null = null
  private stopRetry: Cancel | null = null

  constructor(host: MergeHost) {
    this.host = host
  }

  get isActive(): boolean {
    return this.run !== null
  }

  get seq(): number | undefined {
    return this.run?.seq
  }

  queuedOps(): DocOp[] {
    return this.run?.queue.flatMap(({ ops }) => ops) ?? []
  }

  noteForeignBatch(batch: HistoryBatch): void {
    this.run?.history.push(batch)
  }

  unhold(id: string): void {
    this.run?.held.delete(id)
  }

  /** Forgets everything unsent: the host took this person out of the session. */
  clear(): void {
    this.cancelRetry()
    this.run = null
  }

  cancelRetry(): void {
    this.stopRetry?.()
    this.stopRetry = null
  }

  /**
   * Everything unconfirmed as two documents, before a welcome changes the confirmed one. Edits of what
   * only a held preview shows have no place in them: they are told as dropped.
   */
  takeWork(): { work: OfflineWork; lost: DocOp[]; dropped: DroppedOp[] } {
    const { replica, outbox } = this.host
    const { run } = this
    const lost: DocOp[] = []
    const dropped: DroppedOp[] = []
    const apply = (op: DocOp, doc: Doc): void => {
      const result = doc.apply(op)
      if (result.status !== 'dropped') return
      dropped.push({ i: lost.length, code: result.code, reason: result.reason })
      lost.push(op)
    }
    const own = new Set(outbox.pending.map(({ b }) => b))
    const work: OfflineWork = run
      ? { ...run, own: own.union(run.own) }
      : {
          base: replica.confirmed.clone(),
          mine: replica.confirmed.clone(),
          settings: {},
          history: [],
          own,
        }
    const { base, mine } = work
    if (run) {
      const edits = [...outbox.pending, ...outbox.returned].filter(({ merge }) => !merge)
      for (const op of edits.flatMap(({ ops }) => ops)) applyBeneath(op, mine, base)
    } else for (const op of outbox.sentOps()) apply(op, mine)
    for (const op of outbox.queuedOps()) apply(op, mine)
    return { work, lost, dropped }
  }

  start(work: OfflineWork, before: Pick<Run, 'attempts' | 'full'> | null = null): void {
    this.cancelRetry()
    const { replica, held, outbox, logger, clock } = this.host
    const { provenance: _, ...settings } = work.settings
    const result = merge3(work.base, work.mine, replica.confirmed, {
      ...settings,
      author: this.host.author(),
      provenance: this.provenance(work),
      now: clock.now(),
    })
    const heldNow = new Set(result.conflicts.map(({ id }) => id))
    for (const id of this.run?.held ?? []) if (!heldNow.has(id)) held.delete(id)
    for (const { id, mine } of result.conflicts) held.set(id, mine)

    const run: Run = {
      ...work,
      queue: [],
      held: heldNow,
      applied: result.applied,
      conflicts: result.conflicts,
      attempts: before?.attempts ?? 0,
      full: before?.full ?? null,
      seq: replica.seq,
    }
    this.run = run
    let { ops } = result
    let untold: DocOp[] = []
    if (run.full) {
      const { told } = run.full
      const { creates, rest } = separateCreates(ops)
      this.markUnrecorded(creates)
      untold = creates.filter(({ id }) => !told.has(id))
      for (const { id } of untold) told.add(id)
      ops = rest
    }
    run.queue = this.cut(run, ops)
    logger.info('merging offline changes', {
      changes: run.applied,
      conflicts: run.conflicts.length,
      seq: run.seq,
    })
    if (untold.length > 0) this.host.refused(untold, run.full!.message)
    this.sendNext()
  }

  /** One merge batch is in flight at a time; after the last one the merge is over. */
  sendNext(): void {
    const { run } = this
    const { outbox, logger } = this.host
    if (!run || this.stopRetry || outbox.pending.some(({ merge }) => merge)) return
    const next = run.queue.shift()
    if (next) {
      this.host.send(next)
      return
    }
    this.run = null
    logger.info('offline changes merged', {
      changes: run.applied,
      conflicts: run.conflicts.length,
    })
    this.host.finished(run.applied, run.conflicts)
  }

  /** The relay took a merge batch: the base moves on with it. */
  committed(batch: Batch, effective: DocOp[], dropped: DroppedOp[]): void {
    this.noteDrops(batch, dropped)
    for (const op of effective) this.run?.base.apply(op)
    this.sendNext()
  }

  acknowledged(batch: Batch, dropped: DroppedOp[]): void {
    this.noteDrops(batch, dropped)
    this.sendNext()
  }

  /** Whether the refusal is dealt with here; otherwise the client treats it like any other. */
  rejected(batch: Batch, code: RejectCode, message: string): boolean {
    const { run } = this
    if (!run) return false
    if (code === 'stale_base') {
      this.host.logger.info('merging offline changes again (the session changed meanwhile)')
      run.queue.unshift(batch)
      run.attempts++
      const wait =
        run.attempts <= MERGES_AT_ONCE
          ? 0
          : Math.min(MERGE_WAIT_MAX_MS, MERGE_WAIT_STEP_MS * run.attempts)
      if (wait === 0) this.mergeAgain(run)
      else this.later(wait, () => this.mergeAgain(run))
      return true
    }
    if (code === 'rate_limited') {
      run.queue.unshift(batch)
      this.later(RATE_LIMIT_WAIT_MS, () => this.sendNext())
      return true
    }
    if (code !== 'too_large') return false
    if (batch.ops.filter(({ op }) => op === 'create').length === 1) {
      this.withdrawCreates(run, batch, message)
      return true
    }
    const records = new Set(run.conflicts.map(({ id }) => id))
    const parts = splitRefused(batch.ops, records) ?? halve(batch.ops)
    if (!parts) return false
    this.host.logger.info('a merge batch the session had no room for: sent again in parts', {
      ops: batch.ops.length,
      parts: parts.map((part) => part.length),
    })
    run.queue.unshift(...parts.flatMap((part) => this.cut(run, part)))
    this.host.rebuild()
    this.sendNext()
    return true
  }

  private mergeAgain(run: Run): void {
    if (this.run !== run) return
    this.start(run, run)
    this.host.rebuild()
  }

  private later(ms: number, then: () => void): void {
    this.cancelRetry()
    this.stopRetry = this.host.clock.after(ms, () => {
      this.stopRetry = null
      then()
    })
  }

  private cut(run: Run, ops: DocOp[]): Batch[] {
    const batches = this.host.outbox.cutOps(ops.map((op) => ({ op })))
    for (const batch of batches) {
      batch.merge = true
      run.own.add(batch.b)
    }
    return batches
  }

  private provenance(work: OfflineWork): Provenance {
    const { peer } = this.host.author()
    const fromHistory = provenanceOf(
      work.history,
      ({ b, actor }) => work.own.has(b) || (peer !== undefined && actor.peer === peer),
    )
    const given = work.settings.provenance
    return given
      ? { writer: (id, key) => given.writer(id, key) ?? fromHistory.writer(id, key) }
      : fromHistory
  }

  /** The session takes no new objects any more: they are told, and the rest goes on. */
  private withdrawCreates(run: Run, batch: Batch, message: string): void {
    const all = [batch, ...run.queue].flatMap(({ ops }) => ops)
    const { creates, rest } = separateCreates(all)
    run.full = { message, told: new Set(creates.map(({ id }) => id)) }
    run.queue = this.cut(run, rest)
    this.markUnrecorded(creates)
    this.host.logger.warn(
      "the session has no room for this merge's creates: refused here, without sending them",
      { refused: creates.length, still: rest.length },
    )
    this.host.rebuild()
    this.host.refused(creates, message, batch.b)
    this.sendNext()
    this.host.settled()
  }

  private noteDrops(batch: Batch, dropped: DroppedOp[]): void {
    const full = dropped.filter(({ code }) => code === 'limit')
    this.markUnrecorded(full.flatMap(({ i }) => batch.ops[i] ?? []))
  }

  private markUnrecorded(ops: DocOp[]): void {
    for (const op of ops) {
      if (op.op !== 'create' || op.type !== 'conflict') continue
      if (!this.run?.conflicts.some(({ id }) => id === op.id)) continue
      this.host.held.unrecorded.add(op.id)
      this.host.logger.warn(
        'a conflict record the session has no room for: its preview stays held here',
        { record: op.id },
      )
    }
  }
}

/** An older edit under newer work: only what the person hasn't changed since takes it. */
function applyBeneath(op: DocOp, mine: Doc, base: Doc): void {
  const node = op.op === 'set' ? mine.get(op.id) : undefined
  if (op.op !== 'set' || !node) {
    mine.apply(op)
    return
  }
  const before = base.get(op.id)?.props
  const unchanged = Object.entries(op.props).filter(
    ([key]) => canonicalJson(node.props[key]) === canonicalJson(before?.[key]),
  )
  if (unchanged.length > 0) {
    mine.apply({ op: 'set', id: op.id, props: Object.fromEntries(unchanged) })
  }
}
