// One Live and one session document kept in step: where the workers are wired together.
export { LiveSync } from './live-sync.ts'
export { NOTE_LENGTH } from './notices.ts'
export type { LiveSyncEvents, WorkerOptions } from './options.ts'
