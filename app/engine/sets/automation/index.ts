// Automation in a saved Set file, and the interface through which automation reaches Live.
export { AlsFileIO } from './als-file-io.ts'
export * from './automation-io.ts'
export { envelopeXml, eventXml, extractLanes, patchLanes, toPoints } from './file-lanes.ts'
export { newTrack, parseAls, parseEvent } from './parse-als.ts'
export type { LaneTarget, ParsedSet, ParsedTrack } from './parse-als.ts'
export { stampOf } from './save-watcher.ts'
export { mappedOwners, owners, targetString } from './set-mapping.ts'
export type { SetMapping } from './set-mapping.ts'
