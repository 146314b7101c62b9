// What an account's sessions keep on the hosted relay.
export { OnlineStorageClient } from './online-storage.ts'
export type { OnlineStorageView } from './online-storage.ts'
