// The engine's top object, and the types that it shares with the main process and the window.
export { ServiceError } from './base/index.ts'
export type { SecretStore, ServiceOptions } from './base/index.ts'
export { CollabService } from './collab-service.ts'
export { runEngineProcess } from './program/engine-process.ts'
export type * from './types/index.ts'
export { removeFromLive } from './setup/remove-from-live.ts'
