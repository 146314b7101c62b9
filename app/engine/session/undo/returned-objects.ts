// Live gives what its own Undo brings back new ids. Each of these objects is paired with the node that it
// was, so that the session, others' unshared work and the person's earlier steps still know it.
import { TYPE_RANK, isNodeType, recreateOps } from '@vantoro/core'
import type { CreateOp, Doc, Json, NodeType, Props, SyncClient } from '@vantoro/core'
import type { IdMap, LiveChanges, Shadow } from '../../live/index.ts'

const PRECISION = 1e-6
const LACKED = new Set<NodeType | undefined>(['device', 'clip', 'note'])

/** What tells an object from its siblings. Those that are alike in it come back in their order. */
const MARKS: Partial<Record<NodeType, readonly string[]>> = {
  track: ['name'],
  return: ['name'],
  scene: ['name'],
  locator: ['time'],
  groove: ['name'],
  device: ['className', 'name'],
  take: ['name'],
  clip: ['view', 'scene', 'take', 'start'],
  note: ['pitch', 'start'],
}

/**
 * The devices, clips and notes that Live never had, with all in them, of what it deletes now. Call it before the
 * deletes are read.
 */
export function lackedIn(
  deletes: readonly string[],
  { ids, shadow }: { ids: IdMap; shadow: Shadow },
  doc: Doc,
): string[] {
  const within = (id: string): string[] => [...doc.deletionEffects(id).deleted]
  const isLacked = (id: string): boolean => {
    const type = doc.get(id)?.type
    return LACKED.has(type) && !shadow.has(ids.toLive(id))
  }
  return deletes.flatMap((id) => within(ids.toDoc(id)).filter(isLacked)).flatMap(within)
}

/**
 * The tracks that Live brings back, with all in them, of those that the session still has: the person's
 * delete is on its way, or a conflict over it isn't decided.
 */
export const hiddenIn = (
  { upserts }: Pick<LiveChanges, 'upserts'>,
  ids: IdMap,
  { doc, confirmedDoc }: Pick<SyncClient, 'doc' | 'confirmedDoc'>,
): CreateOp[] =>
  upserts
    .filter(({ id, type }) => type === 'track' && !doc.has(ids.toDoc(id)))
    .flatMap(({ id }) => recreateOps(confirmedDoc, ids.toDoc(id)))
    .filter((op) => op.op === 'create')

const rounded = (value: Json | undefined): Json =>
  typeof value === 'number' ? Math.round(value / PRECISION) : (value ?? null)

const markOf = (type: NodeType, parent: string | null, props: Props): string =>
  JSON.stringify([type, parent, ...(MARKS[type] ?? []).map((key) => rounded(props[key]))])

/** `nodes`: what comes back, as it was. Call it before the changes are read into the session. */
export function pairReturned(
  ids: IdMap,
  { upserts, orders }: Pick<LiveChanges, 'upserts' | 'orders'>,
  nodes: readonly CreateOp[],
): void {
  // Tracks keep their ids in Live.
  const known = new Set(upserts.map(({ id }) => ids.toDoc(id)))
  const missing = [...new Map(nodes.map((node) => [node.id, node])).values()]
    .filter(({ id, type }) => MARKS[type] && !known.has(id))
    .toSorted((a, b) => ((a.order ?? '') < (b.order ?? '') ? -1 : 1))
  if (missing.length === 0) return
  const byMark = Map.groupBy(missing, ({ type, parent, props }) => markOf(type, parent, props))
  const places = new Map(Object.values(orders).flatMap((list) => list.map((id, at) => [id, at])))
  const placeOf = (id: string): number => places.get(id) ?? 0
  const made = upserts
    .flatMap(({ id, type, parent, props, new: isNew }) =>
      isNew && isNodeType(type) && MARKS[type] ? [{ id, type, parent, props }] : [],
    )
    // A clip names its scene and take lane: their ids come first.
    .sort((a, b) => TYPE_RANK[a.type] - TYPE_RANK[b.type] || placeOf(a.id) - placeOf(b.id))
  for (const { id, type, parent, props } of made) {
    const mark = markOf(type, ids.toDoc(parent), ids.props(type, props, 'toDoc'))
    const node = byMark.get(mark)?.shift()
    if (node) ids.bind(id, node.id)
  }
}
