// What all flows of the service share.
import type { Emitter, Logger } from '@vantoro/core'
import type { LinkParts } from '../../access/index.ts'
import type { LendViewEvent } from '../../content/index.ts'
import { appLog } from '../../live/index.ts'
import type { Computer, Welcome } from '../../live/index.ts'
import type { PresentPerson } from '../../storage/index.ts'
import type { LiveStatus } from '../live/live-status.ts'
import type { SessionRecords } from '../records/records.ts'
import type { RunningSession } from '../running/running-session.ts'
import type { AppState, OpenedLink, Settings } from '../types/index.ts'
import type { ConfigStore } from './config-store.ts'
import type { ServiceHooks } from './hooks.ts'
import type { ServiceOptions } from './options.ts'
import type { StateStore } from './state-store.ts'

/** For the problem reports that a person may opt into. */
export interface ProblemReport {
  kind: 'error' | 'problem' | 'unsynced'
  where: string
  code: string
  detail?: string
}

/** How flows hear of each other without holding each other. */
export interface FlowEvents {
  /** A new connection to Live, the watcher's or a session's. */
  welcome: [welcome: Welcome]
  /** Outside sessions: Live connected, opened another Set, told its edition, or went. */
  liveChanged: [what: 'connected' | 'set' | 'edition' | 'closed']
  /** It is known anew whether Live runs this app's script. */
  scriptChecked: []
  /** The Player's state changed, or whether there is a Live, or one with the script. */
  setupChanged: []
  livesChanged: []
  recentLoaded: []
  /** The keys that a call set, with their values now. */
  settingsChanged: [changed: Partial<Settings>]
  /** The person changed the name here: before it is saved, and after. */
  renaming: []
  renamed: []
  linkOpened: [opened: OpenedLink]
  linkChecked: [link: LinkParts, people: PresentPerson[]]
  /** `current` was set or cleared. */
  sessionChanged: [run: RunningSession | null]
  /** Its start succeeded. */
  sessionStarted: [run: RunningSession]
  /** The host made new invite links, and this app has them. */
  linksRenewed: [run: RunningSession]
  /** The storage folder was missing, and can be used again. */
  folderBack: []
  /** A move of the storage folder, or a choice of its place, has ended. */
  placeFree: []
  report: [report: ProblemReport]
  /** The process is about to end: whatever must be kept is saved synchronously. */
  crash: []
  /** For the window, from a borrowed plug-in. */
  lend: [event: LendViewEvent]
}

export interface ServiceContext {
  readonly computer: Computer
  readonly options: ServiceOptions
  readonly log: Logger
  readonly cacheDir: string
  /** Edited in place; `store.changed()` has it published. */
  readonly state: AppState
  readonly store: StateStore
  readonly config: ConfigStore
  readonly records: SessionRecords
  readonly live: LiveStatus
  readonly events: Emitter<FlowEvents>
  readonly hooks: ServiceHooks
  /** Written by `SessionRunner` alone. */
  current: RunningSession | null
  stopping: boolean
}

/** The file that the engine logs to now. */
export const logFileOf = ({ options, computer }: ServiceContext): string =>
  options.logFile?.() ?? appLog(computer).path
