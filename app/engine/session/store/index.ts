// What a session keeps on this computer's disk, and the writer that keeps it current.
export {
  KnownSessions,
  commonPast,
  relationOf,
  roomsKnownAt,
  roomsOfSong,
} from './known-sessions.ts'
export type { KnownRooms, KnownSession, SharedAt } from './known-sessions.ts'
export { Persistence } from './persistence.ts'
export {
  batchDatesOf,
  consumedOf,
  pointAgreesNothing,
  pointLanes,
  takenPoint,
  watchOf,
} from './resume-point.ts'
export type {
  Consumed,
  ResumePoint,
  SetFileStamp,
  TakenPoint,
  WatchBaseline,
} from './resume-point.ts'
export type { OwedLedger, OwedRecord } from './room-records.ts'
export { SessionStore } from './session-store.ts'
