// Until the person decides, Live plays their version of each open conflict: the sync client holds it over
// the session's document without ever sending it.
import { valuesEqual } from '@vantoro/core'
import type { DocOp, Json } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { Choices, Side } from './choices.ts'
import type { OwnWrites } from './own-writes.ts'
import { isOpenHere, keysSetOn } from './records.ts'
import type { ConflictRecord, Records } from './records.ts'
import { versionNow } from './versions.ts'

const contentsKey = (key: string): boolean => /^(?:preset$|(?:c|n|nm|ns|x|np):)/.test(key)

export interface PreviewParts {
  records: Records
  choices: Choices
  writes: OwnWrites
  /** Called after every `sync` with all records. */
  synced(records: ConflictRecord[]): void
}

export class Previews {
  private readonly ctx: Pick<SyncContext, 'client' | 'log'>
  private readonly parts: PreviewParts
  /** Records decided here whose decision a return still has to merge. */
  private away: ReadonlySet<string> = new Set()
  /** Every operation fires the client's `change` at once, in the middle of whatever submitted it. */
  private isSuspended = false

  constructor(ctx: Pick<SyncContext, 'client' | 'log'>, parts: PreviewParts) {
    this.ctx = ctx
    this.parts = parts
  }

  /** Has the client hold exactly the previews that should play. */
  sync(): void {
    if (this.isSuspended) return
    const { client } = this.ctx
    const { records, choices, writes } = this.parts
    const all = records.all()
    for (const id of records.inside.keys()) if (!records.openHere(id)) records.inside.delete(id)
    for (const { id, props } of all.filter(isOpenHere)) {
      // The merge that made the record may still be on its way, and its end may never come.
      const held = props.local === true && !choices.local.has(id) && client.heldOps(id)
      if (held) records.keepLocal(id, 'mine', held)
    }
    const previews = this.previews(all)
    const wanted = new Map(
      all.flatMap((record) => {
        const ops = previews.get(record.id)
        const theirs = records.stored(record, 'theirs')
        return ops ? [[record.id, versionNow(client.confirmedDoc, ops, theirs)] as const] : []
      }),
    )
    const toEnd = client.holds().filter((id) => !wanted.has(id) && !client.unrecorded.has(id))
    const toPut = [...wanted].filter(([id, ops]) => !valuesEqual(ops, client.heldOps(id)))
    const before = [...toEnd, ...toPut.map(([id]) => id)].flatMap((id) => client.heldOps(id) ?? [])
    const objects = [...before, ...toPut.flatMap(([, ops]) => ops)].map(({ id }) => id)
    this.suspended(objects, () => client.replaceHolds(toEnd, toPut))
    writes.dropStale()
    choices.retry()
    this.parts.synced(all)
  }

  /** Runs work of several steps that may change these objects, and syncs once afterwards. */
  quietly<T>(objects: Iterable<string>, work: () => T): T {
    const result = this.suspended(objects, work)
    this.sync()
    return result
  }

  decidedAway(ids: Iterable<string>): void {
    this.away = new Set(ids)
    this.sync()
  }

  isAway(id: string): boolean {
    return this.away.has(id)
  }

  /** By record: the person's versions that Live plays. */
  previews(all = this.parts.records.all()): Map<string, DocOp[]> {
    return this.versionsOf(all.filter((record) => this.parts.records.plays(record) === 'mine'))
  }

  /** By record: the person's versions that Live doesn't play. */
  unplayed(): Map<string, DocOp[]> {
    if (!this.anySwitched()) return new Map()
    return this.versionsOf(
      this.parts.records.all().filter(({ id }) => !this.ctx.client.heldOps(id)),
    )
  }

  /** The open record that is about what the device holds. */
  contentsPreview(docId: string): { record: ConflictRecord; plays: Side } | null {
    const { records } = this.parts
    const record = this.recordsOn(docId).find(
      (one) =>
        !this.away.has(one.id) &&
        keysSetOn(docId, [...records.stored(one, 'mine'), ...records.stored(one, 'theirs')]).some(
          contentsKey,
        ),
    )
    return record ? { record, plays: records.plays(record) } : null
  }

  /** A key that Live tells inside a previewed device for the first time belongs to the version it plays. */
  keepInside(docId: string, key: string, value: Json): 'theirs' | 'has' | 'kept' | null {
    const { records } = this.parts
    const preview = this.contentsPreview(docId)
    if (!preview) return null
    const { record, plays } = preview
    if (plays === 'theirs') return 'theirs'
    if (keysSetOn(docId, records.mineOps(record)).includes(key)) return 'has'
    records.inside.set(record.id, { ...records.inside.get(record.id), [key]: value })
    this.ctx.log.debug(
      "a key first told inside a previewed device: kept with this person's version",
      { node: docId, key },
    )
    this.sync()
    return 'kept'
  }

  /** Whether a version that Live plays sets such a key of the node. */
  previewsOwn(docId: string, isKey: (key: string) => boolean): boolean {
    const { records } = this.parts
    return this.recordsOn(docId).some(
      (record) =>
        records.plays(record) === 'mine' && keysSetOn(docId, records.mineOps(record)).some(isKey),
    )
  }

  /** Asked for many of Live's reports, and nearly always there is no conflict. */
  private recordsOn(docId: string): ConflictRecord[] {
    if (this.ctx.client.holds().length === 0 && !this.anySwitched()) return []
    return this.parts.records
      .all()
      .filter((record) => record.target === docId && isOpenHere(record))
  }

  private anySwitched(): boolean {
    return this.parts.choices.ab.values().some((side) => side === 'theirs')
  }

  private versionsOf(records: ConflictRecord[]): Map<string, DocOp[]> {
    const versions = records
      .filter((record) => isOpenHere(record) && !this.away.has(record.id))
      .map((record) => [record.id, this.parts.records.mineOps(record)] as const)
    return new Map(versions.filter(([, ops]) => ops.length > 0))
  }

  private suspended<T>(objects: Iterable<string>, work: () => T): T {
    const was = this.isSuspended
    this.isSuspended = true
    try {
      return this.parts.writes.owning(objects, work)
    } finally {
      this.isSuspended = was
    }
  }
}
