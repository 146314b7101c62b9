// What a session may hold: the node types, their keys, and the checks of every value.
export type { FileRef, NodeType, ValueSpec } from './types.ts'
export * from './automation-checks.ts'
export { MAX_POINTS_BYTES } from './automation-keys.ts'
export * from './clip-checks.ts'
export {
  CLIP_GROOVE_ID_KEY,
  CLIP_SCALE,
  CLIP_SETTINGS,
  FOLLOW_ACTION,
  MIDI_CLIP_PROGRAM,
} from './clip-keys.ts'
export * from './conflict-checks.ts'
export { CONFLICT_MAX_BYTES } from './conflict-keys.ts'
export * from './device-checks.ts'
export {
  LONG_SETTING_MAX_BYTES,
  NESTED_MAX_MAP_PREFIX,
  PLUGIN_KNOB_PREFIX,
  SETTING_MAX_BYTES,
  isChainZoneKey,
  isMaxMapKey,
  isNestedChainKey,
  isNestedMaxMapKey,
  isPluginKnobKey,
} from './device-families.ts'
export * from './device-settings.ts'
export {
  MAX_PRESET_FILES,
  SHA256_RE,
  checkPresetFiles,
  isFileRef,
  storePlaceOk,
} from './file-refs.ts'
export * from './key-groups.ts'
export * from './limits.ts'
export * from './max-maps.ts'
export {
  NESTED_SOUND_KINDS,
  NESTED_SOUND_PREFIX,
  innerArrivesId,
  innerPluginId,
  isNestedSoundKey,
  nestedSoundKey,
  parseInnerId,
  parseNestedSoundKey,
} from './nested-sounds.ts'
export type { NestedSound, NestedSoundPart } from './nested-sounds.ts'
export * from './note-tools.ts'
export {
  OVERRIDE_MIXER,
  OVERRIDE_PREFIX,
  SEND_PREFIX,
  isOverridable,
  isOverrideKey,
} from './overrides.ts'
export { MAX_PASSAGES, PASSAGE_PREFIX, parsePassageSuffix, passageKey } from './passages.ts'
export * from './plugin-content.ts'
export { NODE_TYPES, SCHEMA, isNodeType, specFor } from './schema.ts'
export {
  CHORD_RANGES,
  TUNING_FILE_MAX,
  TUNING_NOTES_MAX,
  checkSetName,
  checkTuning,
} from './song-checks.ts'
export {
  DEFAULT_GROOVE_ID_KEY,
  DEFAULT_GROOVE_KEY,
  GROOVE_SETTINGS,
  SET_NAME_KEY,
  SET_NAME_MAX,
  SET_NAME_TITLE_KEY,
  SONG_DOC_KEYS,
  SONG_GROOVE_DEFAULT,
  SONG_QUANTIZE,
  SONG_SET_EXTRA,
  SONG_SET_NAME,
} from './song-keys.ts'
export { BEATS_MAX, INFO_TEXT_MAX, MAX_JSON_BYTES } from './specs.ts'
export * from './track-checks.ts'
export {
  LINK_NAME_MAX,
  NAME_OWN,
  PAN_PROPS,
  ROUTING_KEYS,
  ROUTING_PROPS,
  TRACK_DELAY,
  SEND_SWITCH_PREFIX,
} from './track-keys.ts'
export { validateProps, validateValue } from './validate.ts'
export * from './value-names.ts'
