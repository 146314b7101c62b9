// Undo of the person's own changes in a shared Set.
export { idOfChange, isFirstFile, isReading } from './changes.ts'
export type { TakesBegun } from './recorded-over.ts'
export { UndoHistory } from './undo-history.ts'
export type { UndoState } from './undo-history.ts'
