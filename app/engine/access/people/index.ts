// A person's identity in a session, and the notices about removals and bans.
export { banView, removedLine, removedNotice } from './removals.ts'
export type { BanView } from './removals.ts'
export { accountToken, peerWord } from './session-tokens.ts'
