// A take that was recorded while away gets its file in the session after the merge, like any other. But where others have
// inserted or deleted time inside it, the merge cuts it, and each part needs the file.
import { timeMovedSince } from '@vantoro/core'
import type { Doc } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { fileToShare } from '../../storage/index.ts'

/** `point` is the session when the person left. */
export function takesAcrossTime(
  { shadow, ids, client }: Pick<SyncContext, 'shadow' | 'ids' | 'client'>,
  point: Doc,
): [docId: string, path: string][] {
  const takes = [...shadow.exceptNotes()].flatMap((live) => {
    const isNew = live.props.view === 'arrangement' && !point.has(ids.toDoc(live.id))
    const path = isNew && fileToShare(live)
    return path ? [{ ...live, path }] : []
  })
  // Where it lay in their time isn't known here: the person may have moved time, too.
  const isTimeMoved = takes.length > 0 && timeMovedSince(point, client.confirmedDoc) !== null
  return isTimeMoved ? takes.map(({ id, path }) => [ids.toDoc(id), path]) : []
}
