// Space on the disks that files are written to.
export type { FilesPlace, SpaceGate, SpaceGrant, WaitInfo, WaitOptions } from './space-gate.ts'
export { needText, roundNeed, sizeText, waitText } from './space-texts.ts'
