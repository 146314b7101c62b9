// What the components of one bridge share.
import type { TimerScope } from '@vantoro/core'
import type { RelayClient } from '../relay/client.ts'
import type { FlConnection } from '../script-link.ts'
import type { KeyModel } from './key-model.ts'
import type { Mirror } from './mirror.ts'

export interface BridgeContext {
  readonly fl: FlConnection
  readonly relay: RelayClient
  readonly keys: KeyModel
  readonly mirror: Mirror
  /** Stopped with the bridge. */
  readonly timers: TimerScope
  readonly log: (line: string) => void
  /** Neither stopped nor paused, and FL is there. */
  readonly running: () => boolean
}
