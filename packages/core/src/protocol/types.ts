// The records and messages that peers and a relay exchange.
import type { DocOp, DocSnapshot, DropCode } from '../document/index.ts'
import type { FileRef } from '../schema/index.ts'

export type ClientKind = 'live' | 'web' | 'bot'
export type Role = 'editor' | 'viewer'
export type SessionKind = 'lite' | 'intro' | 'full'
export type LiveEdition = 'lite' | 'intro' | 'standard' | 'suite'

export interface LiveInfo {
  version: string
  edition?: LiveEdition
  /** The state of the Remote Script's native helper. */
  helper?: string
  /** Peers with the same Set format lay out device parameters alike. */
  format?: number
}

/**
 * `color` is optional here but required in `PeerInfo`, so code that builds one from the other has
 * to supply a color.
 */
export interface Identity {
  name: string
  color?: string
  kind: ClientKind
  app?: string
  live?: LiveInfo
  /** The SHA-256 of the picture's file. */
  picture?: string
}

export interface PeerInfo {
  clientId: string
  name: string
  color: string
  kind: ClientKind
  role: Role
  /**
   * Null means that the peer has no presence, which differs from an empty object: a checked record
   * may have no fields.
   */
  focus: Focus | null
  joinedAt: number
  app?: string
  live?: LiveInfo
  appVersion?: string
  /**
   * Either true or absent, so test it for truth and don't compare it with false.
   */
  host?: true
  picture?: string
}

// ---- presence ----

export type SyncSwitchName = 'solo' | 'transport' | 'play' | 'record' | 'launch' | 'metronome'
export interface SyncSwitch {
  on: boolean
  /**
   * A whole number from 0 to `MAX_SWITCH_FLIPS`; `parseSwitch` refuses the switch above that.
   */
  n: number
  by?: string
}
/**
 * After `parsePlayhead`, `bpm` lies between 1 and 999, a `t` is above 0, and a `loop` has its end
 * after its start.
 */
export interface Playhead {
  at: number
  bpm: number
  t?: number
  loop?: [start: number, end: number]
}
/**
 * The order of `start` and `end` is not checked, so take the smaller and the larger yourself where
 * it matters.
 */
export interface BeatRange {
  start: number
  end: number
  trackIds?: string[]
}
/**
 * `at` is a position in beats and may be negative; `t`, when present, is a whole number of
 * milliseconds on the relay's clock.
 */
export interface JumpEvent {
  at: number
  n: number
  t?: number
}
export interface TransportEvent extends JumpEvent {
  on: boolean
}
export type LaunchWhat = 'clip' | 'scene' | 'stop' | 'stopAll'
export interface LaunchEvent extends JumpEvent {
  what: LaunchWhat
  /**
   * Optional in the type, but `parseLaunch` is stricter: absent for 'stopAll' and present for the
   * other kinds.
   */
  id?: string
}
/**
 * A checked list is never empty and holds no id twice, and a record with no list at all is left
 * out of `Focus`.
 */
export interface RenderWords {
  need?: string[]
  can?: string[]
  live?: string[]
  soon?: string[]
}
/**
 * The order is the wire format, since `isLook` reads by position. The three strings after the id
 * are signatures of 8 to 16 lowercase hex digits, `edited` is a count, and `flags` adds up the
 * WATCH_ constants.
 */
export type WatchLook = [
  id: string,
  dx: string,
  live: string,
  untracked: string,
  edited: number,
  flags: number,
]
export interface WatchPresence {
  since: number
  can?: boolean
  /**
   * May be empty, and holds at most `MAX_WATCH_LOOKS`.
   */
  d: WatchLook[]
}
export interface ResyncWords {
  ask?: { from: string; n: number; t?: number }
  /**
   * Each answer has either the manifest `m` or the reason `fail`, so check which key is there
   * before reading it.
   */
  give?: ({ to: string; n: number } & ({ m: FileRef } | { fail: string }))[]
}
export type ContentStatus =
  | 'same'
  | 'missing'
  | 'different'
  | 'blocked'
  | 'cantLoad'
  | 'unknown'
  | 'checking'
/**
 * After `parseContent` a device appears once at most. The optional third place is a string with
 * one letter per library.
 */
export interface ContentWords {
  s: (
    | [device: string, status: ContentStatus]
    | [device: string, status: ContentStatus, libs: string]
  )[]
}
export interface LendWords {
  /**
   * The type has no false: `parseLend` drops a false, and readers treat a missing `on` as off.
   */
  on?: true
  can?: string[]
  use?: [device: string, clientId: string][]
}

/** Where a person is in the Set and what their engine tells the others. */
export interface Focus {
  trackId?: string
  sceneId?: string
  clipId?: string
  deviceId?: string
  playing?: boolean
  recording?: boolean
  playhead?: Playhead
  view?: 'arrangement' | 'session'
  cursor?: number
  range?: BeatRange
  drag?: BeatRange
  sync?: Partial<Record<SyncSwitchName, SyncSwitch>>
  jump?: JumpEvent
  go?: TransportEvent
  rec?: TransportEvent
  /**
   * Unlike the lists in `render`, an empty one is not removed here.
   */
  launch?: LaunchEvent[]
  render?: RenderWords
  watch?: WatchPresence
  resync?: ResyncWords
  content?: ContentWords
  lend?: LendWords
}

// ---- client to relay ----

export interface HelloMessage {
  t: 'hello'
  v: number
  room: string
  key: string
  lastSeq?: number | null
  identity: Identity
  peer?: string
  peerWord?: string
  appVersion?: string
  os?: string
  owner?: string
  account?: string
}
export interface OpsMessage {
  t: 'ops'
  b: string
  ops: DocOp[]
  sync?: true
  merge?: number
}
export interface PresenceMessage {
  t: 'presence'
  focus: Focus | null
}
export interface PingMessage {
  t: 'ping'
  ts: number
}
export interface IdentityMessage {
  t: 'identity'
  name: string
  color?: string
  live?: LiveInfo
  /**
   * Null is possible here but not in `Identity`, so this message can tell "no picture" from
   * "nothing said about the picture".
   */
  picture?: string | null
}
/**
 * `rid` is in each request and again in `ReplyMessage`, which has no other field that names the
 * request it belongs to.
 */
export type HostRequest =
  | { t: 'remove'; rid: string; clientId: string; ban?: true }
  | { t: 'bans'; rid: string }
  | { t: 'unban'; rid: string; id: string }
  | { t: 'rekey'; rid: string }
/**
 * `t` differs in each member, so a switch on it narrows the type to one message.
 */
export type ClientMessage =
  | HelloMessage
  | OpsMessage
  | PresenceMessage
  | PingMessage
  | IdentityMessage
  | HostRequest

// ---- relay to client ----

export interface BatchActor {
  name: string
  color: string
  kind: ClientKind
  peer?: string
}
/** A batch as it took effect: kept in the relay's log and sent in a catch-up. */
export interface BatchRecord {
  seq: number
  b: string
  from: string
  ops: DocOp[]
  actor: BatchActor
  at: number
  sum: string
}
export interface DroppedOp {
  /** The operation's index in the batch as it was sent. */
  i: number
  /**
   * Adds two reasons to the codes that the document layer itself gives for dropping an operation.
   */
  code: DropCode | 'busy' | 'last'
  reason: string
  keys?: string[]
  /** Who holds the edit lease that refused the keys. */
  holder?: string
}
export type RejectCode = 'read_only' | 'bad_request' | 'rate_limited' | 'stale_base' | 'too_large'
export interface BanInfo {
  id: string
  name: string
  color?: string
  picture?: string
  by: string
  at: number
  holds: ('account' | 'installation')[]
}
export type RelayErrorCode =
  | 'version_mismatch'
  | 'unauthorized'
  | 'not_found'
  | 'rekeyed'
  | 'live_version'
  | 'banned'
  | 'room_full'
  | 'removed'
  | 'bad_request'
  | 'too_large'
  | 'rate_limited'
  | 'internal'
  | 'host_left'
  | 'shutdown'

export interface WelcomeMessage {
  t: 'welcome'
  v: number
  checksum?: number
  features?: string[]
  epoch: string
  clientId: string
  role: Role
  room: { id: string; name: string; createdAt: number; kind: SessionKind; liveMajor: number }
  seq: number
  sum: string
  peers: PeerInfo[]
  catchup?: BatchRecord[]
  snapshot?: DocSnapshot
  keepalive?: { ping: string; pong: string }
}
/**
 * The same record as in a welcome's `catchup`, with the type tag and the dropped operations added,
 * so both can go through the same code.
 */
export interface BatchMessage extends BatchRecord {
  t: 'batch'
  dropped?: DroppedOp[]
}
export interface AckMessage {
  t: 'ack'
  b: string
  seq: number
  dropped?: DroppedOp[]
  duplicate?: true
}
export interface RejectMessage {
  t: 'reject'
  b: string
  code: RejectCode
  message: string
}
export interface ReplyMessage {
  t: 'reply'
  rid: string
  ok: boolean
  code?: 'not_host' | 'not_found' | 'host' | 'limit' | 'internal'
  message?: string
  removed?: number
  banned?: boolean
  account?: string
  bans?: BanInfo[]
  keys?: { editor: string; viewer: string }
}
export interface PeerIdentityMessage {
  t: 'peer-identity'
  clientId: string
  name: string
  color: string
  live?: LiveInfo
  picture?: string
}
export interface ErrorMessage {
  t: 'error'
  code: RelayErrorCode
  message: string
  /**
   * Not the last word: for a code in `FATAL_ERRORS` a client doesn't try again, even if this is
   * false.
   */
  fatal: boolean
  relayVersion?: number
  removed?: { by: string; ban: boolean }
}
/**
 * `parseServerMessage` casts to this union after its checks. A new member also needs an entry in
 * `CHECKS`, or it is refused as an unknown type; with null as the entry, its fields are not
 * checked at run time.
 */
export type RelayMessage =
  | WelcomeMessage
  | BatchMessage
  | AckMessage
  | RejectMessage
  | { t: 'peer-join'; peer: PeerInfo }
  | { t: 'peer-leave'; clientId: string }
  | { t: 'peer-focus'; clientId: string; focus: Focus | null }
  | PeerIdentityMessage
  | { t: 'peer-removed'; clientId: string; name: string; by: string; ban: boolean }
  | ReplyMessage
  | { t: 'key'; key: string }
  | ErrorMessage
  | { t: 'pong'; ts: number; now: number }
