// What an app shares with the account service: this device's key, this computer's name, and the
// report of an account's online storage.
export * from './device-keys.ts'
export * from './storage-report.ts'
