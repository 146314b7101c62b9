// The running session as it is published. Optional keys are absent, never null.
import type { ClientKind, Role } from '@vantoro/core'
import type { BanView } from '../../access/index.ts'
import type {
  Borrow,
  BorrowablePlugin,
  ContentView as LibrariesView,
  LendAsk,
  LendUse,
} from '../../content/index.ts'
import type { CaptureItem, CapturesView } from '../../peersound/index.ts'
import type { SwitchesView } from '../../context/index.ts'
import type { ConflictView as ListedConflict } from '../../return/index.ts'
import type { ActivityEntry, SetNameView, UndoState } from '../../session/index.ts'
import type { PeerLiveView } from '../../setup/index.ts'
import type { FileTransfer, OfflineReason } from '../../storage/index.ts'

export type SessionRole = 'host' | 'guest'

export type SyncPhase =
  | 'connecting'
  | 'syncing'
  | 'in-sync'
  | 'offline'
  | 'live-lost'
  | 'live-busy'
  | 'paused'
  | 'stopped'

export interface InviteLinks {
  edit?: string
  view?: string
}

export interface SessionView {
  /** The room. */
  id: string
  name: string
  role: SessionRole
  access: Role
  joining?: Joining
  /** `share` holds the same links in the web site's form. */
  invite: InviteLinks & { share?: InviteLinks }
  relay: RelayView
  sync: SyncPhase
  syncDetail?: string
  /** Paused because the person kept their Set as it is. */
  kept?: true
  switchesNote?: string
  /** This person first, then the others by the time they joined. */
  peers: PeerView[]
  activity: ActivityEntry[]
  conflicts: ConflictView[]
  transfers: (FileTransfer & { at: number })[]
  automation: {
    state: 'off' | 'watching' | 'needs-save' | 'reloading'
    detail?: string
    at?: number
  }
  switches: SwitchesView
  undo: UndoView
  startedAt: number
  canRemove?: boolean
  /** The relay stopped the session because this app is too old. */
  needsUpdate?: true
  setName?: SetNameView
  resync?: { running?: string; last?: { text: string; ok: boolean; at: number } }
  /** What Live keeps that the session has not taken. */
  keptInLive?: { id: string; name: string; reason: string; at: number }[]
  /** The tracks whose sound others wait for. */
  captures?: CapturesSummary
  /** What the plug-ins' sounds need, and who has it. */
  libraries?: LibrariesView
  lend?: LendView
  bans?: BanView[]
  invited?: InvitedPerson[]
}

export type CapturesSummary = Omit<CapturesView, 'items'> & {
  items: Omit<CaptureItem, 'deviceId'>[]
}

export interface LendView {
  /** This person lends their plug-ins. */
  on: boolean
  /** How many of their devices can be lent. */
  lendable: number
  lending: Omit<LendUse, 'byId'>[]
  asks: Omit<LendAsk, 'at'>[]
  /** What this person borrows, or could. */
  plugins: (Omit<BorrowablePlugin, 'borrow'> & {
    borrow?: Omit<Borrow, 'dev' | 'n' | 'name'> & { lenderName: string }
  })[]
}

export interface RelayView {
  url: string
  /** The built-in relay that this app started. */
  local: boolean
  status: 'connecting' | 'synced' | 'offline' | 'closed'
  detail?: string
  private?: true
  passage?: PassageView
  offline?: { since: number; reason: OfflineReason; text: string }
}

export interface PassageView {
  status: 'connecting' | 'online' | 'offline' | 'refused'
  since: number
  detail?: string
}

export interface Progress {
  done: number
  of: number
}

export interface Question {
  /** What the call `session.replace` answers. */
  id: string
  /** Asked in a running session, not at its start. */
  running?: true
}

export interface ReplaceQuestion extends Question {
  why: 'unknown' | 'poor' | 'copy'
  /** The folders that hold Live's copy of the Set and a backup of its file. */
  copy?: string
  backup?: string
  set?: string
  again?: true
  /** What was done in the Set can be merged into the session instead. */
  merge?: true
}

/** The progress of a guest's joining or of a return, and the open question. */
export interface Joining {
  stage:
    | ('connecting' | 'bringing')
    | ('asking' | 'files' | 'opening')
    | ('looking' | 'returning' | 'reading')
    | ('replace' | 'save' | 'stop')
  host?: string
  /** What has arrived of the session while connecting. */
  bytes?: number
  way?: 'copy' | 'pieces'
  /** Whose Set is copied. */
  from?: string
  files?: Progress & { bytes: number; total: number }
  /** Why the session comes piece by piece. */
  why?: string
  objects?: Progress
  read?: Progress
  replace?: ReplaceQuestion
  save?: Question & { set?: string }
  stop?: Question & { name: string }
  /** Stands beside any stage. */
  stalled?: Question & { why: 'helper' | 'export'; name?: string }
}

export interface PeerView {
  id: string
  name: string
  color: string
  picture?: string
  host?: true
  me: boolean
  kind: ClientKind
  role: Role
  app?: string
  live?: PeerLiveView
  /** The path of the clip, device or track that they are on. */
  focus?: string
  playing?: true
  recording?: true
  joinedAt: number
}

export interface ConflictView extends Omit<ListedConflict, 'n' | 'decided'> {
  canKeepBoth: boolean
  decided?: NonNullable<ListedConflict['decided']>
}

export interface UndoView extends UndoState {
  last?: { text: string; at: number }
  /** Live's own undo keys; absent while they aren't wanted. */
  keys?: { state: 'on' | 'starting' | 'unavailable'; note?: string }
}

export interface InvitedPerson {
  email: string
  name?: string
  access: 'edit' | 'view'
  status: 'sent' | 'emailed' | 'failed'
  reason?: string
  at: number
}
