// Live on this computer: finding, starting and closing it, putting the Remote Script into it, what its
// versions, editions and formats can hold, and the virtual Live of development runs.
export * from './checks/index.ts'
export { listFolder } from './disk.ts'
export * from './edition-notice.ts'
export {
  EditionRefusedError,
  deviceName,
  devicesOffOf,
  editionKind,
  kindRefusal,
  maxDeviceRuns,
  productLabel,
  sessionKindOf,
  sessionsOf,
} from './editions.ts'
export * from './file-compatibility.ts'
export { missingDeviceMessage } from './live-12.ts'
export * from './live-format.ts'
export * from './live-info.ts'
export * from './live-programs.ts'
export * from './live-refusals.ts'
export { compareLive, compareLiveVersions, newestLive } from './live-version.ts'
export { listed } from './listed.ts'
export {
  LiveCloseError,
  allRunningLives,
  appOfProgram,
  chooseInstall,
  closeAgainNow,
  closeAskedAgain,
  closeLive,
  describeInstall,
  findLiveInstalls,
  liveInstall,
  liveWindow,
  macAppOf,
  newCloseWatch,
  prefsDirOf,
  runningFromWelcome,
  runningLives,
  setUserLibrary,
  standardLives,
  startDetached,
  startLive,
  supportedInstalls,
  supportedLives,
  userLibrariesOf,
  userLibraryOf,
  windowsDocuments,
  windowsLives,
} from './lives/index.ts'
export type { LiveInstall, RunningLive, RunningWhere } from './lives/index.ts'
export { isWithoutHelper, lacksHelper, ownHelperNotice } from './native-helper.ts'
export * from './param-layouts.ts'
export * from './peer-versions.ts'
export {
  OLD_SCRIPT_FOLDER,
  SCRIPT_FOLDER,
  asScriptFiles,
  installRemoteScript,
  remoteScriptsOf,
  removeRemoteScripts,
  renameSurfaces,
  sameScriptFiles,
  scriptFiles,
  scriptStateIn,
  updateInstalledScripts,
} from './script/index.ts'
export type { InstalledCopy, ScriptFiles, ScriptRemoval } from './script/index.ts'
export {
  NewSetError,
  PROJECT_INFO,
  SET_NEED_MIN,
  changesWords,
  dropEmptyProject,
  factorySetPlaces,
  findFactorySet,
  folderTakes,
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
  SurfaceError,
  assertShownSlot,
  chooseSurface,
  lastLoggedLive,
  lastOpenedSet,
  logSizes,
  programFromLog,
  readSurfaces,
  runSince,
  setupProblem,
  slotsSaidLast,
  unsavedSurfaces,
} from './settings/index.ts'
export type { LiveRun, LogSizes, SlotTable } from './settings/index.ts'
export { alsBuildOf, compareFormats } from './set-build.ts'
export type { SetBuild } from './set-build.ts'
export { setupReport } from './setup-report.ts'
export { startVirtualLive } from './virtual-live.ts'
export type { VirtualLive } from './virtual-live.ts'
export * from './plugin-list/index.ts'
