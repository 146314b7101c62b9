// Live's device presets as text: their files, templates that any computer can fill, and the chains and
// devices of racks.
export { contentKey } from './content-key.ts'
export * from './device-cuts.ts'
export * from './file-refs.ts'
export * from './known-ids.ts'
export { maxPatchOf, presetBeyond, presetOwnDevice } from './preset-devices.ts'
export * from './rack-file.ts'
export * from './templates.ts'
export type * from './types.ts'
export * from './spans.ts'
