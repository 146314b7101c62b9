// Access to sessions: their links, this computer's identity in them, and the transports to their
// relays.
export { AccountError, AccountManager, FileSecretStore, refusedWith } from './account/index.ts'
export type { AccountView, SecretStore } from './account/index.ts'
export * from './invites/index.ts'
export * from './pictures/index.ts'
export { APPLICATION_ID, MANIFEST_LABEL_V1, MANIFEST_LABEL_V2 } from './labels.ts'
export {
  APP_SCHEME,
  MAX_LINK,
  formatLink,
  formatShareLink,
  parseInvite,
  parseLink,
  shareSite,
} from './links/index.ts'
export type { LinkParts, ParsedInvite } from './links/index.ts'
export {
  PassageHost,
  PrivateStreamError,
  doorHeader,
  doorToken,
  hostAnswer,
  isPrivateAddress,
  keyHash,
  newSessionKeyPair,
  parsePassageAddress,
  passageAddress,
  privateFailureOf,
} from './passage/index.ts'
export type { Passage, PassageState, PrivateFailure } from './passage/index.ts'
export * from './people/index.ts'
export {
  ApiError,
  closePrivateTransports,
  privateTransport,
  transportFor,
} from './transport/index.ts'
export type { RelayTransport } from './transport/index.ts'
