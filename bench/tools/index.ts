// What the benches share.
export {
  collectGarbage,
  durations,
  fastest,
  inFolder,
  inMemoryFolder,
  median,
  percentile,
  timed,
  timedAsync,
  withLongestPause,
} from './measure.ts'
export { countWritten } from './written-bytes.ts'
export { MISSED, amount, report } from './report.ts'
