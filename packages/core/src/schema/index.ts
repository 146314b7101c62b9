// What a session may hold: the node types, their keys, and the checks of every value.
export type { FileRef, NodeType, ValueSpec } from './types.ts'
export * from './automation-checks.ts'
export * from './clip-checks.ts'
export { CLIP_GROOVE_ID_KEY, CLIP_SETTINGS, LOOP_ENDS } from './clip-keys.ts'
export * from './conflict-checks.ts'
export { CONFLICT_MAX_BYTES } from './conflict-keys.ts'
export * from './device-checks.ts'
export {
  PLUGIN_KNOB_PREFIX,
  isChainZoneKey,
  isMaxMapKey,
  isNestedChainKey,
  isNestedMaxMapKey,
  isPluginKnobKey,
} from './device-families.ts'
export * from './device-settings.ts'
export * from './device-sources.ts'
export { MAX_PRESET_FILES, SHA256_RE, isFileRef, storePlaceOk } from './file-refs.ts'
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
export { OVERRIDE_PREFIX, SEND_PREFIX, isOverrideKey } from './overrides.ts'
export { MAX_PASSAGES, PASSAGE_PREFIX, parsePassageSuffix, passageKey } from './passages.ts'
export * from './plugin-content.ts'
export { NODE_TYPES, SCHEMA, isNodeType, specFor } from './schema.ts'
export {
  DEFAULT_GROOVE_ID_KEY,
  DEFAULT_GROOVE_KEY,
  SET_NAME_KEY,
  SET_NAME_MAX,
  SET_NAME_TITLE_KEY,
  SONG_DOC_KEYS,
  SONG_GROOVE_DEFAULT,
  SONG_SET_NAME,
} from './song-keys.ts'
export * from './track-checks.ts'
export { NAME_OWN, ROUTING_KEYS, SEND_SWITCH_PREFIX } from './track-keys.ts'
export { validateProps, validateValue } from './validate.ts'
export * from './value-names.ts'
