// Merging what the person did in Live since a resume point into the session.
export { keepUnsaved } from './unsaved-work.ts'
export { unsharedObjects } from './unplaced.ts'
export { Resumer } from './resumer.ts'
export type { LanesWait, ReturnLanes } from './read-live.ts'
export { takesBegun } from './takes-begun.ts'
