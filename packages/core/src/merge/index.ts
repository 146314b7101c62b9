// Work done offline, merged into the session; and what undo, held work and decisions need of it.
export type { Conflict, MergeAuthor, MergeSettings, Provenance, Same } from './types.ts'
export { conflictId } from './conflict-records.ts'
export {
  copiedClips,
  copiesIn,
  editInCopy,
  editsOf,
  envelopeInCopy,
  isClipLabel,
  isClipSetting,
  settingsFor,
  settingsInCopy,
} from './copied-clips.ts'
export type { CopiedClip } from './copied-clips.ts'
export { cutOps, partOf, partsBeside } from './clip-part.ts'
export { cutClips, withoutCopies, zeroOf } from './cut-clips.ts'
export type { Cut } from './cut-clips.ts'
export { movedPoint, movedPoints } from './followed-lanes.ts'
export { aligned, withOps } from './aligned.ts'
export { arrangedClips } from './arranged-clips.ts'
export { cutByTime, partsInTime, stepsAt, timeMovedSince } from './followed-time.ts'
export type { TimePart, TimeStep } from './followed-time.ts'
export type { MovedToLane } from './giving-way.ts'
export { givingWay } from './giving-way.ts'
export { keptOps, madeBy, needsOf, onlyRefers } from './kept-ops.ts'
export { merge3 } from './merger.ts'
export { NODE_KEY, provenanceOf, writtenKeys } from './provenance.ts'
export { keepReplaced } from './replaced-clips.ts'
export { sameCopies } from './same-copies.ts'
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
