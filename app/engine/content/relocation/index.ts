// Points the paths inside an opaque plug-in state at another folder, and proves that it still plays the same.
export { MAX_BLOCK_TRIES, MAX_INFLATED, compressedBlocks, refit } from './compressed-blocks.ts'
export * from './proof.ts'
export {
  chooseBase,
  commonFolder,
  letterIn,
  relocate,
  searchableState,
  shareToken,
} from './relocate.ts'
export type { Move, SearchableState } from './relocate.ts'
export { MIN_TOKEN, faceFor, findPath, spellPath, splitPath } from './state-paths.ts'
