// Access to sessions: their links, this computer's identity in them, and the transports to their
// relays.
export { AccountError, AccountManager, FileSecretStore, refusedWith } from './account/index.ts'
export type { AccountView, SecretStore } from './account/index.ts'
export * from './invites/index.ts'
export * from './pictures/index.ts'
export * from './labels.ts'
export * from './links/index.ts'
export * from './passage/index.ts'
export * from './people/index.ts'
export * from './transport/index.ts'
