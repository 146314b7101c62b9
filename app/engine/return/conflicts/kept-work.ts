// A collaborator's delete took something that this person has unshared work in. The sync client has kept
// it; here it is written into records, so that it outlasts this run and the person can decide.
import { Doc, SONG_ID, conflictId, keptOps, madeBy, nodePath } from '@vantoro/core'
import type { DocOp, DocSnapshot, KeptWork, Props, SyncClient } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { isOpenHere, shortName } from './records.ts'
import type { Records } from './records.ts'

const LONGEST_LABEL = 256

type Extended = Pick<KeptWork['extended'][number], 'id' | 'more' | 'roots'>

const deletesOf = (roots: readonly string[]): DocOp[] => roots.map((id) => ({ op: 'delete', id }))

const newRecord = ({ me }: Records, what: string, at: number): Props => ({
  keys: [],
  what: what.slice(0, LONGEST_LABEL),
  local: false,
  author: shortName(me),
  authorPeer: me.peer ?? null,
  other: null,
  at: Math.floor(at),
  status: 'open',
  resolvedBy: null,
  resolvedAt: null,
})

/** Work that nobody decided to have is decided against, so that a restore brings it. `at`: when it was done. */
export function recordUnsaved(
  { clock, submit }: Pick<SyncContext, 'clock' | 'submit'>,
  records: Records,
  what: string,
  ops: DocOp[],
  at: number,
): void {
  const { name, peer } = records.me
  const id = conflictId(peer ?? name, SONG_ID, 'value', [String(at)])
  const props = {
    target: SONG_ID,
    kind: 'value',
    ...newRecord(records, what, at),
    ...records.versions(id, { mine: ops }),
    status: 'theirs',
    resolvedBy: shortName(records.me),
    resolvedAt: Math.floor(clock.now()),
  }
  submit({ op: 'create', id, type: 'conflict', parent: SONG_ID, props }, 'decision')
}

/** What open versions need and the session has deleted since `then`. */
export function deletedSince(
  { confirmedDoc: session }: Pick<SyncClient, 'confirmedDoc'>,
  records: Records,
  then: DocSnapshot,
): Extended[] {
  const needing = records.all(session).filter((record) => {
    const ops = records.stored(record, 'mine').filter(({ op }) => op !== 'delete')
    const made = madeBy(ops)
    const needs = ops.map((op) => (op.op === 'create' ? op.parent : op.id))
    return isOpenHere(record) && needs.some((id) => !made.has(id) && !session.has(id))
  })
  if (needing.length === 0) return []
  const before = Doc.fromSnapshot(then)
  const gone = new Set(before.all().flatMap(({ id }) => (session.has(id) ? [] : id)))
  return needing.flatMap((record) => {
    const more = keptOps(before, records.stored(record, 'mine'), gone) ?? []
    const roots = more.filter((op) => op.op === 'create' && !gone.has(op.parent))
    return more.length > 0 ? { id: record.id, more, roots: roots.map(({ id }) => id) } : []
  })
}

/** Has versions make again what they need. */
export function extendVersions(
  ctx: Pick<SyncContext, 'log' | 'submit'>,
  records: Records,
  extended: readonly Extended[],
): void {
  for (const { id, more, roots } of extended) {
    const record = records.openHere(id)
    if (!record) continue
    const remade = new Set(more.filter(({ op }) => op === 'create').map((op) => op.id))
    const mine = [...more, ...records.stored(record, 'mine')]
    const theirs = [
      ...deletesOf(roots),
      ...records.stored(record, 'theirs').filter((op) => !remade.has(op.id)),
    ]
    ctx.submit({ op: 'set', id, props: records.versions(id, { mine, theirs }) }, 'decision')
    ctx.log.info(
      "a collaborator's delete took what a record's version here needs: the record makes it again",
      { record: id },
    )
  }
}

export function recordKeptWork(
  ctx: Pick<SyncContext, 'client' | 'clock' | 'log' | 'submit'>,
  records: Records,
  { batch, extended, made }: KeptWork,
): void {
  const { client, clock, log } = ctx
  extendVersions(ctx, records, extended)
  for (const { id, target, ops, roots } of made) {
    const props = {
      ...newRecord(records, nodePath(client.doc, target), clock.now()),
      ...records.versions(id, { mine: ops, theirs: deletesOf(roots) }),
      other: batch.actor.name.slice(0, LONGEST_LABEL) || null,
    }
    const op: DocOp = client.doc.has(id)
      ? { op: 'set', id, props }
      : {
          op: 'create',
          id,
          type: 'conflict',
          parent: SONG_ID,
          props: { target, kind: 'orphan', ...props },
        }
    ctx.submit(op, 'decision')
    log.info(
      "a collaborator's delete took an object with a change of this person's the session hasn't: a record of it",
      { record: id, target },
    )
  }
}
