// Live's device presets as text: their files, templates that any computer can fill, and the chains and
// devices of racks.
export { contentKey } from './content-key.ts'
export { isOwnPlugin, presetBytes, presetXml, readPreset, stripMaxDevices } from './device-cuts.ts'
export {
  BY_PATH,
  IN_PACK,
  extensionOf,
  fieldOf,
  fileStem,
  isAbsolutePath,
  isAudioName,
  isInUse,
  isPackSample,
  isPatchName,
  isPlaceholder,
  isSharedPatch,
  isUnresolvedSample,
  isUserSample,
  lastSegment,
  packRefOf,
  packSampleOf,
  placeholderSha,
  sampleKey,
  scanFileRefs,
  staysInside,
  unescapeXmlValue,
} from './file-refs.ts'
export * from './known-ids.ts'
export { presetBeyond } from './preset-devices.ts'
export * from './plugin-states.ts'
export * from './rack-changes.ts'
export * from './rack-file.ts'
export * from './templates.ts'
export type * from './types.ts'
export * from './spans.ts'
