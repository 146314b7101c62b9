// What tests of every package share: a clock that jumps, chance that repeats, and documents that are
// made and changed by it.
export * from './checked-doc.ts'
export * from './manual-clock.ts'
export * from './random-ops.ts'
export * from './random-values.ts'
export { deviceProps, randomSong } from './random-song.ts'
export * from './random.ts'
