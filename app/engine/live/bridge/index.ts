// The connection to the Remote Script inside Live, and what it says of itself.
export { BridgeError } from './bridge-error.ts'
export type { LiveBridgeOptions } from './bridge-connection.ts'
export { defaultDiscoveryFile, readDiscovery } from './discovery.ts'
export type { Discovery, Endpoint } from './discovery.ts'
export { DevicePresetError, GrooveFileError, PluginStateError } from './export-errors.ts'
export type { PluginStateFile } from './file-answers.ts'
export type { FlashItem } from './flash-items.ts'
export { LiveBridge } from './live-bridge.ts'
export type { AlsInfo, PluginFormat, ResyncedTracks, UndoneStep } from './live-answers.ts'
export type {
  CommandKind,
  CommandOf,
  CommandResult,
  CreateClipCommand,
  CreateCommand,
  CreateDeviceCommand,
  EnvelopeCommand,
  LinkCommand,
  LiveCommand,
  NoteChange,
  NotesCommand,
  RetypeCommand,
  SetCommand,
} from './live-commands.ts'
export type { LiveInput } from './live-input.ts'
export type {
  ApplyAnswer,
  LiveChanges,
  LiveFocus,
  LiveNode,
  LiveSnapshot,
  LiveUpsert,
} from './live-records.ts'
export type { Message, OrderLists } from './message.ts'
export type { ModalState } from './modal.ts'
export type {
  AutomationUpdate,
  BridgeEvents,
  LaneUpdate,
  PlayerUpdate,
  ShadowUpdate,
} from './push-events.ts'
export * from './readiness.ts'
export { SCRIPT_FEATURES } from './script-features.ts'
export type { ScriptFeature } from './script-features.ts'
export type { StepKind, UndoHist } from './undo-history.ts'
export type { LivePlayer, LiveSet, Welcome } from './welcome.ts'
