// The storage folder as the rest of the engine and the window see it: settings, notices, view, calls.
export type { SessionPhase as StorageSessionPhase } from './place-changes.ts'
export type { StorageHost, StorageNotice } from './storage-host.ts'
export { StorageService } from './storage-service.ts'
export type { StorageUsage } from './storage-usage.ts'
export type { StorageView } from './storage-view.ts'
export { WHOLE_PATH } from './place-changes.ts'
export type { StorageOverrides } from '../manager/index.ts'
