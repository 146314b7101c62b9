// The main process's public names. They load without Electron.
export * from './shell/index.ts'
export * from './updates/index.ts'
