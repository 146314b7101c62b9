// A collaborator's delete took something that this person has unshared work in. The sync client has kept
// it; here it is written into records, so that it outlasts this run and the person can decide.
import { SONG_ID, nodePath } from '@vantoro/core'
import type { DocOp, KeptWork } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { shortName } from './records.ts'
import type { Records } from './records.ts'

const LONGEST_LABEL = 256

const deletesOf = (roots: readonly string[]): DocOp[] => roots.map((id) => ({ op: 'delete', id }))

export function recordKeptWork(
  ctx: Pick<SyncContext, 'client' | 'clock' | 'log' | 'submit'>,
  records: Records,
  { batch, extended, made }: KeptWork,
): void {
  const { client, clock, log } = ctx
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
    log.info(
      "a collaborator's delete took what a record's version here needs: the record makes it again",
      { record: id },
    )
  }
  for (const { id, target, ops, roots } of made) {
    const props = {
      keys: [],
      what: nodePath(client.doc, target).slice(0, LONGEST_LABEL),
      local: false,
      ...records.versions(id, { mine: ops, theirs: deletesOf(roots) }),
      author: shortName(records.me),
      authorPeer: records.me.peer ?? null,
      other: batch.actor.name.slice(0, LONGEST_LABEL) || null,
      at: Math.floor(clock.now()),
      status: 'open',
      resolvedBy: null,
      resolvedAt: null,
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
