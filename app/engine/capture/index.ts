// Live's changes become operations, and what devices hold becomes files.
export * from './contents/index.ts'
export { Capture } from './capture.ts'
export type { CaptureOptions, ReconcileHooks } from './options.ts'
export * from './presence/launch-order.ts'
export { Samples } from './samples/samples.ts'
export type { SamplesHooks } from './samples/samples.ts'
export type { FolderAnnounced, FolderFound } from './sharing/folder-hooks.ts'
export type { ShareKeys } from './sharing/share-keys.ts'
