// Live on this computer: finding, starting and closing it, putting the Remote Script into it, what its
// versions, editions and formats can hold, and the virtual Live of development runs.
export * from './checks/index.ts'
export { listFolder } from './disk.ts'
export * from './edition-notice.ts'
export {
  DEVICE_NAMES,
  EditionRefusedError,
  KINDS,
  LIVE_MAX_DEVICES,
  NAMES,
  deviceName,
  devicesOffOf,
  editionKind,
  kindLabel,
  kindRefusal,
  liveMaxDevicesIn,
  maxDeviceRuns,
  productLabel,
  sessionKindOf,
  sessionsOf,
} from './editions.ts'
export * from './file-compatibility.ts'
export {
  LIVE_12,
  addedDeviceName,
  additionsBetween,
  deviceExistsIn,
  deviceSince,
  liveMinorOf,
  missingDeviceMessage,
} from './live-12.ts'
export * from './live-format.ts'
export * from './live-info.ts'
export * from './live-programs.ts'
export * from './live-refusals.ts'
export {
  compareLive,
  compareLiveVersions,
  compareParts,
  minorOf,
  newestLive,
  parseLiveVersion,
} from './live-version.ts'
export type { LiveVersion } from './live-version.ts'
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
  tasklistLives,
  userLibrariesOf,
  userLibraryFor,
  userLibraryOf,
  windowsDocuments,
  windowsLives,
  withUserLibrary,
} from './lives/index.ts'
export type { LiveInstall, RunningLive, RunningWhere } from './lives/index.ts'
export {
  HELPER_FEATURES,
  HELPER_LIVES,
  helperMadeFor,
  helperOffReason,
  helperStatus,
  ownHelperNotice,
} from './native-helper.ts'
export * from './param-layouts.ts'
export * from './peer-versions.ts'
export {
  OLD_SCRIPT_FOLDER,
  SCRIPT_FOLDER,
  asScriptFiles,
  installRemoteScript,
  installedScript,
  oldNameInSettings,
  remoteScriptsOf,
  removeRemoteScripts,
  renameSurfaces,
  sameScriptFiles,
  scriptFiles,
  scriptStateIn,
  scriptTarget,
  updateInstalledScripts,
} from './script/index.ts'
export type { InstalledCopy, ScriptFiles, ScriptRemoval } from './script/index.ts'
export {
  NewSetError,
  PROJECT_INFO,
  SET_NEED_MIN,
  changesWords,
  documentsFolder,
  dropEmptyProject,
  factorySetPlaces,
  findFactorySet,
  folderTakes,
  isLiveSet,
  isLivesBackup,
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
