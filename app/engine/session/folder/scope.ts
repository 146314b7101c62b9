// What the parts of the folder's runtime share.
import { nodePath } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { FolderLedger } from '../../return/index.ts'
import type { FileSync } from '../../storage/index.ts'
import type { Workers } from '../live-sync/workers.ts'

export interface FolderScope {
  ctx: SyncContext
  ledger: FolderLedger
  files: FileSync | undefined
  workers: Pick<
    Workers,
    'capture' | 'samples' | 'reconciler' | 'returning' | 'conflicts' | 'gate' | 'replan'
  >
  started: () => boolean
}

export function tellLost(ctx: SyncContext, nodeId: string, why: string): void {
  const { doc } = ctx.client
  const place = doc.has(nodeId) ? nodePath(doc, nodeId) : 'A device'
  const message = `Your change to ${place} wasn't shared: ${why}`
  ctx.problem({ nodeId, code: 'folder_change_lost', message })
}
