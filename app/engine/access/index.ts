// Access to sessions: their links, this computer's identity in them, and the transports to their
// relays.
export { AccountError, AccountManager, FileSecretStore, refusedWith } from './account/index.ts'
export type { AccountView, SecretStore } from './account/index.ts'
export * from './invites/index.ts'
export * from './pictures/index.ts'
export {
  ADMIT_LABEL,
  APPLICATION_ID,
  DOOR_LABEL,
  MANIFEST_LABEL_V1,
  MANIFEST_LABEL_V2,
  REGISTER_LABEL,
} from './labels.ts'
export {
  APP_SCHEME,
  MAX_LINK,
  cleanMeta,
  formatLink,
  formatShareLink,
  fromBase64Url,
  joinFragment,
  parseInvite,
  parseLink,
  shareFragment,
  shareSite,
  siteUrl,
} from './links/index.ts'
export type { LinkParts, ParsedInvite } from './links/index.ts'
export {
  PassageHost,
  Pool,
  PrivateSocket,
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
export type {
  Passage,
  PassageState,
  PrivateFailure,
  RequestHead,
  SessionKeyPair,
} from './passage/index.ts'
export * from './people/index.ts'
export {
  ApiError,
  closePrivateTransports,
  plainTransport,
  privateTransport,
  transportFor,
} from './transport/index.ts'
export type { FetchHooks, RelayTransport, UploadRequest } from './transport/index.ts'
