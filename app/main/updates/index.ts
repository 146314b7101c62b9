// Self-updates: the app keeps itself current and installs only what its makers signed.
export { ShellUpdates } from './shell-updates.ts'
export { parseUpdateKeys } from './signatures.ts'
export { feedAllowed } from './update-setup.ts'
