// The Lives of this computer: installed and running, started and closed.
export {
  chooseInstall,
  describeInstall,
  findLiveInstalls,
  liveInstall,
  prefsDirOf,
  supportedInstalls,
  userLibrariesOf,
} from './installs.ts'
export type { LiveInstall } from './installs.ts'
export { appOfProgram, macAppOf, macAppVersion } from './mac-app.ts'
export * from './running-lives.ts'
export * from './standard-lives.ts'
export {
  LiveCloseError,
  closeAgainNow,
  closeAskedAgain,
  closeLive,
  liveWindow,
  newCloseWatch,
  startDetached,
  startLive,
} from './start-and-close.ts'
export * from './user-library.ts'
export { windowsDocuments } from './windows.ts'
