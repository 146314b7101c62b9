// The data folder, the settings in it, and who this installation and this computer are.
export { KNOWN_LIVES, THEMES, TOLD_LIVES } from './app-config.ts'
export type { AppConfig, FormerPlace, KeptPlace, KnownLive, StoredStorage } from './app-config.ts'
export * from './app-config-file.ts'
export * from './data-folder.ts'
export {
  APP_VERSION,
  LOCAL_HOSTING,
  cloudUrl,
  givenRelay,
  hostingOf,
  sanitizeHosting,
  withoutTrailingSlashes,
  releaseBuild,
} from './hosting.ts'
export type { Hosting, ReleaseBuild } from './hosting.ts'
export { machineId } from './machine-id.ts'
export { ensurePeerSecret, forgetPeerSecret } from './peer-secret.ts'
