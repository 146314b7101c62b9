// The relay's database and its data folder.
export { isDiskFull } from './sqlite.ts'
export { snapshotJson, withSnapshot } from './snapshot-encoding.ts'
export { Store } from './store.ts'
export type { BanEntry, LoggedBatch, RoomKeys, RoomRecord, VersionRecord } from './types.ts'
