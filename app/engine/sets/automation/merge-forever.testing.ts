// A program that merges into a Set file again and again, for a test to kill at any moment.
import { utimesSync } from 'node:fs'
import { dirname } from 'node:path'
import { thisComputer } from '../../live/index.ts'
import { AlsFileIO } from './als-file-io.ts'
import { liveOfSmallSet } from './small-set.testing.ts'

const path = process.argv[2]!
const nothing = (): void => {}
const live = { ...liveOfSmallSet(), isReady: true, lastChangeAt: 0, expectSetPath: nothing }
const io = new AlsFileIO(
  path,
  { ...live, hold: () => nothing, on: () => nothing },
  { computer: thisComputer({ dataDir: dirname(path) }), openInLive: async () => {}, settleMs: 1 },
)
let saved = nothing
await io.start(() => saved())
for (let round = 1; ; round++) {
  await new Promise<void>((resolve) => {
    saved = resolve
    utimesSync(path, round, round)
  })
  await io.read()
  const points = Array.from({ length: 2000 }, (_, time) => [time, round])
  await io.write(
    new Map([['retA', [{ parent: 'retA', target: 'mixer:volume', kind: 'float', points }]]]),
  )
  process.send!(round)
}
