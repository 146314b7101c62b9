// The Vantoro Player, as the virtual Live runs it.
export { PlayerHost } from './player-host.ts'
export type { PlayerInstance } from './player-host.ts'
export type { ScoredClip } from './score.ts'
