// The document's changes become commands for Live; arrangement automation.
export * from './automation/index.ts'
export * from './build-guard.ts'
export type { TakeMove } from './clashes/take-clashes.ts'
export type * from './options.ts'
export * from './planner/index.ts'
export { Reconciler } from './reconciler.ts'
export type { PauseOptions } from './waits/pause-gate.ts'
