// A running session: where the connections, the workers and what is kept on disk are wired together.
export * from './activity-feed.ts'
export { LiveSync, liveLogPath } from './live-sync/index.ts'
export type { LiveSyncEvents, LiveSyncOptions, WorkerOptions } from './live-sync/index.ts'
export {
  ReplaceDeclined,
  adopt,
  chooseResumePoint,
  chooseReturn,
  matchConfidence,
} from './pairing/index.ts'
export type { Confirm, ReplaceAsk, ResumePlan, SessionMode, SetChange } from './pairing/index.ts'
export type { SwitchFlip } from './presence/index.ts'
export * from './run/index.ts'
export type { SetNameEvent, SetNameOptions, SetNameView } from './set-name/index.ts'
export * from './set-names.ts'
export { localSetName, placeSet, setsFolder } from '../setup/index.ts'
export * from './store/index.ts'
export { UndoHistory, planInverse } from './undo/index.ts'
export type { UndoResult, UndoState } from './undo/index.ts'
