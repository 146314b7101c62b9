// What the engine, the main process and the window's pages share. Types only.
export type { LendPicture, LendViewEvent } from '../../content/index.ts'
export type * from './app-state.ts'
export type {
  CallAnswer,
  CallArguments,
  CallName,
  CallResult,
  DiagnosticsCheck,
  LinkPreview,
  SettingsPatch,
} from './calls.ts'
export type * from './messages.ts'
export type {
  InviteLinks,
  InvitedPerson,
  Joining,
  LendView,
  PassageView,
  PeerView,
  Question,
  ReplaceQuestion,
  SessionView,
  SyncPhase,
  UndoView,
} from './session-view.ts'
