// The Set's file goes on naming its resume point after a return. That point is stored anew as merged, so
// that the file, opened again, doesn't bring the same work a second time.
import { messageOf } from '@vantoro/core'
import type { Cancel, SyncClient } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { LaneRecord } from '../../reconcile/index.ts'
import type { ResumePlan } from '../pairing/index.ts'
import type { ResumerOptions } from './resumer.ts'

/** `merged` is true once the relay has the merge, and false when the client closes first. */
export function untilMerged(client: SyncClient): { merged: Promise<boolean>; cancel: Cancel } {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const finish = (merged: boolean): void => {
    for (const stopListening of listeners) stopListening()
    resolve(merged)
  }
  const listeners = [
    client.on('merged', () => finish(true)),
    client.on('status', (status) => status === 'closed' && finish(false)),
  ]
  return { merged: promise, cancel: () => finish(false) }
}

/** Takes Live as it is now, and the session as it will be once `merged` resolves. */
export function rewriteNamed(
  { client, shadow, ids, clock, log }: SyncContext,
  { set, persistence, workers }: Pick<ResumerOptions, 'set' | 'persistence' | 'workers'>,
  { named, rewrite, via, look }: ResumePlan,
  merged: Promise<boolean>,
  lanes: LaneRecord[] | 'unknown',
): void {
  if (!named || !rewrite || !persistence) return
  const agreed = workers.returning.asRead()
  const asRead = {
    live: shadow.snapshot(),
    ids: ids.pairsInPieces(),
    ...(set.instance && { instance: set.instance }),
    ...(set.path && { set: set.path }),
    ...(Object.keys(agreed).length > 0 && { agreed }),
    ...(lanes !== 'unknown' && { lanes }),
  }
  const write = async (): Promise<void> => {
    if (!(await merged)) return
    const [at, { seq }] = [clock.now(), client]
    const previews = workers.conflicts.previews()
    await persistence.rewriteNamed(named, {
      version: 3,
      at,
      seq,
      doc: client.confirmedDoc.snapshotInPieces(),
      pending: [],
      ...(previews.size > 0 && { previews: Object.fromEntries(structuredClone(previews)) }),
      ...asRead,
      consumed: {
        file: look?.file ?? null,
        exact: look?.same === true,
        at,
        ...(look?.copy && { copy: look.copy }),
      },
    })
    log.info("the resume point the Set's file names is that file as merged now", {
      id: named,
      via,
      seq,
    })
  }
  write().catch((error: unknown) => {
    log.warn("could not write the resume point the Set's file names as merged", {
      error: messageOf(error),
    })
  })
}
