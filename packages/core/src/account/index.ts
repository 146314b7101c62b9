// What an app shares with the account service: this device's key, this computer's name, and the
// report of an account's online storage.
export { machineHash, newKeyPair } from './device-keys.ts'
export {
  ACCOUNT_FULL_MARK,
  isAccountFull,
  isAccountRefusalAtCreate,
  parseAccountStorage,
} from './storage-report.ts'
export type { AccountStorage } from './storage-report.ts'
