// The options of a `CollabService`.
import type { Logger } from '@vantoro/core'
import type { SecretStore } from '../../access/index.ts'
import type { Computer, Endpoint } from '../../live/index.ts'
import type { SessionOptions } from '../../session/index.ts'
import type { openInLive } from '../../sets/index.ts'
import type { LiveProgram, closeLive } from '../../setup/index.ts'
import type { StorageOverrides } from '../../storage/index.ts'
import type { Profile } from '../types/index.ts'

export type { SecretStore }

export interface ServiceOptions extends Pick<
  SessionOptions,
  'peer' | 'client' | 'files' | 'automation' | 'build' | 'setName'
> {
  /** The real one unless given. */
  computer?: Computer
  logger?: Logger
  /** The file that the logger writes to now. */
  logFile?: () => string
  secrets?: SecretStore
  /** A virtual Live's endpoint. Nothing of a real Live on this computer is touched then. */
  bridge?: Endpoint
  /** In packaged runs: the script in Live and the Player are kept up to date. */
  keepScriptUpdated?: boolean
  /** The set-up guide shows although it was finished. */
  showSetup?: boolean
  foregroundLive?: (pid: number | undefined) => void
  /** The Lives in the standard places. */
  findLives?: () => Promise<LiveProgram[]>
  cacheDir?: string
  storage?: StorageOverrides
  /** By default there is one, unless Live is a virtual one. */
  watchdog?: SessionOptions['watchdog'] | false
  /** The content checks; by default on, unless Live is a virtual one. */
  content?: SessionOptions['content'] | false
  shares?: SessionOptions['shares']
  /** Plug-in lending, in builds that aren't releases. */
  lend?: boolean
  /** In place of the stored one. */
  profile?: Pick<Profile, 'name' | 'color'>
  publishEveryMs?: number
  invitePollMs?: number
  /** False: Live is watched without the app lock. */
  lock?: boolean
  /** False: the built-in relay listens to this computer only. */
  hostOnLan?: boolean
  /** In place of the system's commands. */
  openInLive?: typeof openInLive
  closeLive?: typeof closeLive
  liveRunning?: (pid: number) => boolean
  openSetTimeoutMs?: number
  startLiveTimeoutMs?: number
  closeLiveTimeoutMs?: number
  hostBackEveryMs?: number
  /** False: sessions keep nothing on disk. */
  saveState?: boolean
  /** False: a guest's new Set is always built piece by piece. */
  joinCopy?: SessionOptions['joinCopy'] | false
  startQuiet?: { quietMs?: number; maxMs?: number }
}
