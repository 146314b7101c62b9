// What other programs use of the relay: the app starts one inside itself to host a session.
export { type RelayConfig, loadConfig, testConfig } from './config.ts'
export { Connection, type PeerSocket } from './connection/index.ts'
export { FreeSpace, statfsFree } from './files/index.ts'
export { Metrics } from './metrics.ts'
export { type ConnectionLimits, DEFAULT_CONNECTION_LIMITS } from './rate-limits.ts'
export {
  type Listen,
  type RelayOptions,
  type RunningRelay,
  listenOnTcp,
  startRelay,
} from './relay.ts'
export { Room, RoomManager, valueSize } from './room/index.ts'
export type { CreatedRoom, RoomManagerOptions } from './room/index.ts'
export { Store, type VersionRecord } from './store/index.ts'
