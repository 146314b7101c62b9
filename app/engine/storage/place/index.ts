// Where the folder of the shared files lies, and why it can't be used.
export { driveOf } from './drives.ts'
export { goneCode } from './error-codes.ts'
export {
  PlaceGoneError,
  missingRefusal,
  missingTitle,
  missingTrouble,
  missingWaitText,
} from './place-missing.ts'
export type { MissingWhy, PlaceMissing, PlaceState } from './place-missing.ts'
export { CachePlace } from './cache-place.ts'
export { driveKindOf, driveQuestion, onLetter, onOtherVolumes } from './drive-kind.ts'
export * from './marker.ts'
export * from './probe-files.ts'
export { readPlace } from './read-place.ts'
export * from './subst.ts'
