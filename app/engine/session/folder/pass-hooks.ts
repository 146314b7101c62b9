// What the session does for each verdict of the folder ledger's pass.
import { messageOf } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { FolderEntry } from '../../context/index.ts'
import { isDeleted } from '../../live/index.ts'
import { shareFileOf } from '../../return/index.ts'
import type { FolderPassHooks } from '../../return/index.ts'
import { tellLost } from './scope.ts'
import type { FolderScope } from './scope.ts'
import type { Withdrawals } from './withdrawals.ts'

export function passHooks(
  scope: FolderScope,
  withdrawals: Withdrawals,
  retry: () => void,
): FolderPassHooks {
  const { ctx, workers } = scope
  const { client, status } = ctx
  const { capture, samples, reconciler } = workers
  const giveUp = (entry: FolderEntry): void => {
    capture.folderLost(entry)
    workers.replan(entry.docId)
  }
  const theirs = (entry: FolderEntry, by = 'a collaborator'): void => {
    const why = `${by} changed it while ${entry.words}, and their version is the session's now.`
    tellLost(ctx, entry.docId, why)
    giveUp(entry)
  }
  return {
    exists: (entry) => capture.folderValueOf(entry) !== undefined,
    isOnlyHere: ({ docId }) => client.doc.has(docId) && !client.confirmedDoc.has(docId),
    reshare(entry) {
      if (!status.ready) return false
      return entry.kind === 'sample'
        ? samples.shareAgain(entry.docId)
        : capture.folderReshare(entry)
    },
    conflict: (entry) => mergeHeld(scope, entry, { retry, theirs }),
    theirs,
    lost(entry) {
      const why = `Live was restarted while ${entry.words}, and the session's version is in your Live now.`
      if (!entry.owed) tellLost(ctx, entry.docId, why)
      giveUp(entry)
    },
    withdraw: (entry, prev, also) => withdrawals.start(entry, prev, also),
    replan(change) {
      if (status.ready) reconciler.replanAfterFolder(change)
      return status.ready
    },
  }
}

/** Starts to merge the person's change with a collaborator's; false when that can't be done now. */
function mergeHeld(
  scope: FolderScope,
  entry: FolderEntry,
  { retry, theirs }: Pick<FolderPassHooks, 'theirs'> & { retry: () => void },
): boolean {
  const { ctx, ledger, workers, started } = scope
  const { kind, docId: node, slot, basis, by } = entry
  if (!ctx.status.ready || ctx.client.role === 'viewer' || !workers.returning.ready) return false
  const live = ctx.shadow.get(ctx.ids.toLive(node))
  const file = shareFileOf(kind, slot, live)
  if (!live || !file) return false
  // The session's sound gets its new key only with the contents of a rack that was rearranged.
  const isMoving = ledger.isUnshared(node, 'preset') || ctx.client.hasPendingWrite(node, 'preset')
  if (slot !== undefined && isMoving) return false
  const ended = (made: boolean): void => {
    if (!started()) return
    ledger.conflictEnded(entry, made)
    workers.replan(node)
    if (!made && !ledger.out()) retry()
  }
  workers.returning
    .mergeHeld({
      docId: node,
      liveId: live.id,
      slot: file.slot,
      base: basis,
      by,
      // The plug-in may have got another place in its rack.
      still: () => started() && entry.slot === slot && ledger.inConflict(entry),
      newer: () => ledger.newerOf(entry),
    })
    .then(
      (result) => {
        const fields = { kind, node, ...(slot !== undefined && { slot }), result }
        ctx.log.info(
          'a change held while the folder was out, which a collaborator changed too',
          fields,
        )
        ended(result === 'merged' || result === 'agreed')
      },
      async (error: unknown) => {
        const path = kind === 'sample' && textProp(live, '_path')
        if (path && (await isDeleted(path))) {
          ended(true)
          if (started()) theirs(entry, by)
          return
        }
        const fields = { node, error: messageOf(error) }
        ctx.log.warn(
          "a change held while the folder was out couldn't be read from Live yet",
          fields,
        )
        ended(false)
      },
    )
  return true
}
