// Self-updates: the app keeps itself current and installs only what its makers signed.
export {
  AT_OPEN_WAIT_MS,
  FAILED_WITHIN_MS,
  QUIET_WITHIN_MS,
  afterRestart,
  atOpen,
  atOpenStep,
  clearPending,
  offersNothing,
  readPending,
  readPolicy,
  takeMarker,
  writeMarker,
  writePending,
  writePolicy,
} from './across-restarts.ts'
export { describe } from './failures.ts'
export { claimsRequired, parseManifest, plainText, secondOf } from './manifest.ts'
export type { UpdateManifest } from './manifest.ts'
export { IDLE_FOR_RESTART_S, ShellUpdates } from './shell-updates.ts'
export {
  canonicalJson,
  hashFile,
  keyId,
  parseUpdateKeys,
  signedPayload,
  signedPayload2,
  verifyManifest,
} from './signatures.ts'
export type { UpdatePolicy } from './signatures.ts'
export { feedAllowed, savedUpdatePreferences, updateSetup } from './update-setup.ts'
export { Updater } from './updater.ts'
export { compareVersions, isVersion } from './versions.ts'
