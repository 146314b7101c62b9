// What the per-Live workers share: their context, the interfaces by which they know each other, and
// rules that several of them apply.
export { copiedFile, copiedSound, lackedSounds } from './copied-sound.ts'
export {
  devicesBefore,
  devicesOn,
  isAlike,
  isSameDevice,
  isSamePlace,
  originalClip,
  originalDevices,
  originalTrack,
} from './originals.ts'
export type * from './folder-ledger-port.ts'
export { inTurns } from './in-turns.ts'
export { KeyedTimers } from './keyed-timers.ts'
export { chainsMovedBy } from './moved-chains.ts'
export type { ChainsClient } from './moved-chains.ts'
export * from './moved-time.ts'
export * from './played-on.ts'
export * from './problems.ts'
export * from './shared-switches.ts'
export { createSharedState, isViewer } from './sync-context.ts'
export type { CapturePort, InStep, LiveWrite, SyncContext } from './sync-context.ts'
export type * from './content-managers.ts'
export type {
  ApplyStatePlan,
  BlobPlan,
  GroovePlan,
  HasStatePlan,
  InnerPluginPlan,
  LoopPlan,
  PluginPlan,
  PresetPlan,
} from './content-plan.ts'
export * from './content-words.ts'
export type * from './plugin-state-manager.ts'
export { onPluginPresence } from './plugin-presence.ts'
export * from './plugin-words.ts'
export * from './burst-watch.ts'
export {
  LINK_LIMITED_MESSAGE,
  blobKeptMessage,
  changeLostMessage,
  contentsNotSetMessage,
  emptyMessage,
  innerPluginMissingMessage,
  innerPluginPlace,
  leftOutMessage,
  maxMissingMessage,
  maxUnloadableMessage,
  mediaMissingMessage,
  notCopiedSummary,
  notInstalledMessage,
  pairedMessage,
  partialNotSharedMessage,
  soundLoopMessage,
  soundNotSetMessage,
  soundNotSharedMessage,
  soundTakenMessage,
  undoneMessage,
  unsharedMessage,
  unsharedSummary,
} from './device-notices/index.ts'
export type { PlaysInstead } from './device-notices/index.ts'
export type { CommandOf, CommandResult, LiveCommand } from '../live/index.ts'
export * from './laned-keys.ts'
export * from './live-limits.ts'
export * from './live-values.ts'
export * from './signature.ts'
export * from './standing.ts'
export * from './track-changes.ts'
