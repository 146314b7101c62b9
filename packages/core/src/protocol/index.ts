// The sync protocol: the messages of both directions, presence, peer records and direct frames.
export type {
  AckMessage,
  BanInfo,
  BatchMessage,
  BatchRecord,
  BeatRange,
  ClientKind,
  ClientMessage,
  ContentWords,
  DroppedOp,
  ErrorMessage,
  Focus,
  HelloMessage,
  HostRequest,
  Identity,
  JumpEvent,
  LaunchEvent,
  LendWords,
  LiveEdition,
  LiveInfo,
  OpsMessage,
  PeerIdentityMessage,
  PeerInfo,
  Playhead,
  RejectCode,
  RejectMessage,
  RelayErrorCode,
  RelayMessage,
  RenderWords,
  ReplyMessage,
  ResyncWords,
  Role,
  SessionKind,
  SyncSwitch,
  SyncSwitchName,
  TransportEvent,
  WatchPresence,
  WelcomeMessage,
} from './types.ts'
export { ROOM_ID_RE, parseClientMessage } from './client-messages.ts'
export * from './direct-frames.ts'
export {
  HELPER_STATE_RE,
  LEGACY_LIVE_MAJOR,
  LIVE_EDITIONS,
  LIVE_VERSION_RE,
  PEER_COLORS,
  SESSION_KINDS,
  cleanText,
  isPictureHash,
  isValidColor,
  liveMajorOf,
  parseLiveMajor,
  parseSessionKind,
} from './peer-records.ts'
export * from './presence-fields.ts'
export * from './presence.ts'
export * from './protocol-version.ts'
export * from './refusals.ts'
export * from './relay-messages.ts'
export { isCount, isOneOf } from './value-checks.ts'
