import { test } from 'node:test'
import { liveThrough } from '../world/random-life.ts'

// Seeds that once showed a fault stay here under its name; long runs are `npm run soak`.
const SEEDS = Array.from({ length: 40 }, (_, i) => i + 1)

test('people who edit while their lines break end with one document', () => {
  for (const seed of SEEDS) {
    try {
      liveThrough({ seed, peer: { merge: false } })
    } catch (error) {
      throw new Error(`seed ${seed}`, { cause: error })
    }
  }
})
