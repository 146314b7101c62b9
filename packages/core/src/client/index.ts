// The sync client: keeps one session's document in step with a relay.
export type { BatchDate } from './lost-batches.ts'
export { SyncClient } from './sync-client.ts'
export type {
  ClientSocket,
  KeptWork,
  MissedBatch,
  OpKind,
  StatusInfo,
  SyncChange,
  SyncClientOptions,
  SyncError,
  SyncEvents,
  SyncStatus,
} from './types.ts'
