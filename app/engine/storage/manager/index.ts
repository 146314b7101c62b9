// Keeps the storage folder in order while the engine runs.
export type { Stuck } from './place-work.ts'
export { StorageManager } from './storage-manager.ts'
export type { StorageComputer, StorageOverrides } from './storage-manager.ts'
