// Carries out decisions as operations. Each leaves the version that it replaced in the record, so that
// it can be taken back.
import { copyOps, inverseOps } from '@vantoro/core'
import type { Doc, DocOp, Props } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { Choices, DecidedHow, Side } from './choices.ts'
import type { Previews } from './previews.ts'
import { shortName } from './records.ts'
import type { ConflictRecord, Records, Status } from './records.ts'
import { brokenRule, emptiedGroups, refusal, versionNow, withOps } from './versions.ts'

const LONGEST_NAME = 256

type Context = Pick<SyncContext, 'client' | 'clock' | 'computer' | 'submit'>

export class Decisions {
  private readonly ctx: Context
  private readonly records: Records
  private readonly choices: Choices
  private readonly previews: Previews

  constructor(ctx: Context, records: Records, choices: Choices, previews: Previews) {
    this.ctx = ctx
    this.records = records
    this.choices = choices
    this.previews = previews
  }

  /**
   * Decides the records for one side; returns why the session can't take the author's version of those
   * that stay open. All are tried on one copy of the document: a large one takes long to copy.
   */
  keep(records: readonly ConflictRecord[], side: Side): string[] {
    if (side === 'theirs') {
      this.decide(records, side)
      return []
    }
    const refusals: string[] = []
    const taken: DocOp[] = []
    let trial = withOps(this.sessionSoon(), taken)
    const kept = records.filter((record) => {
      const before = trial.checksum()
      const ops = this.mineIn(trial, record)
      const refused = this.lacksVersion(record) ?? refusal(trial, record, ops)
      if (refused === null) {
        for (const op of ops) taken.push(op)
        return true
      }
      refusals.push(refused)
      // A part of the refused version may have been taken.
      if (trial.checksum() !== before) trial = withOps(this.sessionSoon(), taken)
      return false
    })
    if (kept.length > 0) this.decide(kept, side)
    return refusals
  }

  decide(records: readonly ConflictRecord[], side: Side, how: DecidedHow = 'app'): void {
    const { client } = this.ctx
    const { inside } = this.records
    const objects = records.flatMap((record) => this.records.objectsOf(record))
    this.previews.quietly(objects, () => {
      const session = client.confirmedDoc
      const versions = records.flatMap((record) => this.records.opsOf(record))
      const decided = records.map((record) => ({
        id: record.id,
        ops: side === 'mine' ? this.mineIn(session, record) : [],
      }))
      const all = decided.flatMap(({ ops }) => ops)
      const groups = emptiedGroups(session, versions, all)
      for (const { id } of records) inside.delete(id)
      if (side === 'theirs') {
        this.send(groups)
        for (const { id } of records) this.record(id, side, how)
        return
      }
      const replaced = decided.map(({ id, ops }) => ({ id, theirs: inverseOps(session, ops) }))
      const ids = decided.map(({ id }) => id)
      this.clearTheWay(ids, all)
      client.unholdInto(ids, () => this.send([...all, ...groups]))
      for (const { id, theirs } of replaced) {
        this.record(id, side, how, this.records.versions(id, { theirs }))
      }
    })
  }

  /** The person edited over the preview while away, and the return shares those edits itself. */
  keptByEdit(record: ConflictRecord): void {
    this.previews.quietly([], () => {
      this.ctx.client.unhold(record.id)
      this.record(record.id, this.records.isLetGo(record) ? 'theirs' : 'mine', 'edit')
    })
  }

  keepBoth(record: ConflictRecord, n: number): string {
    const { client, computer } = this.ctx
    const { id, target, kind, what, author } = record
    const lacking = this.lacksVersion(record)
    if (lacking) return lacking
    const version = this.mineIn(client.confirmedDoc, record)
    const mine = withOps(client.confirmedDoc, version)
    const clip = mine.get(target)
    const refused =
      !clip && kind === 'orphan' && refusal(withOps(this.sessionSoon(), []), record, version)
    if (refused) return refused.replace('for your version of', 'for a copy of')
    if (kind === 'delete' || clip?.type !== 'clip' || clip.props.view !== 'session') {
      return `Keep both works for session clips; for ${what}, keep mine ${n} or keep theirs ${n}.`
    }
    const name = `${textProp(clip, 'name') || 'Clip'} (${author})`.slice(0, LONGEST_NAME)
    // The document finds it a free slot.
    const ops = copyOps(mine, clip, computer.newId(), { name })
    return this.previews.quietly(this.records.objectsOf(record), () => {
      client.unhold(id)
      const trial = client.doc.clone()
      if (ops.some((op) => trial.apply(op).status === 'dropped')) {
        return `There is no free clip slot for a copy of ${what}: free one on that track, then try again.`
      }
      this.send(ops)
      this.record(id, 'both', 'app')
      return `Kept both versions of ${what}: your version is the clip “${name}”.`
    })
  }

  /** Brings back the side that `status` doesn't name. */
  restore(record: ConflictRecord, status: Side): string {
    const { records } = this
    const { id, what, author } = record
    const session = this.sessionSoon()
    const other = status === 'mine' ? 'theirs' : 'mine'
    const ops = versionNow(session, records.stored(record, other), records.stored(record, status))
    if (ops.length === 0) return `There is no other version of ${what} to bring back.`
    const rule = brokenRule(session, ops)
    if (rule) return `The other version of ${what} can't come back as the session is now (${rule}).`
    const replaced = inverseOps(session, ops)
    this.previews.quietly([...records.objectsOf(record), ...ops.map((op) => op.id)], () => {
      this.clearTheWay([id], ops)
      this.send(ops)
      this.record(id, other, 'restore', records.versions(id, { [status]: replaced }))
    })
    return other === 'mine'
      ? `Restored ${author}'s offline version of ${what}.`
      : `Restored the session's version of ${what}.`
  }

  private mineIn(session: Doc, record: ConflictRecord): DocOp[] {
    const { records } = this
    return versionNow(session, records.mineOps(record), records.stored(record, 'theirs'))
  }

  /** With what is on its way from here, such as another decision. */
  private sessionSoon(): Doc {
    const { client } = this.ctx
    const onTheWay = client.unconfirmedEdits()
    return onTheWay.length > 0 ? withOps(client.confirmedDoc, onTheWay) : client.confirmedDoc
  }

  /**
   * Ends the previews of other records, until the next sync, when one of them makes the same track or stands in the
   * only slot that the session has for these operations: they would be refused here, and never sent.
   */
  private clearTheWay(ids: readonly string[], ops: readonly DocOp[]): void {
    const { client } = this.ctx
    const others = client.holds().filter((held) => !ids.includes(held))
    if (others.length === 0 || !ops.some(({ op }) => op === 'create')) return
    const shown = withOps(
      this.sessionSoon(),
      others.flatMap((held) => client.heldOps(held) ?? []),
    )
    const isRefused = (op: DocOp): boolean => {
      const result = shown.apply(op)
      return result.status === 'dropped' && ['slot_occupied', 'exists'].includes(result.code)
    }
    if (ops.some(isRefused)) client.replaceHolds(others)
  }

  private lacksVersion(record: ConflictRecord): string | null {
    if (this.records.stored(record, 'mine').length > 0) return null
    return `Only ${record.author}'s computer has that version of ${record.what}.`
  }

  private record(id: string, status: Status, how: DecidedHow, versions?: Props): void {
    const at = Math.floor(this.ctx.clock.now())
    this.choices.decided.set(id, { how, at })
    this.choices.save()
    this.send([
      {
        op: 'set',
        id,
        props: { status, ...versions, resolvedBy: shortName(this.records.me), resolvedAt: at },
      },
    ])
  }

  private send(ops: readonly DocOp[]): void {
    for (const op of ops) this.ctx.submit(op, 'decision')
  }
}
