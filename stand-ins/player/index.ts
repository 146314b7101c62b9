// The Vantoro Player, as the virtual Live runs it.
export { PlayerHost } from './player-host.ts'
export { TAP_RATE, TAP_RING_S, tapSound } from './recorder.ts'
export type { Played, SongNote, Voice } from './recorder.ts'
export type { ScoredClip } from './score.ts'
