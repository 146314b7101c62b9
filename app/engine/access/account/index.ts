// This computer's sign-in to the account service.
export { AccountManager } from './account-manager.ts'
export type { AccountView } from './account-manager.ts'
export type { RecentPerson } from './cloud-answers.ts'
export { AccountError, refusedWith } from './errors.ts'
export { FileSecretStore } from './secret-store.ts'
export type { SecretStore } from './secret-store.ts'
