// What every part of one room works with.
import type { Logger } from '@vantoro/core'
import type { Metrics } from '../metrics.ts'
import type { Store } from '../store/index.ts'
import type { RoomOptions } from './options.ts'

export interface RoomContext {
  /** The session's id. */
  id: string
  store: Store
  log: Logger
  metrics: Metrics
  opts: RoomOptions
}
