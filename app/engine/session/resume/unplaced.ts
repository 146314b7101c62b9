// Objects of the person's that stand in Live and not in the session. Without care they look as if a
// collaborator had deleted them, and the next full plan removes them from Live.
import { createOpOf, isNodeType, madeBy } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { docIdOfLive } from '../../live/index.ts'
import type { MergeDocs } from './corrections.ts'

type Context = Pick<SyncContext, 'client' | 'shadow' | 'ids' | 'localOnly' | 'problem'>

/** For a resume point: those that the session refused, and those whose create still waits for a file. */
export function unsharedObjects(ctx: SyncContext): string[] {
  const { client, shadow, ids, localOnly } = ctx
  const refused = [...localOnly].flatMap((liveId) => shadow.get(liveId) ?? [])
  const waiting = shadow
    .exceptNotes()
    .filter((live) => ctx.capture.awaitsCreate(live) || live.props._recording)
  return [...new Set([...refused, ...waiting])]
    .map((live) => docIdOfLive(ids, live))
    .filter((id) => !client.doc.has(id))
}

/** After a merge: what it found no place for stays in Live, and the person is told. */
export function keepUnplaced(
  ctx: Context,
  { base, mine, point }: MergeDocs,
  cutAway: ReadonlySet<string>,
): void {
  const { client, shadow, ids, localOnly } = ctx
  const unplaced = new Map<string, string>()
  // The person's version of a conflict may hide some of it.
  const merged = madeBy(client.unconfirmedEdits())
  for (const live of shadow.nodes.values()) {
    // An envelope is shared once what it moves is in the session.
    if (live.type === 'envelope' || !isNodeType(live.type)) continue
    const id = docIdOfLive(ids, live)
    if (cutAway.has(id) || cutAway.has(ids.toDoc(live.parent ?? ''))) continue
    if (![client.doc, base, point, merged].some((known) => known.has(id))) unplaced.set(live.id, id)
  }
  let trial: Doc | undefined
  const refusalOf = (node: DocNode | undefined) => {
    const result = node && (trial ??= client.doc.clone()).apply(createOpOf(node))
    return result?.status === 'dropped'
      ? result
      : { code: 'invalid', reason: 'it has no place there' }
  }
  for (const [liveId, id] of unplaced) {
    localOnly.add(liveId)
    if (unplaced.has(shadow.get(liveId)!.parent ?? '')) continue
    const { code, reason } = refusalOf(mine.get(id))
    // It belongs to something that a collaborator has deleted, which is a conflict by itself.
    if (code === 'parent_missing') continue
    ctx.problem({ nodeId: id, code, message: `Not shared with the session: ${reason}` })
  }
}
