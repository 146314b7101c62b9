// What the parts of one session's file transfer share.
import type { Clock, Logger } from '@vantoro/core'
import type { RelayFiles } from './relay-files.ts'
import type { StorageFolder } from './storage-folder.ts'
import type { ProgressListener } from './transfer-report.ts'
import type { RetryPolicy } from './retry-policy.ts'

export interface TransferContext {
  readonly clock: Clock
  readonly log: Logger
  readonly relay: RelayFiles
  readonly storage: StorageFolder
  readonly retryPolicy: RetryPolicy
  readonly tell: ProgressListener
}

/** For the log: how long a transfer took, and its megabytes a second. */
export function rate(bytes: number, ms: number): { ms: number; mbPerSecond: number } {
  const mbPerSecond = Math.round(bytes / 100 / Math.max(1, ms)) / 10
  return { ms: Math.round(ms), mbPerSecond }
}
