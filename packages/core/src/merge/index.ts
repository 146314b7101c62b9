// Work done offline, merged into the session; and what undo, held work and decisions need of it.
export type {
  Conflict,
  MergeAuthor,
  MergeOptions,
  MergeResult,
  MergeSettings,
  Provenance,
  Same,
} from './types.ts'
export { draggedInTime, inTheirTime, movedWithTime } from './both-times.ts'
export { conflictId } from './conflict-records.ts'
export {
  copiedClips,
  editInCopy,
  editsInCopies,
  editsOf,
  envelopeInCopy,
  isClipSetting,
} from './copied-clips.ts'
export type { CopiedClip } from './copied-clips.ts'
export { cutOps, partOf } from './clip-part.ts'
export { hasOthersEdges } from './clip-edges.ts'
export { cutClips, withoutCopies, zeroOf } from './cut-clips.ts'
export type { Cut } from './cut-clips.ts'
export { lanesFollowed, movedPoint, movedPoints } from './followed-lanes.ts'
export type { LaneSides } from './followed-lanes.ts'
export { arrangedClips, followedNew, movedTime, partsInTime, stepsAt } from './followed-time.ts'
export type { TimePart, TimeStep } from './followed-time.ts'
export { givingWay } from './giving-way.ts'
export { keptOps, madeBy, needsOf, onlyRefers } from './kept-ops.ts'
export { leftEnds } from './left-ends.ts'
export { merge3 } from './merger.ts'
export { provenanceOf, writtenKeys } from './provenance.ts'
export { sameCopies } from './same-copies.ts'
export { sameCuts } from './same-cuts.ts'
export { slidPieces } from './slid-pieces.ts'
export { splitRefs, targetRef } from './references.ts'
export {
  TYPE_RANK,
  copyOps,
  createOpOf,
  createOpsOf,
  inCreationOrder,
  inverseOps,
  moveOpOf,
  recreateOps,
} from './recreate.ts'
