// The contents of devices and clips at a return: which of them changed in Live, and reading those.
export {
  agreedOf,
  agreedMerged,
  agreedSince,
  presetsAt,
  replacedSince,
  withFiles,
  wordsIn,
} from './agreed-ledger.ts'
export { shareFileOf, slotKey } from './file-slots.ts'
export { RETURN_STALLED_MS } from './helper-waits.ts'
export type { KeptView } from './kept-values.ts'
export { RETURN_GIVEN_UP, checkWanted } from './options.ts'
export type { Abort, ReturnProgress, ReturnWait, WaitHandle } from './options.ts'
export type { ReturnRead, SkipSlot } from './return-read.ts'
export { Returning } from './returning.ts'
export type { LiveSince } from './slots-at-point.ts'
