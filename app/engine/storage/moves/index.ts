// Changes of the storage folder's place. Each runs under a journal and sets folders aside instead of
// deleting them, so that it can be finished or undone wherever it was cut short.
export { filesToSweep, sweepAsides } from './asides.ts'
export { choosePlace } from './choose-place.ts'
export { keptToGiveUp, markMerged, setJournalAside } from './give-up.ts'
export { placeEntry, readJournalFile, setDamagedAside } from './journal.ts'
export type { Journal, PlaceApply, RecoveryRecord } from './journal.ts'
export { assertCanLinkNear } from './link-test.ts'
export { moveCache } from './move-cache.ts'
export { MoveError, SUBFOLDER, placeContext } from './place-context.ts'
export type { MoveHooks, PlaceContext } from './place-context.ts'
export { recoverMove } from './recover-move.ts'
