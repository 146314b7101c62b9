// What a plug-in hears, worked out from the document alone, and the program that renders it.
export * from './base/digests.ts'
export { clamp, clampTempo, isFiniteNumber, numberOr, round6 } from './base/numbers.ts'
export type * from './chains/types.ts'
export type * from './curves/types.ts'
export type * from './notes/types.ts'
export * from './program/index.ts'
export type * from './steps/types.ts'
export type * from './tempo/types.ts'
