// The others in this Live: their switches, their playback and launches, and where they are.
export { Presence } from './presence.ts'
export type { SwitchFlip } from './presence.ts'
