import { test } from 'node:test'
import { runRandomBand } from '../world/index.ts'

// `npm run soak -- --only evening` runs thousands.
const ONLINE = [
  'mixing',
  'structure',
  'clips',
  'automation',
  'contents',
  'playing',
  'hang',
  'dialog',
  'refuse',
]

for (const seed of [217, 253, 311]) {
  test(`people who edit at random end with equal, quiet Sets (seed ${seed})`, () =>
    runRandomBand({ seed, only: ONLINE }))
}
