// The options and events of a `Session`.
import type {
  Identity,
  Logger,
  SyncClientOptions,
  SyncError,
  SyncEvents,
  SyncStatus,
} from '@vantoro/core'
import type { PictureCache } from '../../access/index.ts'
import type { Computer, LiveBridgeOptions, ModalState, ParamRenames } from '../../live/index.ts'
import type { FileSyncOptions } from '../../storage/index.ts'
import type { LiveSyncEvents, WorkerOptions } from '../live-sync/index.ts'
import type { SessionMode } from '../pairing/index.ts'
import type { SessionStore } from '../store/index.ts'
import type { JoinCopyEvent, JoinCopyOptions } from './join-from-copy.ts'
import type { OfflineInfo } from './relay-watch.ts'
import type { AutomationReport, SessionAutomationOptions } from './session-automation.ts'

/** Sent to the script in Live. */
export interface LivePrefs {
  syncTransport: boolean
  syncPlay: boolean
  syncRecord: boolean
  syncLaunch: boolean
  /** Collaborators' device changes wait until the person pauses. */
  waitForPause: boolean
  showSelectedTracks?: boolean
}

export interface SessionOptions extends WorkerOptions {
  computer: Computer
  link: { server: string; room: string; key: string }
  /** Where guests reach the session, unless that is the link's server. */
  address?: string
  mode: SessionMode
  /** Another session that the open Set comes from: a new one begins as that was, any other gets what was done there. */
  former?: string
  identity: Identity
  /** This computer's id. With it the session keeps state on disk. */
  peer?: string
  peerWord?: string
  appVersion?: string
  /** The host's owner key, and the account's token for the room. */
  owner?: string
  account?: string
  client?: Partial<SyncClientOptions>
  bridge?: LiveBridgeOptions
  logger?: Logger
  prefs?: Partial<LivePrefs>
  /** False: the session moves no files. */
  files?: false
  cacheDir?: string
  /** With it, profile pictures are shared and fetched. */
  pictures?: PictureCache
  transfers?: FileSyncOptions
  /** False: nothing is kept on disk. */
  state?: SessionStore | false
  /** A guest who takes the session into a new Set starts from a collaborator's copy. */
  joinCopy?: JoinCopyOptions
  automation?: SessionAutomationOptions
  paramRenames?: ParamRenames
}

export const FORWARDED = [
  'ready',
  'activity',
  'pauseWait',
  'takeWait',
  'takeMoved',
  'problem',
  'solved',
] as const

export interface SessionEvents extends Pick<
  LiveSyncEvents,
  (typeof FORWARDED)[number] | 'switches' | 'setChanged'
> {
  waitingForLive: [why: string]
  liveConnected: [live: { version?: string; set?: string }]
  liveDisconnected: [reason: string]
  /** Since when Live doesn't answer; null when it answers again. */
  liveBusy: [since: number | null]
  liveWaits: [dialog: ModalState]
  relay: [status: SyncStatus, error?: string]
  relayError: [error: SyncError]
  offline: [info: OfflineInfo | null]
  /** This computer is on another network, or has another address there. */
  networkChanged: []
  /** The session stopped working with this Live, for its version or edition. */
  refused: [why: string]
  merged: SyncEvents['merged']
  /** Whoever comes with a Set of the session that the song had before brings along what they did in it. */
  formerKnown: []
  joinCopy: [event: JoinCopyEvent]
  peers: [names: string[]]
  automation: [report: AutomationReport]
}
