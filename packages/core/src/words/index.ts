// Changes of the document and names in English, and the rules of take lanes that they need.
export { describeChanges, limitLines, summarizeChanges } from './change-lines.ts'
export { flashTargets } from './flash-targets.ts'
export type { FlashTarget } from './flash-targets.ts'
export { gistOf } from './line-list.ts'
export type { ChangeLine, NoteCount, NoteVerb } from './line-list.ts'
export { conflictLabel, nodePath } from './node-paths.ts'
export { noteLine } from './note-tallies.ts'
export {
  SAME_BEAT,
  clipSpan,
  isArrangementClip,
  laneLosers,
  laneOf,
  laneWinners,
  spansOverlap,
  inTakeLane,
  takeLaneIds,
  takeLaneMove,
} from './take-lanes.ts'
export { findTakeLaneMoves } from './take-lane-moves.ts'
export type { Span } from './take-lanes.ts'
export { targetOwner } from './target-labels.ts'
export { reportedChanges } from './unreported.ts'
