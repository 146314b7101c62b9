// The Lives of this computer: installed and running, started and closed.
export * from './installs.ts'
export { appOfProgram, macAppName, macAppOf, macAppVersion } from './mac-app.ts'
export * from './running-lives.ts'
export * from './standard-lives.ts'
export * from './start-and-close.ts'
export * from './user-library.ts'
export { documentsFromReg, system32, windowsDocuments } from './windows.ts'
