// One request and everything its response may need.
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Logger } from '@vantoro/core'
import type { RelayConfig } from '../config.ts'
import type { BlobStore, PartedUploads } from '../files/index.ts'
import type { Metrics } from '../metrics.ts'
import type { KeyedLimits } from '../rate-limits.ts'
import type { RoomManager } from '../room/index.ts'
import type { Store } from '../store/index.ts'
import type { RoomPath } from './room-paths.ts'
import type { SlowRequests } from './slow-requests.ts'

export interface HttpDeps {
  config: RelayConfig
  rooms: RoomManager
  store: Store
  blobs: BlobStore
  parts: PartedUploads
  metrics: Metrics
  log: Logger
  slowRequests: SlowRequests
  /** The base of every link handed out, without a "/" at its end. */
  publicUrl: () => string
  urls: () => string[]
  /** Whether the relay has begun to stop. */
  draining: () => boolean
}

export interface Exchange extends HttpDeps {
  pictureLimits: KeyedLimits
  sessionLimits: KeyedLimits
  request: IncomingMessage
  response: ServerResponse
  method: string
  /** Without the query, which may hold a session's key. */
  path: string
}

export type Route = (exchange: Exchange) => void | Promise<void>
export type SessionRoute = (exchange: Exchange, path: RoomPath) => void | Promise<void>
