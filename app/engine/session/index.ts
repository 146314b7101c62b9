// A running session: where the connections, the workers and what is kept on disk are wired together.
export { ActivityFeed, StartQuiet } from './activity-feed.ts'
export type { ActivityEntry, ActivityInput, Actor } from './activity-feed.ts'
export { ReplaceDeclined, chooseResumePoint } from './pairing/index.ts'
export type { ReplaceAnswer, ReplaceAsk, SetChange } from './pairing/index.ts'
export { Session } from './run/index.ts'
export type {
  AutomationReport,
  JoinCopyEvent,
  JoinCopyOptions,
  SessionOptions,
} from './run/index.ts'
export type { SetNameView } from './set-name/index.ts'
export * from './set-names.ts'
export { compareSetApart, setFileWorker } from './set-thread/index.ts'
export {
  KnownSessions,
  SessionStore,
  relationOf,
  roomsKnownAt,
  roomsOfSong,
} from './store/index.ts'
export type { KnownRooms } from './store/index.ts'
export type { OwedLedger, OwedRecord } from './store/index.ts'
export type { UndoState } from './undo/index.ts'
