// Coming back to a session: what Live's files became meanwhile, and the conflicts of a merge.
export { Conflicts, decidesHere, opsIn, scenesNow } from './conflicts/index.ts'
export type { ConflictChoices, ConflictView, Me } from './conflicts/index.ts'
export {
  RETURN_GIVEN_UP,
  RETURN_STALLED_MS,
  Returning,
  agreedOf,
  agreedMerged,
  agreedSince,
  checkWanted,
  presetsAt,
  replacedSince,
  shareFileOf,
  slotKey,
  withFiles,
  wordsIn,
} from './files/index.ts'
export type {
  Abort,
  KeptView,
  LiveSince,
  ReturnProgress,
  ReturnRead,
  ReturnWait,
  SkipSlot,
  WaitHandle,
} from './files/index.ts'
export { FolderLedger, owedKind, soundKeyAt } from './folder/index.ts'
export type {
  FolderOutlet,
  FolderPassCounts,
  FolderPassHooks,
  LiveRun,
  OwedEntry,
} from './folder/index.ts'
export { carriedKey, carrierOf, clearedValue, resumeKeyOf } from './key-classes.ts'
export { NOT_KNOWN, presetTogether, sameByHash, setBase, soundTogether } from './merge-base.ts'
export * from './state-watch/index.ts'
