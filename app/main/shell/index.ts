// The desktop shell: the main process's rules, written against one interface of the desktop platform.
export { SOURCE_ROOT, appFiles } from './app-files.ts'
export type * from './desktop.ts'
export { launch } from './launch.ts'
export type { LaunchOptions } from './launch.ts'
export type { Terminal } from './main-log.ts'
export type { SelfUpdates, UpdateHost, UpdateOpening } from './self-updates.ts'
export type { Shell } from './shell.ts'
export { readRecord, writeRecord } from './small-files.ts'
