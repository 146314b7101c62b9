import { test } from 'node:test'
import { runRandomSession } from '../world/index.ts'

// Long runs are `npm run soak`; a seed that showed a fault there comes here under the fault's name.
const SEEDS = Array.from({ length: 30 }, (_, i) => i + 1)

for (const merge of [true, false]) {
  const how = merge ? 'merging what they did offline' : 'sending what they did offline as it is'
  test(`people who edit while their connections break end with one document, ${how}`, () => {
    for (const seed of SEEDS) {
      try {
        runRandomSession({ seed, peer: { merge } })
      } catch (error) {
        throw new Error(`seed ${seed}`, { cause: error })
      }
    }
  })
}
