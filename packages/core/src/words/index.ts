// Changes of the document and names in English, and the rules of take lanes that they need.
export { automationLine } from './automation-lines.ts'
export { RESOLUTIONS, describeChanges, limitLines, summarizeChanges } from './change-lines.ts'
export { fadesLine } from './clip-lines.ts'
export { describeDeviceKey } from './device-lines.ts'
export {
  DEVICE_SETTING_LABELS,
  IMPULSE_BUTTONS,
  MACRO_SETTINGS,
  MELD_TARGETS,
  ROUTING_SOURCES,
  WAVETABLE_TARGETS,
  ZONE_LABELS,
} from './device-settings.ts'
export { MAX_PARAMS_PER_DEVICE, MIXER_KEYS, flashTargets } from './flash-targets.ts'
export type { FlashTarget } from './flash-targets.ts'
export {
  CLIP_SETTING_LABELS,
  KEY_NAMES,
  conflictLabel,
  keyLabel,
  routingLabel,
} from './key-labels.ts'
export { gistOf } from './line-list.ts'
export type { ChangeLine, NoteCount, NoteVerb } from './line-list.ts'
export { label, nodePath, place, quoted } from './node-labels.ts'
export { noteLine } from './note-tallies.ts'
export { NOTE_TOOL_NAMES, noteToolLabel } from './note-tool-labels.ts'
export { NOTE_NAMES, fmt } from './phrases.ts'
export { GROOVE_SETTING_LABELS, overrideLine, setLine } from './property-lines.ts'
export {
  INNER_DEVICES,
  chainLabel,
  chainPlace,
  maxMapLabel,
  nestedKnobLabel,
  nestedLabel,
  nestedMaxMapLabel,
} from './rack-labels.ts'
export { settingLabel, words } from './setting-label.ts'
export { LAUNCH_QUANTIZATIONS, describeSongKey } from './song-lines.ts'
export {
  clipSpan,
  isArrangementClip,
  laneLosers,
  laneOf,
  laneWinners,
  spansOverlap,
  takeLaneIds,
  takeLaneMove,
} from './take-lanes.ts'
export type { Span } from './take-lanes.ts'
export {
  CLIP_TARGETS,
  MIXER_TARGETS,
  automationTargetLabel,
  chainTargetLabel,
  envelopeName,
  laneName,
  nestedTargetLabel,
  pathName,
  targetOwner,
} from './target-labels.ts'
export { describeTrackKey } from './track-lines.ts'
export { isReportedLate, reportedChanges } from './unreported.ts'
