// Keeps the documents in sync with the relay: the person's operations go out, the relay's batches come
// in, and the optimistic document always shows the one on top of the other.
import { valuesEqual } from '../base/index.ts'
import type { Clock, Logger } from '../base/index.ts'
import { sendReturn } from '../document/index.ts'
import type { ApplyResult, Doc, DocChange, DocOp, DocSnapshot, Props } from '../document/index.ts'
import type { MergeAuthor, MergeSettings } from '../merge/index.ts'
import type {
  AckMessage,
  BatchMessage,
  BatchRecord,
  DroppedOp,
  RejectMessage,
  WelcomeMessage,
} from '../protocol/index.ts'
import { SendScheduler } from './send-scheduler.ts'
import { HeldPreviews } from './held-previews.ts'
import type { HeldPreview } from './held-previews.ts'
import { IdleWaiters } from './idle-waiters.ts'
import { keepWork } from './kept-work.ts'
import { findDropped, shownOps } from './lost-acks.ts'
import { MissedHistory } from './missed-history.ts'
import { OfflineMerge, noteTaken, offlineWork } from './offline-merge.ts'
import type { OfflineWorks, TakenWork } from './offline-merge.ts'
import { Outbox } from './outbox.ts'
import type { Batch } from './outbox.ts'
import { restoreOrder } from './reordered-batches.ts'
import { PendingWrites } from './pending-writes.ts'
import { Replica } from './replica.ts'
import type { KeptWork, MissedBatch, OpKind, SyncEvents, UnsharedWork } from './types.ts'

/** Of a decision that others contest. While they only change something else of its object, it is sent again and again. */
const MOST_DECISION_SENDS = 5

/**
 * Sent again, automation would take away what others have drawn there since, and a cut would bring back what they have
 * cut off the clip.
 */
const isOutdated = (ops: readonly DocOp[]): boolean =>
  ops.every((op) => op.op === 'splice' || (op.op === 'set' && 'length' in op.props))

/** What the relay dropped of a batch. */
type Drops = SyncEvents['dropped'][0]

export interface DocumentSyncOptions {
  clock: Clock
  logger: Logger
  newId: () => string
  flushDelayMs: number
  maxOpsPerBatch: number
  author: () => MergeAuthor
  /** Whether batches can go out now. */
  isSynced: () => boolean
  /** Sends a text; false when the connection didn't take it. */
  send: (text: string) => boolean
  emit: <E extends keyof SyncEvents>(event: E, ...args: SyncEvents[E]) => void
  /** The documents may have drifted: the connection is dropped and all is compared again. */
  resynchronise: (reason: string, fullSnapshot: boolean) => void
}

export class DocumentSync {
  readonly replica: Replica
  readonly outbox: Outbox
  readonly held = new HeldPreviews()
  readonly merge: OfflineMerge
  readonly writes = new PendingWrites()
  /** Asks what this computer has that the session lacks. */
  unshared: (() => UnsharedWork | null) | null = null
  readonly history = new MissedHistory()

  private readonly options: DocumentSyncOptions
  private readonly scheduler: SendScheduler
  private readonly idleWaiters: IdleWaiters
  private unreported: Drops[] = []
  /** Others' batches of the latest catch-up. */
  private missedForeign: MissedBatch[] = []
  /** While a preview is released into a send, what the send changes gathers here. */
  private readonly collectors: DocChange[][] = []

  constructor(options: DocumentSyncOptions) {
    const { logger, clock, emit } = options
    this.options = options
    this.replica = new Replica(logger)
    this.outbox = new Outbox(this.writes, options.maxOpsPerBatch, options.newId)
    this.idleWaiters = new IdleWaiters(clock)
    this.scheduler = new SendScheduler({
      outbox: this.outbox,
      clock,
      isOpen: () => options.isSynced() && !this.merge.isActive,
      baseOf: ({ merge, kind }) => {
        if (merge && this.merge.isActive) return this.merge.seq
        return kind === 'decision' ? this.replica.seq : undefined
      },
      send: options.send,
    })
    this.merge = new OfflineMerge({
      replica: this.replica,
      outbox: this.outbox,
      held: this.held,
      clock,
      logger,
      author: options.author,
      rebuild: () => this.rebuild(),
      send: (batch) => {
        this.outbox.pending.push(batch)
        if (options.isSynced()) this.scheduler.send(batch)
      },
      refused: (ops, message, b = options.newId()) => {
        emit('rejected', { b, code: 'too_large', message, ops })
      },
      finished: (merged) => {
        emit('merged', merged)
        this.flush()
        this.checkIdle()
      },
      settled: () => this.checkIdle(),
    })
  }

  get pendingOps(): number {
    return this.outbox.size + this.merge.queuedOps().length
  }

  /** The operations applied on top of the confirmed document, in order. */
  localOps({ held = true } = {}): DocOp[] {
    return [
      ...this.outbox.sentOps(),
      ...this.merge.queuedOps(),
      ...(held ? this.held.ops() : []),
      ...this.outbox.queuedOps(),
    ]
  }

  stop(): void {
    this.scheduler.stop()
    this.merge.cancelRetry()
  }

  /** Drops everything that the relay hasn't confirmed; returns the number of operations. */
  forgetUnsent(): number {
    const count = this.pendingOps
    this.outbox.clear()
    this.merge.clear()
    this.writes.recount(this.held.ops())
    return count
  }

  // ---- own operations ----

  submit(ops: DocOp[], kind: OpKind): ApplyResult[] {
    const changes: DocChange[] = []
    const results = ops.map((op) => {
      const result = this.replica.optimistic.apply(op)
      if (result.status !== 'applied') return result
      for (const change of result.changes) changes.push(change)
      const sent = this.held.isEmpty
        ? result.op
        : withHiddenReferences(op, result.op, this.replica.confirmed)
      this.outbox.add(sent, kind)
      return result
    })
    const collector = this.collectors.at(-1)
    if (collector) for (const change of changes) collector.push(change)
    else if (changes.length > 0) this.options.emit('change', { origin: 'local', changes, kind })
    this.scheduler.schedule(this.options.flushDelayMs)
    return results
  }

  submitLate(op: DocOp): void {
    this.outbox.add(op, 'edit')
    this.scheduler.schedule(this.options.flushDelayMs)
  }

  flush(): void {
    this.scheduler.flush()
  }

  sendPending(): void {
    for (const batch of this.outbox.pending) this.scheduler.send(batch)
  }

  whenIdle(timeoutMs: number): Promise<void> {
    return this.isIdle() ? Promise.resolve() : this.idleWaiters.wait(timeoutMs)
  }

  // ---- a new connection ----

  /**
   * Brings the documents to the relay's state; returns the reason to load everything again, or null.
   * `taken` is the offline work that is merged afterwards.
   */
  takeWelcome(welcome: WelcomeMessage, taken: OfflineWorks | null): string | null {
    this.missedForeign = []
    if (welcome.snapshot) {
      this.replica.load(welcome.snapshot, welcome.seq)
      this.history.reset(null)
      // The relay may have taken them, and only the answer was lost.
      for (const batch of this.outbox.pending)
        noteTaken(batch, shownOps(batch.ops, this.replica.confirmed), taken)
      return null
    }
    const reason = this.replica.catchUp(welcome, (batch) => this.takeMissed(batch, taken))
    if (!reason) this.history.reset(welcome.catchup ?? [], this.options.author().peer)
    return reason
  }

  /** A batch committed while this client was offline; one of its own means that the ack was lost. */
  private takeMissed(record: BatchRecord, taken: OfflineWorks | null): boolean {
    const own = this.outbox.find(record.b)
    const before = own ? this.beforeOvertaking(own) : null
    if (!this.replica.commit(record)) return false
    if (own) {
      const dropped = findDropped(own.ops, record.ops, this.replica.confirmed)
      this.unreported.push(...this.settle(own, dropped, before))
      noteTaken(own, record.ops, taken)
      return true
    }
    this.missedForeign.push({ committed: this.replica.committed, batch: record })
    if (!taken) this.merge.noteForeignBatch(record)
    return true
  }

  /**
   * What the session has lost comes first in the offline work; `newer` is how it was here. If others have worked
   * since, only what it lacks altogether is brought back: its values may be newer.
   */
  bringBack(taken: TakenWork, newer: Doc, othersWorked: boolean): void {
    const session = this.replica.confirmed
    const base = (othersWorked ? newer : session).clone()
    if (othersWorked)
      for (const { id } of newer.all()) if (!session.has(id)) base.apply({ op: 'delete', id })
    taken.works.unshift(offlineWork(base, newer))
  }

  /** Whether there is anything that a reconnection must bring into the session. */
  hasUnsent(): boolean {
    return !this.outbox.isEmpty || this.outbox.pending.length > 0 || this.merge.isActive
  }

  /** After a welcome: the offline work is merged, or what is pending goes out again as it is. */
  resume(taken: TakenWork | null): void {
    if (!taken) {
      this.outbox.reunite()
      return
    }
    const { works, history, own, lost, dropped } = taken
    // What the relay dropped meanwhile, the merge finds by itself.
    this.unreported = [{ b: this.options.newId(), dropped, ops: lost }]
    this.outbox.clear()
    this.merge.start({ works, history: [...history, ...this.history.batches], own })
  }

  /** Shows what was missed, except for deletes of what this person has unshared work in. */
  showMissed(): void {
    const missed = this.missedForeign
    this.missedForeign = []
    const batches = missed.map(({ batch }) => batch)
    const kept = this.keepWork(batches, this.merge.heldConflicts())
    const changes = this.replica.changesSince(this.rebuildQuietly())
    for (const one of kept) this.options.emit('kept', one)
    if (changes.length > 0) this.options.emit('change', { origin: 'resync', changes, missed })
  }

  /** Reports what was dropped while there was no connection. */
  reportMissedDrops(): void {
    const { unreported } = this
    this.unreported = []
    this.reportDrops(unreported)
  }

  mergeOffline(base: Doc, mine: Doc, settings: MergeSettings): ReadonlySet<string> {
    const work = offlineWork(base.clone(), mine, settings)
    this.merge.mergeIn(work, this.history.batches)
    this.rebuild()
    return work.cutAway
  }

  restore(snapshot: DocSnapshot, seq: number): void {
    this.replica.load(snapshot, seq)
    this.rebuildQuietly()
  }

  // ---- the relay's answers ----

  handleBatch(message: BatchMessage): void {
    const { resynchronise } = this.options
    const expected = this.replica.seq + 1
    if (message.seq !== expected) {
      resynchronise(`sequence gap (expected ${expected}, got ${message.seq})`, false)
      return
    }
    const own = this.outbox.find(message.b)
    const before = own ? this.beforeOvertaking(own) : null
    if (!this.replica.commit(message)) {
      resynchronise('relay batch did not apply', true)
      return
    }
    if (message.sum && message.sum !== this.replica.confirmed.checksum()) {
      resynchronise('document checksum mismatch', true)
      return
    }
    this.history.note(message, own !== undefined)
    if (!own) this.takeForeign(message)
    else if (own === this.outbox.pending[0]) this.takeOwn(own, message, before)
    else resynchronise('batches acknowledged out of order', true)
  }

  private takeOwn(batch: Batch, message: BatchMessage, before: Doc | null): void {
    this.merge.noteDropped(batch, message.dropped)
    const drops = this.settle(batch, message.dropped, before)
    if (before || message.dropped || !valuesEqual(batch.ops, message.ops)) this.rebuild()
    this.reportDrops(drops)
    this.options.emit('batch', message, true)
    if (batch.merge) {
      const { committed } = this.replica
      this.options.emit('mergeTaken', { committed, batch: message })
      this.merge.answered(batch, message.ops)
    }
    this.afterAnswer()
  }

  private takeForeign(message: BatchMessage): void {
    const { emit } = this.options
    if (this.hasUnsent()) this.replica.wasRebased = true
    this.merge.noteForeignBatch(message)
    const [kept] = this.keepWork([message])
    let changes: DocChange[]
    if (kept) {
      changes = this.replica.changesSince(this.rebuildQuietly())
      emit('kept', kept)
    } else changes = this.replica.rebase(message.ops, this.writes, () => this.localOps())
    this.outbox.noteForeign(message.ops, this.replica.optimistic)
    const { committed } = this.replica
    if (committed.length > 0)
      emit('change', { origin: 'remote', changes, committed, batch: message })
    emit('batch', message, false)
    this.checkIdle()
  }

  /** `upToDate` are previews made after the batches. */
  private keepWork(batches: BatchRecord[], upToDate: string[] = []): KeptWork[] {
    const { optimistic: doc, confirmed: session } = this.replica
    const { held, unshared } = this
    const kept = keepWork(batches, { doc, session, held, upToDate, askUnshared: unshared })
    for (const { extended, made } of kept) {
      this.options.logger.info(
        "a collaborator's delete took what this person has work on the session hasn't: kept here",
        { extended: extended.map(({ id }) => id), made: made.map(({ target }) => target) },
      )
    }
    return kept
  }

  handleAck(message: AckMessage): void {
    const batch = this.outbox.find(message.b)
    if (!batch) return
    // The relay doesn't repeat the details of a lost ack.
    const dropped = message.duplicate
      ? findDropped(batch.ops, [], this.replica.confirmed)
      : message.dropped
    this.merge.noteDropped(batch, dropped)
    const drops = this.settle(batch, dropped, this.beforeOvertaking(batch))
    this.rebuild()
    this.reportDrops(drops)
    if (batch.merge) this.merge.answered(batch, [])
    this.afterAnswer()
  }

  handleReject({ b, code, message }: RejectMessage): void {
    const batch = this.outbox.find(b)
    if (!batch) return
    if (code === 'stale_base' && batch.kind === 'decision') {
      batch.attempts++
      const waits = !batch.isContested || batch.attempts < MOST_DECISION_SENDS
      batch.isContested = false
      if (!isOutdated(batch.ops) && waits) {
        // A later batch in flight may be committed first: this one then waits for that result.
        if (this.outbox.pending.length === 1) this.scheduler.send(batch)
        else this.outbox.giveBack(batch)
        return
      }
    }
    const merging = batch.merge && this.merge.isActive
    if (code === 'rate_limited' && !merging) {
      this.outbox.giveBack(batch)
      this.scheduler.pause()
      this.afterAnswer()
      return
    }
    this.outbox.settle(batch)
    if (merging && this.merge.rejected(batch, code, message)) return
    this.rebuild()
    this.options.emit('rejected', { b, code, message, ops: batch.ops })
    if (merging) this.merge.sendNext()
    this.afterAnswer()
  }

  /** The confirmed document before the batch, when an earlier batch was rate-limited. */
  private beforeOvertaking(batch: Batch): Doc | null {
    const hasOvertaken = this.outbox.returnedBefore(batch).length > 0
    return hasOvertaken ? this.replica.confirmed.clone() : null
  }

  /** Takes an answered batch out and returns what is lost; `before` is set when it overtook others. */
  private settle(batch: Batch, dropped: DroppedOp[] = [], before: Doc | null): Drops[] {
    const { b, ops } = batch
    this.scheduler.taken()
    this.outbox.settle(batch)
    if (!before) return [{ b, ops, dropped }]
    const batches = [...this.outbox.returnedBefore(batch), batch]
    const session = this.replica.confirmed
    const author = this.options.author()
    const { again, lost } = restoreOrder({ batches, dropped, before, session, author })
    this.outbox.replaceReturned(batches, again)
    return batches.map((one, i) => ({ b: one.b, ops: one.ops, dropped: lost[i]! }))
  }

  private reportDrops(drops: Drops[]): void {
    for (const drop of drops) if (drop.dropped.length > 0) this.options.emit('dropped', drop)
  }

  private afterAnswer(): void {
    if (this.outbox.returned.length > 0 && this.outbox.pending.length === 0) {
      this.scheduler.schedule(0)
    }
    this.checkIdle()
  }

  // ---- held previews ----

  /** Ends and shows any number of previews with one rebuild, since each copies the whole document. */
  replaceHolds(ended: readonly string[], shown: readonly HeldPreview[]): void {
    const dropped = ended.filter((id) => this.release(id))
    for (const [id, ops] of shown) this.held.set(id, ops)
    if (dropped.length > 0 || shown.length > 0) this.rebuild()
  }

  unholdInto(ids: readonly string[], send: () => void): void {
    const held = ids.filter((id) => this.held.get(id))
    if (held.length === 0) {
      send()
      return
    }
    for (const id of held) this.release(id)
    const before = this.rebuildQuietly()
    const collected: DocChange[] = []
    this.collectors.push(collected)
    try {
      send()
    } finally {
      this.collectors.pop()
    }
    this.emitResync(before)
    if (collected.length > 0) {
      const change = {
        origin: 'local',
        changes: collected,
        kind: 'decision',
        isShown: true,
      } as const
      this.options.emit('change', change)
    }
  }

  /** Whether anything was held under the id. */
  private release(id: string): boolean {
    this.merge.unhold(id)
    return this.held.delete(id)
  }

  // ---- the optimistic document ----

  rebuildQuietly(): Doc {
    const local = this.localOps()
    this.writes.recount(local)
    return this.replica.rebuild(local)
  }

  rebuild(): void {
    this.emitResync(this.rebuildQuietly())
  }

  private emitResync(before: Doc): void {
    const changes = this.replica.changesSince(before)
    if (changes.length > 0) this.options.emit('change', { origin: 'resync', changes })
  }

  private isIdle(): boolean {
    const nothingSent = this.outbox.isEmpty && this.outbox.pending.length === 0
    return this.options.isSynced() && nothingSent && !this.merge.isActive
  }

  checkIdle(): void {
    if (!this.isIdle()) return
    // With no pending work both documents must be equal: this corrects a rebase that drifted.
    const { optimistic, confirmed, wasRebased, hasStrayed } = this.replica
    const isAstray = this.held.isEmpty
      ? wasRebased && optimistic.checksum() !== confirmed.checksum()
      : hasStrayed
    if (isAstray) this.rebuild()
    else if (this.held.isEmpty && this.replica.isHeldTwice) this.rebuildQuietly()
    this.replica.wasRebased = false
    this.idleWaiters.release()
    this.options.emit('idle')
  }
}

/** The effective operation, with what it lost only because of a held preview. */
function withHiddenReferences(submitted: DocOp, effective: DocOp, confirmed: Doc): DocOp {
  if (submitted.op !== 'create' && submitted.op !== 'set') return effective
  if (effective.op !== 'create' && effective.op !== 'set') return effective
  const hidden: Props = {}
  for (const [key, value] of Object.entries(submitted.props)) {
    if (Object.hasOwn(effective.props, key)) continue
    const target = confirmed.get(key === 'group' ? (value as string) : (sendReturn(key) ?? ''))
    const known = key === 'group' ? target?.props['kind'] === 'group' : target?.type === 'return'
    if (known) hidden[key] = value
  }
  if (Object.keys(hidden).length === 0) return effective
  return { ...effective, props: { ...effective.props, ...hidden } }
}
