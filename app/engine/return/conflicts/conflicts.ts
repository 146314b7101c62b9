// Manages the conflict records on this computer: lists them, has Live play the person's version until
// they decide, and answers each of their choices with one sentence.
import { conflictId, messageOf } from '@vantoro/core'
import type {
  Cancel,
  DocChange,
  DocOp,
  DocSnapshot,
  FileRef,
  Json,
  KeptWork,
  SetOp,
  SyncEvents,
} from '@vantoro/core'
import type { LiveWrite, SyncContext } from '../../context/index.ts'
import { Choices } from './choices.ts'
import type { ConflictChoices, SaveChoices, Side } from './choices.ts'
import { CONFLICT_RETENTION_MS, DecisionNotices } from './decision-notices.ts'
import type { DecisionNotice } from './decision-notices.ts'
import { Decisions } from './decisions.ts'
import { deletedSince, extendVersions, recordKeptWork, recordUnsaved } from './kept-work.ts'
import { OwnWrites } from './own-writes.ts'
import { Previews } from './previews.ts'
import { Records, isOpenHere } from './records.ts'
import type { ConflictRecord, ConflictView, Me } from './records.ts'

type Context = Pick<SyncContext, 'client' | 'clock' | 'computer' | 'log' | 'submit'>

const VERSION_NAMES: Record<Side, string> = {
  mine: 'your version',
  theirs: "the session's version",
}

const isEditedBy = (mine: DocOp, { id, props }: SetOp): boolean =>
  mine.id === id &&
  (mine.op === 'create' ||
    (mine.op === 'set' && Object.keys(mine.props).some((key) => key in props)))

export class Conflicts {
  private readonly ctx: Context
  private readonly choices: Choices
  private readonly records: Records
  private readonly writes: OwnWrites
  private readonly played: Previews
  private readonly decisions: Decisions
  private readonly notices: DecisionNotices
  /** Records of work on which somebody's delete came in this run. */
  private readonly interrupted = new Set<string>()
  private subscriptions: Cancel[] = []

  constructor(ctx: Context, me: Me, save: SaveChoices, writeAgain: (docId: string) => void) {
    this.ctx = ctx
    const choices = (this.choices = new Choices(save, ctx.log))
    const records = (this.records = new Records(ctx.client, me, choices))
    const writes = (this.writes = new OwnWrites(ctx, writeAgain))
    this.notices = new DecisionNotices(records, choices, ctx.clock)
    this.played = new Previews(ctx, {
      records,
      choices,
      writes,
      synced: (all) => this.notices.look(all),
    })
    this.decisions = new Decisions(ctx, records, choices, this.played)
  }

  /** `lastSeen`: the session, when this computer was last in it. */
  start(stored?: ConflictChoices, lastSeen?: DocSnapshot): void {
    const { client } = this.ctx
    if (stored) this.choices.load(stored)
    this.subscriptions = [
      client.on('change', (change) => {
        if (change.origin === 'remote') this.keepReturned(change.committed)
        if (change.origin !== 'local') this.played.sync()
      }),
      client.on('kept', (kept) => this.onKept(kept)),
      client.on('merged', (merged) => this.onMerged(merged)),
    ]
    if (lastSeen && client.role !== 'viewer')
      extendVersions(this.ctx, this.records, deletedSince(client, this.records, lastSeen))
    this.played.sync()
  }

  /** Resolves when the choices are on disk, or a second try at that has failed too. */
  flush(): Promise<void> {
    return this.choices.flush()
  }

  stop(): void {
    for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe()
  }

  onDecidedByEdit(listener: (notice: DecisionNotice) => void): Cancel {
    return this.notices.on('decided', (notice) => {
      try {
        listener(notice)
      } catch (error) {
        this.ctx.log.warn('a listener of a decision by an edit failed', { error: messageOf(error) })
      }
    })
  }

  // ---- the person's choices; `n` is a record's number in `list` ----

  list(): ConflictView[] {
    return this.records.list()
  }

  /** Switches which version Live plays. */
  ab(n: number): string {
    return this.withRecord(n, (record) => {
      const { id, what, author, status, here } = record
      if (status !== 'open')
        return `#${n} is decided already (restore ${n} brings back the other version).`
      if (!here) return `#${n} is ${author}'s to decide: their computer has their version.`
      const side = this.records.plays(record) === 'mine' ? 'theirs' : 'mine'
      this.choices.ab.set(id, side)
      this.choices.save()
      this.played.sync()
      if (side === 'mine') return `Live plays your version of ${what} again.`
      return `Live plays the session's version of ${what} (yours is kept: “ab ${n}” to switch back).`
    })
  }

  keep(which: Side | 'both', n: number | 'all'): string {
    if (n === 'all')
      return which === 'both' ? 'Keep both works one conflict at a time.' : this.keepAll(which)
    return this.withRecord(n, (record) => {
      if (record.status !== 'open') return `#${n} is decided already (restore ${n} switches it).`
      if (which === 'both') return this.decisions.keepBoth(record, n)
      const [refusal] = this.decisions.keep([record], which)
      return refusal ?? `Kept ${VERSION_NAMES[which]} of ${record.what}.`
    })
  }

  restore(n: number): string {
    return this.withRecord(n, (record) => {
      const { status } = record
      if (status === 'open') return `#${n} isn't decided yet: keep mine ${n} or keep theirs ${n}.`
      if (status === 'both')
        return "Both versions are in the Set already; delete the copy if you don't want it."
      return this.decisions.restore(record, status)
    })
  }

  dismiss(n: number): string {
    return this.withRecord(n, ({ id, what, status }) => {
      if (status === 'open') return `#${n} isn't decided yet.`
      this.played.quietly([], () => this.ctx.submit({ op: 'delete', id }, 'decision'))
      return `Removed #${n} (${what}) from the list.`
    })
  }

  /** Deletes the records that were decided long ago. */
  cleanup(now = this.ctx.clock.now()): void {
    for (const { id, status, resolvedAt, at } of this.records.all(this.ctx.client.confirmedDoc)) {
      const isOld = status !== 'open' && now - (resolvedAt ?? at) > CONFLICT_RETENTION_MS
      if (isOld) this.ctx.submit({ op: 'delete', id }, 'decision')
    }
  }

  // ---- Live's reports ----

  noteWritten(writes: readonly LiveWrite[]): void {
    this.writes.noteWritten(writes)
  }

  /** Without what Live only reports back of a preview; null when nothing is left. */
  ownPart(op: DocOp): DocOp | null {
    return this.writes.ownPart(op)
  }

  /** Whoever edits their version has chosen it, unless they bring back what it deletes, or delete what it alone has. */
  beforeLocalEdit(op: DocOp): void {
    const { client } = this.ctx
    const touched = new Set([...client.holdsTouchedBy(op), ...this.equalVersionsOf(op)])
    if (touched.size === 0) return
    const isBack = op.op === 'create' && client.confirmedDoc.has(op.id) && !client.doc.has(op.id)
    const isTheirs = (record: ConflictRecord): boolean =>
      isBack || (op.op === 'delete' && this.records.isLetGo(record, op.id))
    const records = [...touched].flatMap((id) => this.records.openHere(id) ?? [])
    const bySide = Map.groupBy(records, (record) => (isTheirs(record) ? 'theirs' : 'mine'))
    // All at once: each decision has every other version looked at again.
    for (const [side, those] of bySide) this.decisions.decide(those, side, 'edit')
  }

  /** Adds values to the open version that makes their object; false when there is none. */
  extendVersion({ id, props: more }: SetOp): boolean {
    const isMaking = (op: DocOp): boolean => op.op === 'create' && op.id === id
    const record = this.records
      .all()
      .find((one) => isOpenHere(one) && this.records.stored(one, 'mine').some(isMaking))
    if (!record) return false
    const mine = this.records
      .stored(record, 'mine')
      .map((op) =>
        op.op === 'create' && op.id === id ? { ...op, props: { ...op.props, ...more } } : op,
      )
    const props = this.records.versions(record.id, { mine })
    this.played.quietly([id], () =>
      this.ctx.submit({ op: 'set', id: record.id, props }, 'decision'),
    )
    return true
  }

  /** A version that is the session's too holds nothing now, but would be held over this edit. */
  private equalVersionsOf(op: DocOp): string[] {
    if (op.op !== 'set') return []
    return this.ctx.client.holds().filter((id) => {
      const record = this.records.openHere(id)
      return record && this.records.mineOps(record).some((mine) => isEditedBy(mine, op))
    })
  }

  editsContents(deviceId: string, keys: readonly string[]): void {
    const preview = this.played.contentsPreview(deviceId)
    if (preview?.plays !== 'mine') return
    this.ctx.log.debug('an edit inside a previewed device decides its conflict', {
      node: deviceId,
      keys: keys.slice(0, 8),
    })
    this.decisions.decide([preview.record], 'mine', 'edit')
  }

  contentsPreviewed(deviceId: string): boolean {
    return this.played.contentsPreview(deviceId) !== null
  }

  keepInside(deviceId: string, key: string, value: Json): 'theirs' | 'has' | 'kept' | null {
    return this.played.keepInside(deviceId, key, value)
  }

  previewsOwn(docId: string, isKey: (key: string) => boolean): boolean {
    return this.played.previewsOwn(docId, isKey)
  }

  // ---- a return, and a collaborator's delete ----

  previews(): Map<string, DocOp[]> {
    return this.played.previews()
  }

  unplayed(): Map<string, DocOp[]> {
    return this.played.unplayed()
  }

  /** The files that the versions name; anyone may restore one. */
  files(): FileRef[] {
    return this.records.files()
  }

  /** The author's version of a record that is too large to carry it. */
  localVersion(id: string): DocOp[] | undefined {
    return this.choices.local.get(id)
  }

  /** On this computer, or before its record was dismissed. */
  wasDecided(id: string): boolean {
    return this.choices.decided.has(id)
  }

  /** These records get no preview until it is called again. */
  decidedAway(ids: Iterable<string>): void {
    this.played.decidedAway(ids)
  }

  keptByEdit(id: string): void {
    const record = this.records.openHere(id)
    if (record && !this.played.isAway(id)) this.decisions.keptByEdit(record)
  }

  recordUnsaved(what: string, ops: DocOp[], at: number): void {
    recordUnsaved(this.ctx, this.records, what, ops, at)
  }

  /** The id that a record of unshared work in this node would have. */
  recordFor(target: string): string {
    const { peer, name } = this.records.me
    return conflictId(peer ?? name, target, 'orphan', [])
  }

  private withRecord(n: number, answer: (record: ConflictRecord) => string): string {
    if (!Number.isInteger(n) || n < 1) return 'Which conflict? Give its number from “conflicts”.'
    const all = this.records.all()
    const record = all[n - 1]
    return record ? answer(record) : `There is no conflict #${n} (${all.length} listed).`
  }

  private keepAll(side: Side): string {
    const open = this.records.all().filter(isOpenHere)
    if (open.length === 0) return 'No open conflicts to decide here.'
    const refusals = this.decisions.keep(open, side)
    const count = open.length - refusals.length
    return [
      `Kept ${VERSION_NAMES[side]} of ${count} ${count === 1 ? 'conflict' : 'conflicts'}.`,
      ...refusals,
    ].join(' ')
  }

  /** Somebody has brought back what they had deleted under this person's hands: the work belongs there again. */
  private keepReturned(changes: readonly DocChange[]): void {
    if (this.interrupted.size === 0) return
    const made = new Set(changes.flatMap((one) => (one.kind === 'create' ? one.node.id : [])))
    const returned = [...this.interrupted].flatMap((id) => {
      const record = this.records.openHere(id)
      return record && this.records.stored(record, 'theirs').some((op) => made.has(op.id))
        ? record
        : []
    })
    for (const { id } of returned) this.interrupted.delete(id)
    if (returned.length > 0) this.decisions.keep(returned, 'mine')
  }

  private onKept(kept: KeptWork): void {
    if (this.ctx.client.role === 'viewer') return
    for (const { id } of kept.made) this.interrupted.add(id)
    this.played.quietly([], () => recordKeptWork(this.ctx, this.records, kept))
  }

  private onMerged({ conflicts }: SyncEvents['merged'][0]): void {
    for (const { id, local, mine } of conflicts) if (local) this.records.keepLocal(id, 'mine', mine)
    this.played.sync()
    this.answerEarlier(conflicts.map(({ id }) => id))
  }

  /** What the person changed while the merge went on waits for its end. They have answered the question since. */
  private answerEarlier(asked: readonly string[]): void {
    const { client } = this.ctx
    const later = client
      .unsentEdits()
      .filter((op) => client.holdsTouchedBy(op).some((id) => asked.includes(id)))
    for (const op of later) this.beforeLocalEdit(op)
    // The chosen version went out behind them.
    if (later.length > 0) client.submit(later)
  }
}
