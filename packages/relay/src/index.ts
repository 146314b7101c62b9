// What other programs use of the relay: the app starts one inside itself to host a session.
export {
  DEFAULT_SITE_URL,
  HelpRequested,
  RELAY_VERSION,
  type RelayConfig,
  loadConfig,
  testConfig,
} from './config.ts'
export { Connection, type PeerSocket } from './connection/index.ts'
export { StatusError } from './errors.ts'
export { BlobError, BlobStore } from './files/index.ts'
export { RELAY_HELP } from './help.ts'
export { SECURITY_HEADERS, clientAddress, refuseUpgrade } from './http/index.ts'
export { lanAddresses, primaryAddress, rankAddresses } from './lan-addresses.ts'
export { createLogger, errorText } from './logger.ts'
export { Metrics } from './metrics.ts'
export { type ConnectionLimits, DEFAULT_CONNECTION_LIMITS } from './rate-limits.ts'
export { TokenBucket } from '@vantoro/core'
export {
  type Listen,
  type RelayOptions,
  type RunningRelay,
  listenOnTcp,
  startRelay,
} from './relay.ts'
export {
  DEFAULT_ROOM_OPTIONS,
  Room,
  RoomManager,
  generateRoomId,
  hashKey,
  safeEqualHex,
} from './room/index.ts'
export type { CreatedRoom, RoomManagerOptions, RoomOptions } from './room/index.ts'
export { settle } from './settle.ts'
export {
  Store,
  type VersionRecord,
  encodeSnapshot,
  encodeSnapshotAsync,
  processAlive,
} from './store/index.ts'
