// Hosting: the relay of a session that runs on this computer.
export { advertised, ensureRelay, roomKeyHashes, startPrivateRelay } from './built-in-relay.ts'
export type { RelayStart } from './built-in-relay.ts'
