/*
 * Runs `checkMerge` on seeds 1 to 200; a failure is rethrown naming its seed, which reproduces it.
 */
import { test } from 'node:test'
import { checkMerge } from './random-merge.testing.ts'

test('random merges lose nothing and leave a consistent document', () => {
  for (let seed = 1; seed <= 200; seed++) {
    try {
      checkMerge(seed)
    } catch (error) {
      throw new Error(`seed ${seed}`, { cause: error })
    }
  }
})
