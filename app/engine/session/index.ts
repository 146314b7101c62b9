// A running session: where the connections, the workers and what is kept on disk are wired together.
export { ActivityFeed, StartQuiet } from './activity-feed.ts'
export type { ActivityEntry, ActivityInput, Actor } from './activity-feed.ts'
export { LiveSync, liveLogPath } from './live-sync/index.ts'
export type { LiveSyncEvents, LiveSyncOptions } from './live-sync/index.ts'
export {
  ReplaceDeclined,
  adopt,
  chooseResumePoint,
  chooseReturn,
  matchConfidence,
} from './pairing/index.ts'
export type { ReplaceAnswer, ReplaceAsk, ResumePlan, SetChange } from './pairing/index.ts'
export { Session } from './run/index.ts'
export type {
  AutomationReport,
  JoinCopyEvent,
  JoinCopyOptions,
  SessionEvents,
  SessionOptions,
} from './run/index.ts'
export type { SetNameEvent, SetNameView } from './set-name/index.ts'
export * from './set-names.ts'
export { localSetName, placeSet, setsFolder } from '../setup/index.ts'
export {
  Persistence,
  SessionStore,
  consumedOf,
  isPoint,
  pointAgreesNothing,
  pointLanes,
  watchOf,
} from './store/index.ts'
export type { OwedLedger, OwedRecord, ResumePoint, WatchBaseline } from './store/index.ts'
export { UndoHistory, planInverse } from './undo/index.ts'
export type { UndoResult, UndoState } from './undo/index.ts'
