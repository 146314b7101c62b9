// What failed while the storage folder was out of reach, and the files that this computer owes the relay.
export { FolderLedger } from './folder-ledger.ts'
export type { FolderOutlet, LiveRun, OwedEntry } from './options.ts'
export { owedKind } from './owed-files.ts'
export { soundKeyAt } from './slot-names.ts'
export type { FolderPassCounts, FolderPassHooks } from './return-pass.ts'
