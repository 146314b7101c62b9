// The app may end while Live records, and both may be gone when the person returns. The resume points from around the
// beginning of those takes then tell what they had covered.
import { Doc } from '@vantoro/core'
import type { ResumePoint, SessionStore } from '../store/index.ts'
import type { TakesBegun } from '../undo/index.ts'

/** `point`: the latest one. */
export async function takesBegun(
  { live, ids }: ResumePoint,
  store: SessionStore,
): Promise<TakesBegun | undefined> {
  const docIds = new Map(ids)
  const takes = live.nodes.flatMap(({ id, props }) =>
    props._recording === true && props.view === 'arrangement' ? (docIds.get(id) ?? id) : [],
  )
  const points = takes.length > 0 && (await store.loadAround(takes))
  return points ? { before: seenAt(points[0]), after: seenAt(points[1]) } : undefined
}

function seenAt({ doc, pending }: ResumePoint): Doc {
  const seen = Doc.fromSnapshot(doc)
  for (const op of pending) seen.apply(op)
  return seen
}
