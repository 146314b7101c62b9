export { SyncClient } from './sync-client.ts'
export type {
  ClientSocket,
  KeptWork,
  OpKind,
  StatusInfo,
  SyncChange,
  SyncClientOptions,
  SyncError,
  SyncEvents,
  SyncStatus,
} from './types.ts'
