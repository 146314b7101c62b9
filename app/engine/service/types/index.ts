// What the engine, the main process and the window's pages share. Types only.
export type { LendPicture, LendViewEvent } from '../../content/index.ts'
export type * from './app-state.ts'
export type * from './calls.ts'
export type * from './messages.ts'
export type * from './session-view.ts'
