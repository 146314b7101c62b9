// Long random runs of whole sessions, with the code that the test suite uses underneath:
//   npm run soak -- --seeds 5000 [--from 1]     in one process, on a simulated clock
//   npm run soak -- --seeds 0 --real 60          over real sockets, for 60 s
import { parseArgs } from 'node:util'
import { checkMerge } from '../../packages/core/src/merge/random-merge.testing.ts'
import { followRandomSet } from '../planner/random-sets.ts'
import { runSocketSession } from '../sync/socket-session.ts'
import { runRandomSession } from '../world/index.ts'

const { values } = parseArgs({
  options: {
    seeds: { type: 'string', default: '500' },
    from: { type: 'string', default: '1' },
    real: { type: 'string', default: '0' },
  },
})
const from = Number(values.from)
const seeds = Number(values.seeds)
let failed = 0
for (let seed = from; seed < from + seeds; seed++) {
  for (const merge of [true, false]) {
    try {
      runRandomSession({ seed, peer: { merge } })
    } catch (error) {
      failed++
      console.error(`seed ${seed}${merge ? '' : ' without merging'}:`, error)
    }
  }
  try {
    checkMerge(seed)
  } catch (error) {
    failed++
    console.error(`the merge of seed ${seed}:`, error)
  }
  try {
    await followRandomSet(seed)
  } catch (error) {
    failed++
    console.error(`the plans of seed ${seed}:`, error)
  }
  if ((seed - from + 1) % 100 === 0) console.log(`${seed - from + 1} seeds, ${failed} failed`)
}
if (Number(values.real) > 0) await runSocketSession(Number(values.real) * 1000, from)
process.exitCode = failed > 0 ? 1 : 0
