// The core's building blocks: ids and hashes, order keys, JSON values, automation points and targets,
// events, log lines, retries and time.
export * from './backoff.ts'
export * from './base64url.ts'
export * from './clock.ts'
export * from './emitter.ts'
export * from './error-code.ts'
export * from './hash.ts'
export * from './ids.ts'
export * from './json.ts'
export * from './logger.ts'
export { compareOrdered, isValidOrderKey, keyBetween, keysBetween } from './order-keys.ts'
export * from './pauses.ts'
export { PiecewiseList, inPieces } from './piecewise-list.ts'
export type { Pieces } from './piecewise-list.ts'
export * from './points.ts'
export {
  CHAIN_TARGET_MARK,
  CLIP_ENVELOPE_NAMES,
  MODULATION_SUFFIX,
  NESTED_TARGET_MARK,
  chainTarget,
  envelopeBaseTarget,
  isMidiCtrlTarget,
  isModulationTarget,
  isNativeEnvelope,
  nestedTarget,
  targetReferences,
} from './targets.ts'
export * from './queue.ts'
export * from './timer-scope.ts'
export * from './token-bucket.ts'
export * from './fields.ts'
export * from './numbers.ts'
export * from './steps.ts'
export * from './text.ts'
export * from './while-held.ts'
export { dropOldest, keepLatest } from './drop-oldest.ts'
export { byteRange } from './byte-range.ts'
