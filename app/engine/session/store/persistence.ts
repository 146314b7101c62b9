// Keeps a session's latest resume point current while Live is paired: it is written whenever anything in it
// changed. Beside it `SetSaves` keeps the point of the last save.
import { dirname } from 'node:path'
import { HOUR_MS, Pauses, Queue, errorCode, messageOf, pause } from '@vantoro/core'
import type { Cancel, DocOp } from '@vantoro/core'
import type { Problem, SyncContext } from '../../context/index.ts'
import type { ResumePoint, SetFileStamp, TakenPoint } from './resume-point.ts'
import type { SessionStore } from './session-store.ts'
import { SetSaves, sameFile, stampOf } from './set-saves.ts'
import type { SessionNow } from './set-saves.ts'

const LOOK_SLOW_MS = 50
/**
 * What the watchdog saw goes along with any other change. Alone it is seldom worth a write: it sees new
 * things for hours in a Live that nobody touches, and after a kill only a question may depend on them.
 */
const WATCH_POINT_MS = HOUR_MS
/** Once nothing has happened for so long, a look at the files of a large Set is as rare. */
const QUIET_MS = 30_000
/** Some 5 ms of work. */
const VALUES_AT_ONCE = 10_000
/** After a crash, what Live had got or lost since the last point would have to be guessed. */
const OBJECTS_MS = 500
/** A Live that shows a dialog answers only once that is closed, and leaving must not wait for it. */
const TOLD_MS = 3000

const DISK_FULL: Problem = {
  nodeId: '',
  code: 'disk_full',
  message:
    "This computer's disk is full. The session goes on, but free some space soon: Live needs room to save your Set, and Vantoro to keep its copy of the session.",
}

/** `agreed`, `lanes` and `watch` give the very same object for as long as nothing in it changed. */
export interface PointSources {
  instance(): string | undefined
  setPath(): string | undefined
  agreed(): ResumePoint['agreed']
  unshared(): string[]
  /** The person's edits that Live has reported and the client hasn't been given yet. */
  heldEdits?(): DocOp[]
  outdated?(): ResumePoint['outdated']
  lanes?(): ResumePoint['lanes']
  watch?(): ResumePoint['watch']
  /** Has Live note the point's id in its Set. */
  told?(id: string): Promise<boolean>
}

type Context = Pick<
  SyncContext,
  'computer' | 'clock' | 'client' | 'shadow' | 'ids' | 'status' | 'log' | 'problem' | 'solved'
>

const hasEntries = (record: object | undefined): record is object =>
  record !== undefined && Object.keys(record).length > 0

/** The outbox joins a later write into a queued `set`; no other operation ever changes. */
const asItIsNow = (op: DocOp): DocOp => (op.op === 'set' ? { ...op, props: { ...op.props } } : op)

export class Persistence {
  private readonly ctx: Context
  private readonly store: SessionStore
  private readonly sources: PointSources
  private readonly everyMs: number
  readonly saves: SetSaves

  private readonly queue = new Queue()
  private cycle: Cancel | undefined
  private ranAt = -Infinity
  /** Objects came or went since the last cycle. */
  private isMoving = false

  private last: TakenPoint | undefined
  /** The last id that Live has answered to: until then its Set names the one before. */
  private noted: string | undefined
  private lastWritten = ''
  private happened = { what: '', at: -Infinity, lookedAt: -Infinity }
  private agreed = { seen: undefined as ResumePoint['agreed'], changes: 0 }
  private lanes = { seen: undefined as unknown, changes: 0 }
  private watch = { seen: undefined as unknown, changes: 0, at: -Infinity }
  private keptApart:
    | { id: string | undefined; file: SetFileStamp | undefined; folder: SetFileStamp | undefined }
    | undefined
  /** Writes that are still to succeed. */
  private readonly owed = new Set<() => Promise<void>>()
  private saidSlow = false
  /** Live hasn't taken the last id that it was told. */
  private untaken = false
  /** Since the last pairing, the document and the mirror were put into pieces. */
  private inPieces = false

  constructor(ctx: Context, store: SessionStore, sources: PointSources, everyMs = 2000) {
    this.ctx = ctx
    this.store = store
    this.sources = sources
    this.everyMs = everyMs
    this.saves = new SetSaves(ctx, store, {
      instance: () => sources.instance(),
      setPath: () => sources.setPath(),
      point: () => this.point(),
      noted: (file) => this.notedIn(file),
      session: () => this.session(),
      doc: () => ctx.client.confirmedDoc,
      pending: () => this.pending(),
      agreed: () => sources.agreed(),
      formerAgreed: () => this.agreed.seen,
      previews: () => this.previews(),
      outdated: () => sources.outdated?.(),
      lanes: () => sources.lanes?.(),
    })
  }

  /** After every pairing. Until a point of it is on disk, a crash leaves only a question to ask. */
  start(): void {
    this.inPieces = false
    this.noted = undefined
    this.lastWritten = ''
    this.happened.what = ''
    this.saves.stop()
    this.scheduleCycle(0)
    this.ctx.shadow.objectsChanged = () => {
      this.isMoving = true
      this.scheduleCycle(Math.max(0, this.ranAt + OBJECTS_MS - this.ctx.clock.monotonic()))
    }
  }

  stop(): void {
    this.ctx.shadow.objectsChanged = undefined
    this.cycle?.()
    this.cycle = undefined
    this.saves.stop()
  }

  /** Writes a point now, changed or not. */
  flush(): Promise<void> {
    return this.queue.run(() => this.save(true))
  }

  /** To be called after `stop`: Live has got nothing more since, whatever the session takes. */
  noteEnd(): Promise<void> {
    const { seq: end, pendingOps, isMerging } = this.ctx.client
    const isSent = pendingOps === 0 && !isMerging
    // A point may still be on its way to disk, and Live may have been told of that one.
    return this.queue.run(async () => {
      if (this.last?.closing)
        await this.store.saveLatest({ ...this.last, end, ...(isSent && { sent: true }) })
    })
  }

  /** A Live that comes back is compared with what it was given until now. */
  liveLost(): void {
    if (!this.last) return
    const stamp = this.changeStamp(false)
    let point = this.last
    if (this.ctx.status.ready && stamp !== this.lastWritten) {
      this.lastWritten = stamp
      point = this.point()
      this.queue.run(() => this.replaceLatest(point)).catch(() => {})
    }
    this.saves.liveLost(point)
  }

  /** A write that fails is repeated until it works. */
  write(work: () => Promise<void>): Promise<void> {
    this.owed.add(work)
    return this.queue.run(() => this.writeOwed())
  }

  /** To be called in a `write`. `former`: earlier files that name the point aren't like it, but like this one. */
  async rewriteNamed(id: string, point: TakenPoint, former?: ResumePoint): Promise<void> {
    await this.keepApart()
    if (former) await this.store.keepFormer(id, former)
    await this.store.saveLeft(id, point)
  }

  point(): TakenPoint & { id: string } {
    const { shadow, ids, clock, computer } = this.ctx
    const { sources } = this
    const [instance, set] = [sources.instance(), sources.setPath()]
    const [agreed, lanes, watch] = [sources.agreed(), sources.lanes?.(), sources.watch?.()]
    const [unshared, outdated] = [sources.unshared(), sources.outdated?.()]
    return {
      version: 3,
      id: computer.randomBytes(10).toString('hex'),
      ...this.namedBefore(),
      at: clock.now(),
      ...this.session(),
      live: shadow.snapshot(),
      ids: ids.pairsInPieces(),
      ...(unshared.length > 0 && { unshared }),
      ...(hasEntries(outdated) && { outdated }),
      ...(this.ctx.client.status === 'offline' && { offline: true as const }),
      ...(this.ctx.client.role === 'viewer' && { viewer: true as const }),
      ...(instance && { instance }),
      ...(set && { set }),
      ...(hasEntries(agreed) && { agreed }),
      ...(lanes && { lanes }),
      ...(hasEntries(watch) && { watch }),
    }
  }

  /** The id that Live had been told last when it saved the file: a point may have been written since. */
  private notedIn(file: SetFileStamp): string | undefined {
    const { keptApart, last, noted } = this
    return keptApart && sameFile(file, keptApart.file) ? keptApart.id : (noted ?? last?.id)
  }

  /** While a dialog keeps Live from taking an id, its Set names the point from before that. */
  private namedBefore(): Pick<TakenPoint, 'prev' | 'telling'> {
    const { id, prev } = this.last ?? {}
    if (!id) return {}
    return this.untaken && prev ? { prev, telling: id } : { prev: id }
  }

  private async tell(id: string): Promise<void> {
    this.untaken = true
    const isTaken = await this.sources.told?.(id)
    // What was saved until now names the one before.
    await this.saves.look().catch(() => {})
    if (isTaken === false) return
    this.untaken = false
    this.noted = id
  }

  private previews(): TakenPoint['previews'] {
    const { client } = this.ctx
    const previews = client
      .holds()
      .map((id) => [id, (client.heldOps(id) ?? []).map(asItIsNow)] as const)
      .filter(([, ops]) => ops.length > 0)
    return previews.length > 0 ? Object.fromEntries(previews) : undefined
  }

  private pending(): DocOp[] {
    const edits = this.ctx.client.unconfirmedEdits().map(asItIsNow)
    return [...edits, ...(this.sources.heldEdits?.() ?? [])]
  }

  private session(): SessionNow {
    const { client } = this.ctx
    const previews = this.previews()
    return {
      seq: client.seq,
      batchDates: client.batchDates,
      doc: client.confirmedDoc.snapshotInPieces(),
      pending: this.pending(),
      ...(previews && { previews }),
    }
  }

  private scheduleCycle(ms = this.everyMs): void {
    const run = (): void => {
      this.ranAt = this.ctx.clock.monotonic()
      this.scheduleCycle(this.isMoving ? OBJECTS_MS : this.everyMs)
      this.isMoving = false
      this.queue
        .run(() => this.save(false))
        .catch((error: unknown) => {
          this.ctx.log.warn("could not save the session's state", { error: messageOf(error) })
          if (errorCode(error) === 'ENOSPC') this.ctx.problem(DISK_FULL)
        })
    }
    this.cycle?.()
    this.cycle = this.ctx.clock.after(ms, run, true)
  }

  private async save(forced: boolean): Promise<void> {
    await this.writeLatest(forced)
    await this.saves.look()
    await this.saves.write({ closing: forced })
    await this.writeOwed()
  }

  private async writeOwed(): Promise<void> {
    for (const work of this.owed) {
      await work()
      this.owed.delete(work)
    }
  }

  private async writeLatest(forced: boolean): Promise<void> {
    const { status } = this.ctx
    if (!status.ready || (!forced && this.isQuiet())) return
    const stamp = this.changeStamp(forced)
    if (!forced && stamp === this.lastWritten) return
    if (!this.inPieces) await this.putInPieces()
    // What was saved until now names the point before this one.
    await this.saves.look()
    // A pairing that began meanwhile may have put another Set into the mirror.
    if (!status.ready) return
    // While the app closes, Live still gets what others do.
    const isClosing = forced || this.last?.closing === true
    const point = { ...this.point(), ...(isClosing && { closing: true as const }) }
    await this.replaceLatest(point)
    this.lastWritten = stamp
    const told = this.tell(point.id)
    if (!forced) return
    const limit = new Pauses(this.ctx.clock)
    await Promise.race([told, limit.wait(TOLD_MS)]).finally(() => limit.end())
  }

  private async replaceLatest(point: TakenPoint): Promise<void> {
    await this.keepApart()
    // A Set that names the point before was saved before this one. In that one's place it would take back, for
    // everyone, what came in between.
    if (point.prev === this.keptApart?.id) delete point.prev
    if (point.telling === this.keptApart?.id) delete point.telling
    await this.store.saveLatest(point)
    this.ctx.solved(DISK_FULL)
    this.last = point
  }

  /** Looks at all of the Set, which later points needn't: a part of it in each turn. */
  private async putInPieces(): Promise<void> {
    this.inPieces = true
    const { shadow, ids, clock } = this.ctx
    for (const list of [shadow, ids])
      while (!list.putInPieces(VALUES_AT_ONCE)) await pause(clock, 0)
    this.saves.start()
  }

  /** Whether neither Live nor the session has moved for a while, nor was that looked at long ago. */
  private isQuiet(): boolean {
    const now = this.ctx.clock.monotonic()
    const what = this.moves()
    if (what !== this.happened.what) this.happened = { what, at: now, lookedAt: now }
    const { at, lookedAt } = this.happened
    if (now - at >= QUIET_MS && now - lookedAt < QUIET_MS) return true
    this.happened.lookedAt = now
    return false
  }

  private moves(): string {
    const { client, status } = this.ctx
    return [client.seq, status.changedAt, client.pendingOps, client.holds().length].join('|')
  }

  /** Differs whenever a point would; serializes neither the document nor the mirror. */
  private changeStamp(forced: boolean): string {
    const { clock, log } = this.ctx
    const began = clock.monotonic()
    const { sources } = this
    const [agreed, lanes, watch] = [sources.agreed(), sources.lanes?.(), sources.watch?.()]
    if (agreed !== this.agreed.seen)
      this.agreed = { seen: agreed, changes: this.agreed.changes + 1 }
    if (lanes !== this.lanes.seen) this.lanes = { seen: lanes, changes: this.lanes.changes + 1 }
    if (watch !== this.watch.seen && (forced || began - this.watch.at >= WATCH_POINT_MS)) {
      this.watch = { seen: watch, changes: this.watch.changes + 1, at: began }
    }
    const changes = [this.agreed, this.lanes, this.watch].map((source) => source.changes)
    const stamp = [this.moves(), ...changes].join('|')
    const ms = Math.round(clock.monotonic() - began)
    if (ms > LOOK_SLOW_MS && !this.saidSlow) {
      this.saidSlow = true
      const files = Object.keys(agreed ?? {}).length
      log.warn("the resume point's look took long", { ms, files, lanes: lanes?.length ?? 0 })
    }
    return stamp
  }

  /**
   * Before the latest point is replaced: the Set's file names it if it ended a run, or Live saved since. So does a copy
   * that Live saved into the Set's folder.
   */
  private async keepApart(): Promise<void> {
    const { keptApart } = this
    const path = this.sources.setPath()
    const [file, folder] = [await stampOf(path), await stampOf(path && dirname(path))]
    const isAsBefore = (now: SetFileStamp | undefined, before: SetFileStamp | undefined): boolean =>
      !now || sameFile(now, before)
    if (keptApart && isAsBefore(file, keptApart.file) && isAsBefore(folder, keptApart.folder))
      return
    await this.store.keepLeft().catch((error: unknown) => {
      // A disk that has room a moment later would replace the only copy.
      if (errorCode(error) === 'ENOSPC') throw error
      this.ctx.log.warn('could not keep the last resume point apart', { error: messageOf(error) })
    })
    this.keptApart = { id: this.last?.id, file, folder }
  }
}
