// What the parts of the folder's runtime share.
import { nodePath } from '@vantoro/core'
import { fileHash } from '../../context/index.ts'
import type { FailedShare, SyncContext } from '../../context/index.ts'
import type { FolderLedger } from '../../return/index.ts'
import type { FileSync } from '../../storage/index.ts'
import type { Workers } from '../live-sync/workers.ts'

export interface FolderScope {
  ctx: SyncContext
  ledger: FolderLedger
  files: FileSync | undefined
  workers: Pick<
    Workers,
    'capture' | 'presets' | 'samples' | 'reconciler' | 'returning' | 'conflicts' | 'gate' | 'replan'
  >
  started: () => boolean
}

/** Whether the node still names the entry's file, whatever Live holds. */
export const namesFile = ({ client }: SyncContext, { docId, base }: FailedShare): boolean =>
  Object.values(client.doc.get(docId)?.props ?? {}).some((value) => fileHash(value) === base)

export const isInLive = ({ shadow, ids }: SyncContext, docId: string): boolean =>
  shadow.has(ids.toLive(docId))

export function tellLost(ctx: SyncContext, nodeId: string, why: string): void {
  const { doc } = ctx.client
  const place = doc.has(nodeId) ? nodePath(doc, nodeId) : 'A device'
  const message = `Your change to ${place} wasn't shared: ${why}`
  ctx.problem({ nodeId, code: 'folder_change_lost', message })
}
