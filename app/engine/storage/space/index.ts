// Space on the disks that files are written to.
export type { FilesPlace, WriteGate, SpaceGrant, WaitInfo, WaitOptions } from './write-gate.ts'
export { needText, roundNeed, sizeText, waitText } from './space-texts.ts'
