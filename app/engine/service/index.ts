// The engine's top object, and the types that it shares with the main process and the window.
export { ServiceError } from './base/index.ts'
export type { ServiceOptions } from './base/index.ts'
export { CollabService } from './collab-service.ts'
export { runEngineProcess } from './program/engine-process.ts'
export type {
  AppState,
  CallAnswer,
  CallArguments,
  CallName,
  CallResult,
  HostPreview,
  InviteView,
  Joining,
  LendPicture,
  LendView,
  LendViewEvent,
  LinkPreview,
  MessageFromEngine,
  MessageToEngine,
  Notice,
  NoticeAction,
  Opening,
  PeerView,
  RecentSession,
  SessionView,
  SettingsPatch,
  SyncPhase,
  UpdateState,
} from './types/index.ts'
export { removeFromLive } from './setup/remove-from-live.ts'
export { findSetOfRoom } from './switching/set-mark.ts'
