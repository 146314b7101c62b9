// Live's changes become operations, and what devices hold becomes files.
export {
  BlobStates,
  GrooveFiles,
  LoopStates,
  MAX_STATE_BYTES,
  PluginStates,
  Presets,
  announce,
  mayPass,
  refusedForGood,
  takeFile,
} from './contents/index.ts'
export type {
  Announcement,
  PluginStatesOptions,
  PresetsOptions,
  UndoneChange,
} from './contents/index.ts'
export { Capture } from './capture.ts'
export {
  MAX_FALLBACK_WAIT_MS,
  SongMoves,
  heardAge,
  launchedBefore,
  launchesMeet,
  launchesToFire,
  ownToFireAgain,
  playheadAfter,
} from './presence/launch-order.ts'
export type { SongMove } from './presence/launch-order.ts'
export { hasPressed, recordPress } from './presence/record-press.ts'
export type { RecordPress } from './presence/record-press.ts'
export { Samples } from './samples/samples.ts'
export type { FolderAnnounced, FolderFound } from './sharing/folder-hooks.ts'
