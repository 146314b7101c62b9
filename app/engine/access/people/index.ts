// Who someone is in a session, and how they are told that they no longer belong to it.
export { banView, removedLine, removedNotice } from './removals.ts'
export type { BanView } from './removals.ts'
export { accountToken, peerWord } from './session-tokens.ts'
