// Work done offline isn't simply replayed: the session may have moved on. At the return it is merged,
// and what can stand goes to the relay in merge batches, one at a time, each refused by the relay when
// someone changed the same nodes since the merge was computed.
import type { Cancel, Clock, Logger } from '../base/index.ts'
import type { Doc, DocOp } from '../document/index.ts'
import {
  NODE_KEY,
  aligned,
  givingWay,
  keepReplaced,
  merge3,
  provenanceOf,
  sameCopies,
  withOps,
} from '../merge/index.ts'
import type {
  Conflict,
  MovedToLane,
  MergeAuthor,
  MergeSettings,
  Provenance,
} from '../merge/index.ts'
import type { BatchRecord, DroppedOp, RejectCode } from '../protocol/index.ts'
import { RATE_LIMIT_WAIT_MS } from './send-scheduler.ts'
import type { HeldPreviews } from './held-previews.ts'
import { halve, separateCreates, splitRefused } from './merge-parts.ts'
import type { Batch, Outbox } from './outbox.ts'
import type { Replica } from './replica.ts'
import type { Merged } from './types.ts'

const MERGES_AT_ONCE = 3
const MERGE_WAIT_STEP_MS = 100
const MERGE_WAIT_MAX_MS = 2000

type HistoryBatch = Pick<BatchRecord, 'b' | 'ops' | 'actor'>

/** Work that the session hasn't seen, as the documents before and after it. */
export interface OfflineWork {
  base: Doc
  mine: Doc
  settings: MergeSettings
  /** What the last merge made of it in the session as that was. */
  merged: { session: Doc; ops: DocOp[]; conflicts: Conflict[] } | null
  /** What the relay took of that. */
  taken: DocOp[]
  /** Conflicts of it that the person has decided since. */
  decided: Set<string>
  /** The person's new clips that are parts of the session's, or of which the session's cuts leave nothing. */
  cutAway: Set<string>
}

export const offlineWork = (base: Doc, mine: Doc, settings: MergeSettings = {}): OfflineWork => ({
  base,
  mine,
  settings,
  merged: null,
  taken: [],
  decided: new Set(),
  cutAway: new Set(),
})

/** All that is to be merged, with what is known of the session's history. */
export interface OfflineWorks {
  /** Each was done on top of those before it. */
  works: OfflineWork[]
  history: HistoryBatch[]
  /** Batches of this person within the history. */
  own: Set<string>
}

/** All that was unconfirmed when the connection broke. */
export interface TakenWork extends OfflineWorks {
  /** Edits that have no place in it, and why. */
  lost: DocOp[]
  dropped: DroppedOp[]
}

/** Nothing of what the relay took is new to the session any more, whatever others made of it since. */
export function noteTaken({ merge }: Batch, ops: DocOp[], offline: OfflineWorks | null): void {
  if (merge) merge.taken.push(...ops)
  // No merge has placed its clips, and the person may have moved them since.
  else for (const op of ops) offline?.works[0]?.base.apply(op)
}

interface Run extends OfflineWorks {
  queue: Batch[]
  applied: number
  conflicts: Map<string, Conflict>
  movedToLanes: MovedToLane[]
  /** The conflicts whose previews this merge holds. */
  held: Set<string>
  attempts: number
  /** Set once the session had no space for new objects: nothing that creates is sent any more. */
  full: { message: string; reported: Set<string> } | null
  /** Refused for that reason and not reported yet. */
  unreported: DocOp[]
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
  /** Rebuilds the optimistic document and emits what changed. */
  rebuild(): void
  /** Adds a batch to the pending ones and sends it, if there is a connection. */
  send(batch: Batch): void
  refused(ops: DocOp[], message: string, b?: string): void
  finished(merged: Merged): void
  settled(): void
}

/**
 * Once the session has some of a work, the rest of it is what is still missing of the merge's result. Gives the conflicts
 * that are in there.
 */
function takenUp(work: OfflineWork): Conflict[] {
  const { merged } = work
  const taken = work.taken.splice(0)
  if (!merged || taken.length === 0) return []
  work.base = withOps(merged.session, taken)
  work.mine = withOps(merged.session, merged.ops)
  return merged.conflicts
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

  /** The conflicts whose previews this merge holds. */
  heldConflicts(): string[] {
    return [...(this.run?.held ?? [])]
  }

  queuedOps(): DocOp[] {
    return this.run?.queue.flatMap(({ ops }) => ops) ?? []
  }

  noteForeignBatch(batch: HistoryBatch): void {
    this.run?.history.push(batch)
  }

  unhold(id: string): void {
    this.run?.held.delete(id)
    for (const { decided } of this.run?.works ?? []) decided.add(id)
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
   * Everything unconfirmed as offline work, before a welcome changes the confirmed document. Edits of
   * what only a held preview shows have no place in it: they are reported as dropped.
   */
  takeWork(): TakenWork {
    const { replica, outbox, held } = this.host
    const { run } = this
    const works: OfflineWork[] = []
    const lost: DocOp[] = []
    const dropped: DroppedOp[] = []
    let seen = replica.confirmed
    const take = (ops: DocOp[]): void => {
      if (ops.length === 0) return
      const base = seen.clone()
      seen = base.clone()
      for (const op of ops) {
        const result = seen.apply(op)
        if (result.status !== 'dropped') continue
        dropped.push({ i: lost.length, code: result.code, reason: result.reason })
        lost.push(op)
      }
      works.push(offlineWork(base, seen))
    }
    const own = new Set(outbox.pending.map(({ b }) => b))
    if (!run) {
      const { confirmed, optimistic, wasRebased } = replica
      // With no preview in it, what the person sees is the session with just this work.
      if (held.isEmpty && !wasRebased) {
        works.push(offlineWork(confirmed.clone(), optimistic))
      } else take([...outbox.sentOps(), ...outbox.queuedOps()])
      return { works, history: [], own, lost, dropped }
    }
    // The connection broke in the middle of a merge: what was sent before it comes first, what the
    // person did since then comes last.
    take(outbox.sentOps({ merging: false }))
    works.push(...run.works)
    seen = seen.clone()
    for (const op of this.opsOnTheirWay(run)) seen.apply(op)
    take(outbox.queuedOps())
    return { works, history: run.history, own: own.union(run.own), lost, dropped }
  }

  start(work: OfflineWorks, before: Pick<Run, 'attempts' | 'full'> | null = null): void {
    this.cancelRetry()
    const heldBefore = this.run?.held ?? []
    const run: Run = {
      ...work,
      // All of them from the start: if a merge throws, the next connection finds them here.
      works: [...work.works],
      queue: [],
      applied: 0,
      conflicts: new Map(),
      movedToLanes: [],
      held: new Set(),
      attempts: before?.attempts ?? 0,
      full: before?.full ?? null,
      unreported: [],
      seq: this.host.replica.seq,
    }
    this.run = run
    for (const one of run.works) this.add(run, one)
    for (const id of heldBefore) if (!run.held.has(id)) this.host.held.delete(id)
    this.goOn(run)
  }

  /** Merges work that the person did outside of the session's document. */
  mergeIn(work: OfflineWork, history: HistoryBatch[]): void {
    const { run } = this
    if (run) {
      this.add(run, work)
      run.works.push(work)
      this.goOn(run)
    } else this.start({ works: [work], history, own: new Set() })
  }

  private goOn(run: Run): void {
    this.host.logger.info('merging offline changes', {
      changes: run.applied,
      conflicts: run.conflicts.size,
      seq: run.seq,
    })
    const { unreported } = run
    run.unreported = []
    if (unreported.length > 0) this.host.refused(unreported, run.full!.message)
    this.sendNext()
  }

  /** Merges one more work into the session as it will be once all before it has arrived there. */
  private add(run: Run, work: OfflineWork): void {
    const { replica, held, clock } = this.host
    const earlier = this.opsOnTheirWay(run)
    const current = withOps(replica.confirmed, earlier)
    const former = takenUp(work)
    const { base, mine, session, ops: before, cutAway, inDeletedTime } = aligned(work, current)
    for (const id of cutAway) work.cutAway.add(id)
    const author = this.host.author()
    const provenance = this.provenance(run, work, earlier)
    const options = { ...work.settings, author, provenance, now: clock.now() }
    const result = keepReplaced(session, merge3(base, mine, session, options))
    run.applied += result.applied
    const isOpen = ({ id }: Conflict): boolean =>
      !work.decided.has(id) && (current.get(id)?.props.status ?? 'open') === 'open'
    const conflicts = [...former.filter(isOpen), ...result.conflicts]
    for (const conflict of conflicts) {
      run.conflicts.set(conflict.id, conflict)
      if (work.decided.has(conflict.id)) continue
      run.held.add(conflict.id)
      held.set(conflict.id, conflict.mine)
    }
    const merged = withOps(session, result.ops)
    const copies = sameCopies(base, session, merged)
    const under = givingWay({
      base,
      session,
      merged: withOps(merged, copies),
      conflicts,
      inDeletedTime,
      makerOf: (id) =>
        session.has(id) ? (provenance.writer(id, NODE_KEY)?.name ?? null) : author.name,
    })
    run.movedToLanes.push(...under.movedToLanes)
    const all = [...before, ...result.ops, ...copies, ...under.ops]
    const ops = run.full ? this.withoutCreates(run, run.full.reported, all) : all
    work.merged = { session: current.clone(), ops, conflicts }
    run.queue.push(...this.cut(run, work, ops))
  }

  private withoutCreates(run: Run, reported: Set<string>, ops: DocOp[]): DocOp[] {
    const { creates, rest } = separateCreates(ops)
    this.markUnrecorded(creates)
    run.unreported.push(...creates.filter(({ id }) => !reported.has(id)))
    for (const { id } of creates) reported.add(id)
    return rest
  }

  /** What the session will have taken before anything that is merged now. */
  private opsOnTheirWay(run: Run): DocOp[] {
    const sent = this.host.outbox.pending.filter(({ merge }) => merge)
    return [...sent, ...run.queue].flatMap(({ ops }) => ops)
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
      conflicts: run.conflicts.size,
    })
    this.host.finished({
      applied: run.applied,
      conflicts: [...run.conflicts.values()],
      movedToLanes: run.movedToLanes,
    })
  }

  /** Before anybody hears of the answer: a preview without a record would end. */
  noteDropped({ ops }: Batch, dropped: readonly DroppedOp[] = []): void {
    const full = dropped.filter(({ code }) => code === 'limit')
    this.markUnrecorded(full.flatMap(({ i }) => ops[i] ?? []))
  }

  /** The relay took a merge batch, as far as it did. */
  answered(batch: Batch, effective: DocOp[]): void {
    batch.merge?.taken.push(...effective)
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
    const parts = splitRefused(batch.ops, new Set(run.conflicts.keys())) ?? halve(batch.ops)
    if (!parts) return false
    this.host.logger.info('a merge batch the session had no room for: sent again in parts', {
      ops: batch.ops.length,
      parts: parts.map((part) => part.length),
    })
    run.queue.unshift(...parts.flatMap((part) => this.cut(run, batch.merge!, part)))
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

  private cut(run: Run, work: OfflineWork, ops: DocOp[]): Batch[] {
    const batches = this.host.outbox.cutOps(ops.map((op) => ({ op })))
    for (const batch of batches) {
      batch.merge = work
      run.own.add(batch.b)
    }
    return batches
  }

  /** Who wrote what; `before` is this person's own work in flight. */
  private provenance(run: Run, work: OfflineWork, before: DocOp[]): Provenance {
    const { name, peer } = this.host.author()
    const mine: HistoryBatch = { b: '', ops: before, actor: { name, color: '', kind: 'live' } }
    const fromHistory = provenanceOf<HistoryBatch>(
      [...run.history, mine],
      (batch) =>
        batch === mine || run.own.has(batch.b) || (peer !== undefined && batch.actor.peer === peer),
    )
    const given = work.settings.provenance
    return given
      ? { writer: (id, key) => given.writer(id, key) ?? fromHistory.writer(id, key) }
      : fromHistory
  }

  /** The session accepts no new objects: they are reported as dropped, and the rest continues. */
  private withdrawCreates(run: Run, batch: Batch, message: string): void {
    const unsent = [batch, ...run.queue]
    const { creates, rest } = separateCreates(unsent.flatMap(({ ops }) => ops))
    run.full = { message, reported: new Set(creates.map(({ id }) => id)) }
    const staying = new Set(rest)
    run.queue = run.works.flatMap((work) => {
      const ops = unsent.filter(({ merge }) => merge === work).flatMap((one) => one.ops)
      return this.cut(
        run,
        work,
        ops.filter((op) => staying.has(op)),
      )
    })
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

  private markUnrecorded(ops: DocOp[]): void {
    for (const op of ops) {
      if (op.op !== 'create' || op.type !== 'conflict') continue
      if (!this.run?.conflicts.has(op.id)) continue
      this.host.held.unrecorded.add(op.id)
      this.host.logger.warn(
        'a conflict record the session has no room for: its preview stays held here',
        { record: op.id },
      )
    }
  }
}
