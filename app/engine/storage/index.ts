// How the engine reaches relays, hosts and checks sessions, and keeps the files they share.
export { ApiError } from '../access/index.ts'
export {
  FileSync,
  FileUses,
  Limiter,
  MAX_FILE_USES,
  fileToShare,
  finishedWavLength,
  freeName,
  lockedFile,
  missingFiles,
  retryable,
  safeFileName,
  sameFileThere,
  sha256File,
  transferTrouble,
  troubleDetail,
  wavLength,
  wroteWhole,
} from './files/index.ts'
export type {
  FileSyncOptions,
  FileTransfer,
  FolderWatch,
  TransferTrouble,
  TroubleKind,
} from './files/index.ts'
export {
  adoptLegacyDir,
  advertised,
  ensureRelay,
  ownAddresses,
  roomKeyHashes,
  startPrivateRelay,
} from './hosting/index.ts'
export type { RelayStart } from './hosting/index.ts'
export {
  CachePlace,
  DENIED,
  GONE,
  MARKER,
  NETWORK,
  NO_DRIVE_LETTERS,
  PlaceGoneError,
  TRANSIENT,
  clearProbeFiles,
  codeOf,
  driveKindOf,
  driveOf,
  driveQuestion,
  filesMark,
  goneCode,
  isProbeFile,
  looksLikeFiles,
  missingRefusal,
  missingTitle,
  missingTrouble,
  missingWaitText,
  newMarkerId,
  noLinkOnTheWay,
  onLetter,
  onOtherVolumes,
  parseSubst,
  readMarker,
  readPlace,
  volumeSerial,
  windowsSubst,
  writeMarker,
} from './place/index.ts'
export type { DriveInfo, PlaceMissing, PlaceState, Subst } from './place/index.ts'
export {
  NetWatch,
  RelayUnreachableError,
  SessionGoneError,
  checkRelayProtocol,
  checkSession,
  isLocalUrl,
  isLoopbackUrl,
  keepWorkingText,
  offlineReason,
  offlineText,
  probeRelay,
} from './reach/index.ts'
export type {
  OfflineReason,
  OfflineRefusal,
  PresentPerson,
  RelayProbe,
  SessionCheck,
} from './reach/index.ts'
export { RelayApi, STALL_MS, TOO_LONG, partsDoneWaitMs } from './relay/index.ts'
export type {
  Capabilities,
  RelayInfo,
  RoomCreated,
  RoomInfo,
  SessionOptions,
} from './relay/index.ts'
export {
  FLOOR,
  GiB,
  MiB,
  SpaceGate,
  SpaceWatch,
  fits,
  needText,
  roundNeed,
  sizeText,
  statfsProbe,
  switchableProbe,
  waitText,
} from './space/index.ts'
export type {
  DiskWaits,
  FolderWaits,
  SpaceGrant,
  SpaceProbe,
  VolumeId,
  VolumeReading,
  WaitInfo,
} from './space/index.ts'
export { owedPaths } from './cleanup/index.ts'
export { forwardSlashes, isInside, normPath, totalSize, walk } from './disk/index.ts'
export { isOwnFile, isShareFace } from './layout/index.ts'
export { MoveError } from './moves/index.ts'
export * from './online/index.ts'
export { StorageService, WHOLE_PATH } from './service/index.ts'
export type {
  StorageHost,
  StorageOverrides,
  StorageSessionPhase,
  StorageUsage,
  StorageView,
} from './service/index.ts'
