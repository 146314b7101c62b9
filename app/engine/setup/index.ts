// Live on this computer: finding, starting and closing it, putting the Remote Script into it, what its
// versions, editions and formats can hold, and the virtual Live of development runs.
export * from './checks/index.ts'
export { listFolder } from './disk.ts'
export * from './edition-notice.ts'
export * from './editions.ts'
export * from './file-compatibility.ts'
export * from './live-12.ts'
export * from './live-format.ts'
export * from './live-info.ts'
export * from './live-programs.ts'
export * from './live-refusals.ts'
export * from './live-version.ts'
export { listed } from './listed.ts'
export {
  CLOSE_AGAIN,
  LIBRARY_BACKUP,
  LiveCloseError,
  allRunningLives,
  appOfProgram,
  chooseInstall,
  closeAgainNow,
  closeAskedAgain,
  closeCommand,
  closeLive,
  describeInstall,
  documentsFromReg,
  findLiveInstalls,
  isLiveProgram,
  listedLives,
  liveInstall,
  liveWindow,
  macAppName,
  macAppOf,
  macAppVersion,
  newCloseWatch,
  prefsDirOf,
  runningFromWelcome,
  runningLives,
  setUserLibrary,
  standardLives,
  startDetached,
  startLive,
  supportedInstalls,
  system32,
  tasklistLives,
  userLibrariesOf,
  userLibraryFor,
  userLibraryOf,
  windowsDocuments,
  windowsLives,
  withUserLibrary,
} from './lives/index.ts'
export type { Command, LiveInstall, RunningLive, RunningWhere } from './lives/index.ts'
export * from './native-helper.ts'
export * from './param-layouts.ts'
export * from './peer-versions.ts'
export * from './script/index.ts'
export {
  NewSetError,
  PROJECT_INFO,
  SET_NEED_MIN,
  changesWords,
  cut,
  documentsFolder,
  dropEmptyProject,
  factorySetPlaces,
  findFactorySet,
  folderTakes,
  isLiveSet,
  isSessionsSet,
  localSetName,
  makeSessionSet,
  placeSet,
  sameSetName,
  setsFolder,
} from './set-places/index.ts'
export type { LocalSetName, SetPlace } from './set-places/index.ts'
export {
  ANCHOR,
  KEPT_SLOTS,
  LOG_TAIL,
  OLD_SURFACE_NAME,
  PREFS_BACKUP,
  SETUP_WAIT,
  SHOWN_SLOTS,
  SURFACE_NAME,
  SurfaceError,
  assertShownSlot,
  chooseSurface,
  findSurfaces,
  findSurfacesIn,
  isOurSurface,
  lastLiveRun,
  lastLoggedLive,
  lastOpenedSet,
  lastSaidSlots,
  locateSurfaces,
  logSizes,
  logTail,
  parseSurfaces,
  programFromLog,
  putSlots,
  readLogFrom,
  readSurfaces,
  readText,
  renameSurface,
  runSince,
  setFromLog,
  setupProblem,
  slotBytes,
  slotsOfFile,
  slotsSaidLast,
  slotsWith,
  tableOf,
  textEndsAt,
  unsavedSurfaces,
  writeText,
} from './settings/index.ts'
export type { LiveRun, LogSizes, SetupProblem, SlotTable, SurfaceSlot } from './settings/index.ts'
export { alsBuildOf, compareFormats } from './set-build.ts'
export type { SetBuild } from './set-build.ts'
export { setupReport } from './setup-report.ts'
export { startVirtualLive } from './virtual-live.ts'
export type { VirtualLive, VirtualLiveOptions } from './virtual-live.ts'
export * from './plugin-list/index.ts'
