// What the per-Live workers share: their context, the interfaces by which they know each other, and
// rules that several of them apply.
export type * from './folder-ledger-port.ts'
export { KeyedTimers } from './keyed-timers.ts'
export * from './problems.ts'
export * from './shared-switches.ts'
export * from './sync-context.ts'
export type * from './content-managers.ts'
export type * from './content-plan.ts'
export * from './content-words.ts'
export type * from './plugin-state-manager.ts'
export * from './plugin-words.ts'
export * from './burst-watch.ts'
export * from './device-notices/index.ts'
