// The session document and the operations that change it.
export type * from './types.ts'
export {
  CHECKSUM_VERSION,
  baseHash,
  hasPoints,
  pointHash,
  pointsOf,
  pointsSum,
} from './checksum.ts'
export type { DeletionEffects } from './delete.ts'
export { diffDocs } from './diff.ts'
export { Doc } from './doc.ts'
export { lacksMidiTrack, tracksKeepingKind } from './kept-kinds.ts'
export { lastOne } from './last-one.ts'
export * from './operations.ts'
export { GROOVE_REFS, sendKeys, sendReturn } from './references.ts'
export { cloneNode } from './results.ts'
export * from './rack-chains.ts'
