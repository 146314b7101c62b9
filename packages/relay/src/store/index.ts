// The relay's database and its data folder.
export { STORE_SCHEMA, STORE_SCHEMA_VERSION } from './schema.ts'
export { snapshotJson } from './snapshot-encoding.ts'
export { Store } from './store.ts'
export type { BanEntry, LoggedBatch, RoomKeys, RoomRecord, VersionRecord } from './types.ts'
