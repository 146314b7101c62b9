// Long random runs, with the code that the test suite uses underneath.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { setImmediate } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import { checkMerge } from '../../packages/core/src/merge/random-merge.testing.ts'
import { followRandomSet } from '../planner/random-sets.ts'
import { runHostsInTurn } from '../service/year/hosts-in-turn.ts'
import { runRandomYear } from '../service/year/random-year.ts'
import { runStudioEvening } from '../studio/evening.ts'
import { runSocketSession } from '../sync/socket-session.ts'
import {
  macsIn,
  runRandomArranging,
  runRandomBand,
  runRandomCrossings,
  runRandomJam,
  runRandomRacks,
  runRandomRecordedJam,
  runRandomReopenings,
  runRandomReturns,
  runRandomSession,
  runRandomSounds,
  runRandomTurns,
  runRandomUndo,
  runRandomUnlike,
} from '../world/index.ts'

const SIMULATIONS: Record<string, (seed: number) => unknown> = {
  sync: (seed) => runRandomSession({ seed, peer: { merge: true } }),
  'sync-without-merge': (seed) => runRandomSession({ seed, peer: { merge: false } }),
  merge: checkMerge,
  planner: followRandomSet,
  turns: runRandomTurns,
  returns: (seed) => runRandomReturns(seed, macsIn(seed)),
  reopenings: (seed) => runRandomReopenings(seed),
  undo: (seed) => runRandomUndo(seed, macsIn(seed)),
  unlike: (seed) => runRandomUnlike(seed, macsIn(seed).length > 0),
  jam: async (seed) => {
    await runRandomJam(seed, macsIn(seed))
    await runRandomRecordedJam(seed, macsIn(seed))
  },
  sounds: (seed) => runRandomSounds(seed, macsIn(seed)),
  arranging: (seed) => runRandomArranging(seed, macsIn(seed)),
  crossings: (seed) => runRandomCrossings(seed, macsIn(seed)),
  absences: (seed) => runRandomBand({ seed, everyWorker: true, away: true }),
  'idle-returns': (seed) =>
    runRandomBand({ seed, everyWorker: true, away: true, drives: seed % 2 === 0 }),
  drives: (seed) =>
    runRandomBand({ seed, everyWorker: true, drives: true, only: ['contents', 'clips'] }),
  'drives-and-absences': (seed) =>
    runRandomBand({
      seed,
      everyWorker: true,
      drives: true,
      away: true,
      only: ['contents', 'clips'],
    }),
  racks: (seed) => runRandomRacks({ seed, away: seed % 2 === 0, watchdog: seed % 4 > 1 }),
  'lost-samples': (seed) =>
    runRandomBand({
      seed,
      everyWorker: true,
      drives: seed % 2 === 0,
      away: seed % 3 === 0,
      files: true,
      only: ['contents', 'clips', 'files'],
    }),
  settings: (seed) => runRandomBand({ seed, settings: true }),
  late: (seed) =>
    runRandomBand({ seed, late: true, only: ['clips', 'automation'], away: seed % 2 === 0 }),
  // Half of them without the watchdog, which hides what the others did wrong.
  troubles: (seed) => runRandomBand({ seed, everyWorker: seed % 2 === 0, troubles: true }),
  'by-hand': (seed) => runRandomBand({ seed, everyWorker: seed % 2 === 0, byHand: true }),
  laptops: (seed) => runRandomBand({ seed, everyWorker: true, laptops: true }),
  async year(seed) {
    await runRandomYear(seed, macsIn(seed))
    await runHostsInTurn(seed, macsIn(seed))
  },
  everyday: (seed) =>
    runRandomBand({
      seed,
      everyWorker: true,
      everyday: true,
      away: seed % 2 === 0,
      macs: macsIn(seed),
    }),
  evening: (seed) => runRandomBand({ seed, everyWorker: true, macs: macsIn(seed) }),
}

const HELP = `Long random runs.

  npm run soak -- --seeds 5000 [--from 1] [--only evening] [--jobs 4]    on a simulated clock
  npm run soak -- --seeds 0 --real 60                                    over real sockets, for 60 s
  npm run soak -- --studio both|plain|private [--minutes 20] [--from 1]  built apps in real processes;
    on Windows, --held 2000 has a virus scanner hold each new file for up to 2 s

--only takes one or more of: ${Object.keys(SIMULATIONS).join(', ')}
`

const { values } = parseArgs({
  options: {
    seeds: { type: 'string', default: '500' },
    from: { type: 'string', default: '1' },
    only: { type: 'string', default: Object.keys(SIMULATIONS).join() },
    jobs: { type: 'string', default: '1' },
    studio: { type: 'string' },
    minutes: { type: 'string', default: '20' },
    held: { type: 'string', default: '0' },
    real: { type: 'string', default: '0' },
    help: { type: 'boolean', short: 'h' },
  },
})
if (values.help) {
  console.log(HELP)
  process.exit()
}
const from = Number(values.from)
const seeds = Number(values.seeds)
const jobs = Number(values.jobs)
const kinds = values.only.split(',')
const TELL_MS = 30_000

async function runHere(): Promise<boolean> {
  if (seeds === 0) return true
  const last = from + seeds - 1
  console.log(`Running seeds ${from} to ${last} of: ${kinds.join(', ')}`)
  let failed = 0
  let current = ''
  const telling = setInterval(() => console.log(`${current}: ${failed} failed so far`), TELL_MS)
  for (let seed = from; seed <= last; seed++) {
    for (const name of kinds) {
      current = `${name}, seed ${seed}`
      try {
        await SIMULATIONS[name]!(seed)
      } catch (error) {
        failed++
        console.error(`${current}:`, error)
      }
      // Some runs never leave the event loop's turn, in which no timer fires.
      await setImmediate()
    }
  }
  clearInterval(telling)
  console.log(`seeds ${from} to ${last}: ${failed} failed`)
  return failed === 0
}

async function runInChildren(): Promise<boolean> {
  const share = Math.ceil(seeds / jobs)
  const children = Array.from({ length: jobs }, (_, job) => {
    const count = Math.max(0, Math.min(share, seeds - job * share))
    const args = [`--from=${from + job * share}`, `--seeds=${count}`, `--only=${values.only}`]
    return once(fork(import.meta.filename, args), 'exit')
  })
  return (await Promise.all(children)).every(([code]) => code === 0)
}

async function runInStudio(): Promise<boolean> {
  const ways = (['plain', 'private'] as const).filter((way) =>
    [way, 'both'].includes(values.studio!),
  )
  if (ways.length === 0) throw new Error('--studio is plain, private or both')
  const [minutes, heldMs] = [Number(values.minutes), Number(values.held)]
  const ends = await Promise.allSettled(
    ways.map((hosting, i) => runStudioEvening({ minutes, seed: from + i, hosting, heldMs })),
  )
  for (const end of ends) if (end.status === 'rejected') console.error(end.reason)
  return ends.every(({ status }) => status === 'fulfilled')
}

const unknown = kinds.find((name) => !SIMULATIONS[name])
if (unknown !== undefined) {
  console.error(`There is no “${unknown}” to run, only: ${Object.keys(SIMULATIONS).join(', ')}`)
  process.exit(1)
}
const passed = await (values.studio ? runInStudio() : jobs > 1 ? runInChildren() : runHere())
const realSeconds = Number(values.real)
if (realSeconds > 0) {
  console.log(`Running a session over real sockets for ${realSeconds} s, seed ${from}`)
  await runSocketSession(realSeconds * 1000, from)
}
process.exitCode = passed ? 0 : 1
