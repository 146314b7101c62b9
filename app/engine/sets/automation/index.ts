// Automation in a saved Set file, and the interface through which automation reaches Live.
export { AlsFileIO } from './als-file-io.ts'
export * from './automation-io.ts'
export { parseAls } from './parse-als.ts'
export { stampOf } from './save-watcher.ts'
export { MIXER_NAMES } from './set-mapping.ts'
