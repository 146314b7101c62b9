// Private sessions: where one is reached, and why it can't be.
export { doorHeader, doorToken, keyHash } from './door-token.ts'
export { isPrivateAddress, parsePassageAddress } from './passage-address.ts'
export type { Passage } from './passage-address.ts'
export { PrivateStreamError, privateFailureOf } from './private-stream-error.ts'
export type { PrivateFailure } from './private-stream-error.ts'
