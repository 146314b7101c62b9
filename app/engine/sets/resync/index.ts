// Fetches a collaborator's copy of their Set, and puts its tracks in place where this Set differs.
export { compareSets } from './compared-sets.ts'
export type { ComparedSets } from './compared-sets.ts'
export { ResyncError, resyncLine } from './resync-texts.ts'
export { SetResync } from './set-resync.ts'
export type {
  CopyProgress,
  FetchedCopy,
  ResyncOptions,
  ResyncOutcome,
  ResyncReport,
} from './types.ts'
