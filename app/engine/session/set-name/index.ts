// Keeps Live's Set saved under the session's name for it.
export { followSetName, setNameFollower } from './wiring.ts'
export type { SetNameFollower } from './set-name-follower.ts'
export type { SetNameEvent, SetNameOptions, SetNameView } from './types.ts'
