// The relay's database and its data folder.
export { lockDataDir, processAlive } from './data-folder-lock.ts'
export { STORE_SCHEMA, STORE_SCHEMA_VERSION, type Upgrade } from './schema.ts'
export { encodeSnapshot, encodeSnapshotAsync, snapshotJson } from './snapshot-encoding.ts'
export { type StoredSnapshot } from './snapshots.ts'
export { Store, type StoreOptions } from './store.ts'
export type * from './types.ts'
