// Paths, walks, links and time limits, as all work on the storage folder uses them.
export * from './links.ts'
export * from './paths.ts'
export { HangGuard, LOOK_MS, ProbeQueue, boundedLook, timedOut, within } from './time-limit.ts'
export type { Look } from './time-limit.ts'
export { totalSize, walk, walkWhole } from './walk.ts'
export type { WalkedFile } from './walk.ts'
