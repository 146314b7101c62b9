// What tests of every package share: a clock that jumps and chance that repeats.
export * from './manual-clock.ts'
export * from './random.ts'
