// How the engine reaches relays, hosts and checks sessions, and keeps the files they share.
export { ApiError } from '../access/index.ts'
export {
  FileSync,
  FileUses,
  Limiter,
  fileToShare,
  finishedWavLength,
  isMediaName,
  lockedFile,
  missingFiles,
  plainReason,
  safeFileName,
  sha256File,
  shareTrouble,
  transferTrouble,
  wroteWhole,
} from './files/index.ts'
export type {
  FileSyncOptions,
  FileTransfer,
  FolderWatch,
  TransferTrouble,
  TroubleKind,
} from './files/index.ts'
export { ensureRelay, roomKeyHashes, startPrivateRelay } from './hosting/index.ts'
export type { RelayStart } from './hosting/index.ts'
export { driveOf, missingRefusal, windowsSubst } from './place/index.ts'
export type { PlaceMissing, Subst } from './place/index.ts'
export {
  NetWatch,
  RelayUnreachableError,
  SessionGoneError,
  checkSession,
  giverAmong,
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
export { RelayApi } from './relay/index.ts'
export { owedPaths } from './cleanup/index.ts'
export { forwardSlashes, normPath, totalSize, walk } from './disk/index.ts'
export { isOwnFile } from './layout/index.ts'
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
