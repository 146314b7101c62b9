// Fetches a collaborator's copy of their Set, and puts its tracks in place where this Set differs.
export { placeSounds } from './copied-sounds.ts'
export type { CopiedSound } from './copied-sounds.ts'
export { ResyncError, resyncLine } from './resync-texts.ts'
export { SetResync } from './set-resync.ts'
export { SET_WORK } from './set-work.ts'
export type { WorkApart } from './set-work.ts'
export type {
  CopyProgress,
  FetchedCopy,
  ResyncOptions,
  ResyncOutcome,
  ResyncReport,
} from './types.ts'
