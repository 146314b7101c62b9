// Which chain of a rack is where, once the session has other contents for the rack.
import { movedChains } from '@vantoro/core'
import type { ChainMoves, DocChange, SyncChange, SyncClient } from '@vantoro/core'
import type { IdMap } from '../live/index.ts'

export type ChainsClient = Pick<SyncClient, 'doc' | 'confirmedDoc' | 'hasPendingWrite'>

/**
 * Asks the confirmed document: in the shown one, an unconfirmed name of the person's own stays at its chain's
 * former place, and would be taken for the chain that is there now.
 */
export function chainsMovedBy(
  event: SyncChange,
  { client, ids }: { client: ChainsClient; ids?: IdMap },
  keepNames?: boolean,
): Map<string, ChainMoves> {
  if (event.origin !== 'remote') return movedChains(event.changes, client.doc, keepNames)
  // The person's own contents are about to replace these.
  const isShown = (change: DocChange): boolean =>
    change.kind === 'set' && !client.hasPendingWrite(change.id, 'preset')
  const shown = event.committed.filter(isShown)
  return movedChains(shown, client.confirmedDoc, keepNames, ids?.chains.formerNames)
}
