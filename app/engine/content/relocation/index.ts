// Points the paths inside an opaque plug-in state at another folder, and proves that it still plays the same.
export * from './proof.ts'
export { chooseBase, letterIn, relocate, searchableState, shareToken } from './relocate.ts'
export type { Move, SearchableState } from './relocate.ts'
