// The state that the engine publishes. The window draws nothing else, and the main process turns its
// changes into the tray and notifications.
import type { AccountView, InviteView } from '../../access/index.ts'
import type { LiveEdition as LiveProduct, SessionKind } from '@vantoro/core'
import type { Hosting } from '../../live/index.ts'
import type { StorageView } from '../../storage/index.ts'
import type { CallName } from './calls.ts'
import type { SessionRole, SessionView } from './session-view.ts'

export interface AppState {
  /** Counts the publishes of this run of the engine. */
  rev: number
  version: string
  platform: 'darwin' | 'win32' | 'linux'
  features: { lend: boolean }
  profile: Profile
  settings: Settings
  setup: SetupView
  live: LiveView
  session: SessionView | null
  pending: Pending | null
  opening?: Opening
  opened: OpenedLink | null
  /** A session link found in copied text. */
  offer: { room: string; link: string; name: string; host?: string } | null
  /** Newest first, as the notices. */
  recent: RecentSession[]
  notices: Notice[]
  account?: AccountView
  invites: { incoming: InviteView[] }
  update: UpdateState
  /** Grows whenever cached pictures changed, so that the window loads them again. */
  pictures: number
  /** From the first publish on. */
  storage?: StorageView
  hostPreview?: HostPreview
  /** Only in the FL Studio flavour: the program in use. */
  daw?: { id: string; name: string }
  /** Present while sessions wait for an update of the script or the Player. */
  finishUpdate?: { live: boolean; asks: boolean }
}

export interface Profile {
  name: string
  color: string
  /** Its SHA-256 in the picture cache. */
  picture?: string
}

export interface Settings {
  theme: 'system' | 'dark' | 'light'
  hosting: Hosting
  /** Read only: the relay that this build is tied to. */
  hostingRelay?: string
  /** Read only: whether the public relay offers private hosting; null while that isn't known. */
  privateSessions?: boolean | null
  updates: { channel: 'stable' | 'beta'; automatic: boolean }
  showSelectedTracks: boolean
  applyDeviceChanges: 'pause' | 'now'
  undoMine: boolean
  undoKeys: boolean
  hearPlugins: boolean
  renderPlugins: boolean
  renderWarm: boolean
  /** 0 means no cap. */
  renderWarmMemoryMb: number
  pluginPlayer: boolean
  addPluginsToLive: boolean
  captureDevices: boolean
  pluginFolders: string[]
  contentFolders: string[]
  shareFolders: string[]
  /** `cap` is in GiB. */
  storage: { cap: 'auto' | 'none' | number; keepDays: number; auto: boolean }
  /** Null until the person was asked. */
  telemetry: boolean | null
}

export interface SetupView {
  done: boolean
  /** The guide shows although it was finished. */
  forced?: true
  installs: { version: string; userLibrary: string; script: 'missing' | 'outdated' | 'current' }[]
  player: 'unavailable' | 'missing' | 'outdated' | 'current'
  surface?: { state: 'chosen' | 'free' | 'full' | 'unknown'; slots?: string[] }
  /** The step of a set-up under way. */
  working?: string
  problem?: { code: string; detail: string }
  liveToSetUp?: true
  playerDeclined?: true
}

export interface LiveView {
  /** "taken": another copy of the app talks to Live. */
  status: 'waiting' | 'connected' | 'taken'
  detail?: string
  version?: string
  /** Why this version of Live isn't supported. */
  unsupported?: string
  set?: { name?: string; path?: string }
  native?: { state: string; gen?: number; detail?: string }
  edition?: { product: LiveProduct | null; source: string; kind?: SessionKind; sessions?: string }
  /** Live shows a window that holds it. */
  modal?: { what: string; since: number }
  /** Since when Live doesn't answer, in a session. */
  busy?: number
  scriptOutdated?: true
  /** The app can start the Live that was used last. */
  canStart?: true
}

export interface Pending {
  kind: 'host' | 'join' | 'leave'
  step: string
}

/** Live is being switched to a session's Set. */
export interface Opening {
  id: number
  stage:
    | 'ask'
    | 'elsewhere'
    | 'stillOpen'
    | 'opening'
    | 'closing'
    | 'waiting'
    | 'manual'
    | 'missing'
  session: { id: string; name: string; role: SessionRole }
  after: 'resume' | 'rejoin' | 'join'
  set?: { name: string; path?: string; fresh?: true }
  starts?: true
  closes?: string
  /** A Set that comes from the same one as the session's, open or not: it can be merged into the session instead. */
  merges?: string
  switchTo?: string
  missing?: string
  host?: string
  /** Of the session until now, and in the link to it that was opened. */
  addresses?: { known: string; opened: string }
}

/** The invite link just opened; `id` grows with each opening. */
export type OpenedLink = { id: number; name?: string; host?: string } & (
  | { kind: 'session'; link: string; room: string }
  | { kind: 'invite'; invite: string }
)

export interface RecentSession {
  /** The room. */
  id: string
  name: string
  role: SessionRole
  server: string
  set?: string
  link?: string
  kind?: SessionKind
  liveMajor?: number
  lastUsed: number
  /** Why the Live in use can't run it, when no other Live here can. */
  refused?: string
  switchLive?: { name: string; sessionFor: string }
}

export interface OfferedSession {
  id: string
  name: string
  role: SessionRole
  host?: string
  link?: string
  lastUsed: number
}

/** What hosting would do with the Set that is open in Live. */
export interface HostPreview {
  set?: string
  plan: 'start' | 'resume' | 'rejoin' | 'copy'
  session?: OfferedSession
  copyOf?: { path: string }
  /** A session of this Set that this Live can't hold. */
  other?: { session: OfferedSession; sessionFor: string; switchLive?: string; newFor?: string }
}

/** A button that makes a call. */
export interface NoticeAction {
  label: string
  command: CallName
  params?: Record<string, unknown>
}

export interface Notice {
  id: string
  at: number
  level: 'info' | 'warning' | 'error'
  title: string
  body: string
  action?: NoticeAction
  alt?: NoticeAction
  /** The label of the button that only closes it. */
  dismiss?: string
}

export type NewNotice = Omit<Notice, 'id' | 'at'>

/** The main process's updater, passed through to the window. */
export interface UpdateState {
  status: 'idle' | 'checking' | 'available' | 'downloading' | 'ready' | 'error' | 'unsupported'
  version?: string
  notes?: string
  /** This version has a problem that the update fixes. */
  required?: true
  error?: string
  /** Why this copy doesn't update itself. */
  detail?: string
  progress?: { percent: number; transferred: number; total: number; bytesPerSecond: number }
  checkedAt?: number
  installed?: { from: string; notes?: string }
  requirePlayer?: true
}

export type { AccountView, InviteView }
