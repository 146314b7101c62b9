// The Set's file outlasts a return, and must not bring the same work a second time when it is opened again. If
// Live is exactly that file, its point is stored as of a save. Else the point that it names is stored anew as
// merged, and so is the file: an app that was killed meanwhile has given Live the name of a later point.
import { messageOf, valuesEqual } from '@vantoro/core'
import type { Cancel, DocOp, SyncClient } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { LaneRecord } from '../../reconcile/index.ts'
import type { ResumePlan } from '../pairing/index.ts'
import type { TakenPoint } from '../store/index.ts'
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

/**
 * Takes Live as it is now, and the session as it will be once `merged` resolves. `former`: the versions of open
 * conflicts that were held before this return.
 */
export function noteMerged(
  { client, shadow, ids, clock, log }: SyncContext,
  { set, persistence, workers }: Pick<ResumerOptions, 'set' | 'persistence' | 'workers'>,
  { named, rewrite, via, look, sameLive, point: from }: ResumePlan,
  merged: Promise<boolean>,
  lanes: LaneRecord[] | 'unknown',
  former: ReadonlyMap<string, DocOp[]>,
): void {
  if (!persistence) return
  // A Set from before such a version hasn't got it.
  const played = (): Record<string, DocOp[]> => {
    const isPlayed = ([id, ops]: [string, DocOp[]]): boolean =>
      sameLive || id in (from.previews ?? {}) || !valuesEqual(ops, former.get(id))
    return Object.fromEntries([...workers.conflicts.previews()].filter(isPlayed))
  }
  const agreed = workers.returning.asRead({ isConfirmed: true })
  const asRead = {
    live: shadow.snapshot(),
    ids: ids.pairsInPieces(),
    ...(set.instance && { instance: set.instance }),
    ...(set.path && { set: set.path }),
  }
  const asMerged = {
    ...(Object.keys(agreed).length > 0 && { agreed }),
    ...(lanes !== 'unknown' && { lanes }),
  }
  const isExact = look?.same === true
  const { file = null, copy } = look ?? {}
  // A Live that ran on names a later point than a file from before.
  const isNamed = file !== null && (!sameLive || file.mtimeMs > from.at)
  if (file && isExact) {
    const naming = isNamed && named && { prev: named }
    // Cut off before the relay has the merge, the next return must find the person's files and lanes again.
    const unconfirmed = {
      agreed: workers.returning.asRead({ isConfirmed: false }),
      ...(from.lanes && { lanes: from.lanes }),
    }
    persistence.saves.take(file, { ...asRead, ...unconfirmed, previews: played(), ...naming })
  }
  const write = async (): Promise<void> => {
    if (!(await merged)) return
    if (file && isExact) persistence.saves.toldLate(file, asMerged)
    const [at, { seq }] = [clock.now(), client]
    const point: TakenPoint = {
      version: 3,
      at,
      seq,
      doc: client.confirmedDoc.snapshotInPieces(),
      pending: [],
      previews: structuredClone(played()),
      ...asRead,
      ...asMerged,
    }
    const consumed = { file, exact: isExact, at, ...(copy && { copy }) }
    await persistence.write(async () => {
      const stored =
        file && !isExact && (await persistence.saves.noteMerged(file, { ...point, consumed }))
      const ofFile = isNamed && (isExact ? { ...point, file } : stored)
      if (!named || !(ofFile || rewrite)) return
      const former = rewrite ? from : undefined
      await persistence.rewriteNamed(named, ofFile || { ...point, consumed }, former)
      const fields = { id: named, via, seq }
      log.info("the resume point the Set's file names is that file as merged now", fields)
    })
  }
  write().catch((error: unknown) => {
    log.warn("could not write yet that the Set's file is merged", {
      error: messageOf(error),
    })
  })
}
