// Paths, walks, links and time limits, as all work on the storage folder uses them.
export * from './links.ts'
export * from './paths.ts'
export * from './time-limit.ts'
export * from './walk.ts'
