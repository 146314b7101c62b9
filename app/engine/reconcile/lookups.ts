// Lookups in the document, the mirror and the connection that several parts of the Reconciler use.
import { MASTER_ID, SONG_ID, clipSpan } from '@vantoro/core'
import type { Doc, DocNode, NodeType, Props } from '@vantoro/core'
import { sameValue, signature } from '../context/index.ts'
import type { SyncContext } from '../context/index.ts'
import { docIdOfLive, docProps } from '../live/index.ts'
import type { LiveInput, LiveNode } from '../live/index.ts'

type Mirror = Pick<SyncContext, 'shadow' | 'ids'>

export const inputOf = ({ bridge }: Pick<SyncContext, 'bridge'>): LiveInput | undefined =>
  bridge.connected ? bridge.welcome?.input : undefined

/** Not for envelopes, whose Live id follows from their clip and target. */
export const liveOf = ({ shadow, ids }: Mirror, docId: string): LiveNode | undefined =>
  shadow.get(ids.toLive(docId))

/** Whether Live has the Arrangement clip on the track and at the time that the document gives it. */
export function standsInLive(mirror: Mirror, clip: DocNode): boolean {
  const live = liveOf(mirror, clip.id)
  return (
    live?.parent === mirror.ids.toLive(clip.parent!) &&
    sameValue(clipSpan(live), clipSpan(clip), 'start')
  )
}

/** Live's values as the document would hold them, without those that can't be set. */
export const valuesOf = ({ ids }: Mirror, { id, type, props }: LiveNode): Props =>
  docProps(ids, type as NodeType, props, true, { liveId: id })

/** What the planner needs to delete an object that only Live has. */
export const removalOf = ({ ids }: Mirror, live: LiveNode): DocNode => ({
  id: docIdOfLive(ids, live),
  type: live.type as NodeType,
  parent: ids.toDoc(live.parent),
  order: null,
  props: ids.props(live.type, live.props, 'toDoc', live.id),
})

/** The planner leaves the node out until it changes or is woken. */
export function noteFailed(ctx: Pick<SyncContext, 'client' | 'failed'>, docId: string): void {
  const node = ctx.client.doc.get(docId)
  if (node) ctx.failed.set(docId, signature(node))
}

export const tracksOf = (doc: Doc): DocNode[] => doc.children(SONG_ID, 'track')

/** Tracks and return tracks. */
export const stripsOf = (doc: Doc): DocNode[] => [
  ...tracksOf(doc),
  ...doc.children(SONG_ID, 'return'),
]

export const devicesOf = (doc: Doc): DocNode[] =>
  [...stripsOf(doc).map(({ id }) => id), MASTER_ID].flatMap((id) => doc.children(id, 'device'))

/** The nodes that can name a groove: the song and every clip. */
export const grooveUsersOf = (doc: Doc): DocNode[] => [
  doc.get(SONG_ID)!,
  ...tracksOf(doc).flatMap(({ id }) => doc.children(id, 'clip')),
]

export const isStrip = (type: string | undefined): boolean => type === 'track' || type === 'return'

/** The types of which an edition holds only so many, and whose coming and going moves others. */
export const isStructural = (type: string | undefined): type is 'track' | 'return' | 'scene' =>
  isStrip(type) || type === 'scene'

/** Adds one to the key's count and returns it. */
export function increment<Key>(counts: Map<Key, number>, key: Key): number {
  const count = (counts.get(key) ?? 0) + 1
  counts.set(key, count)
  return count
}
