// Live's changes become operations, and what devices hold becomes files.
export {
  BlobStates,
  GrooveFiles,
  KNOB_REFUSED_MS,
  LivePacks,
  LoopStates,
  MAX_STATE_BYTES,
  PluginStateShareError,
  PluginStates,
  PresetError,
  Presets,
  announce,
  laterMayHelp,
  liveCrc,
  takeFile,
} from './contents/index.ts'
export type { Announcement, PluginStatesOptions, PresetsOptions } from './contents/index.ts'
export { Capture } from './capture.ts'
export type { ReconcileHooks } from './options.ts'
export {
  MAX_FALLBACK_WAIT_MS,
  MAX_MOVE_AGE_MS,
  MAX_OUTPUT_LATENCY_MS,
  SIMULTANEOUS_START_MS,
  SongMoves,
  heardAge,
  launchedBefore,
  launchesMeet,
  launchesToFire,
  ownToFireAgain,
  playheadAfter,
  together,
} from './presence/launch-order.ts'
export type { SongMove } from './presence/launch-order.ts'
export { Samples } from './samples/samples.ts'
export type { FolderAnnounced, FolderFound } from './sharing/folder-hooks.ts'
