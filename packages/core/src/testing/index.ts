// Shared test helpers: a simulated clock, seeded randomness, and random documents and operations.
export * from './checked-doc.ts'
export { eventually } from './eventually.ts'
export { ManualClock } from './manual-clock.ts'
export * from './random-ops.ts'
export { randomId, randomPoints, randomValue } from './random-values.ts'
export { deviceProps, randomSong } from './random-song.ts'
export * from './random.ts'
