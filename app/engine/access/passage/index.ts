// Private sessions: guests reach the host's own relay through a passage of a public one, in sealed
// streams that the public relay can't read.
export { doorHeader, doorToken, keyHash } from './door-token.ts'
export { PrivateSocket } from './guest/private-socket.ts'
export { Pool } from './guest/pool.ts'
export { PassageHost } from './host/passage-host.ts'
export type { PassageState } from './host/passage-host.ts'
export { isPrivateAddress, parsePassageAddress, passageAddress } from './passage-address.ts'
export type { Passage } from './passage-address.ts'
export { PrivateStreamError, privateFailureOf } from './private-stream-error.ts'
export type { PrivateFailure } from './private-stream-error.ts'
export type { PassageComputer } from './wire/data-socket.ts'
export { hostAnswer, newSessionKeyPair } from './wire/handshake.ts'
export type { RequestHead } from './wire/http-heads.ts'
