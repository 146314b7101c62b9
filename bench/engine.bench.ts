// The engine as a program: how soon it is there, what it costs while nothing happens, what a publish
// costs, and whether hosting again and again leaves anything behind.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import type { AppState } from '../app/engine/service/index.ts'
import { buildApp } from '../scripts/build.ts'
import { ENGINE_MAIN, ForkedEngine, hostOnFreePort } from '../test/service/forked-engine.ts'
import { MeasuredEngine, startLiveIn } from './engine/measured-engine.ts'
import { amount, durations, inFolder, median, report, timedAsync } from './tools/index.ts'

const STARTS = 3
const ROUNDS = 200
const PUBLISHES = 200

/** The first start may have to fill the compile cache. */
async function starting(what: string, home: string, program: string): Promise<void> {
  // The clock runs from before the fork until the first state arrives; stopping the engine is left
  // out. With three starts, the median keeps one slow start from deciding the result.
  const times: number[] = []
  for (let start = 0; start < STARTS; start++) {
    const from = performance.now()
    const engine = new ForkedEngine({ home, program })
    await engine.until((state) => state)
    times.push(performance.now() - from)
    await engine.stop()
  }
  // `fork` puts its first argument where a script's path would be, so this runs Node with `-e` and
  // an empty program. The empty execArgv keeps flags of this process from being handed on.
  const bare = await timedAsync(() => once(fork('-e', [''], { execArgv: [] }), 'exit'))
  report(`from fork to the first state, ${what}`, median(times), 'ms', {
    atMost: 1000,
    beside: `a bare Node: ${amount(bare)}`,
  })
}

/**
 * Starts a virtual Live and then an engine on the same home, and hands over the engine once the
 * two are connected. Both are stopped even if `use` throws, the engine first.
 */
async function withEngine(home: string, use: (engine: MeasuredEngine) => Promise<void>) {
  const live = await startLiveIn(home, { demo: true })
  const engine = new MeasuredEngine(home)
  try {
    await engine.until((state) => state.live.status === 'connected')
    await use(engine)
  } finally {
    await engine.stop()
    await live.stop()
  }
}

async function idle(what: string, engine: MeasuredEngine): Promise<void> {
  const { percent, megabytes } = await engine.idle()
  report(`idle, ${what}`, percent, '% of a core', { atMost: 1 })
  report(`idle, ${what}`, megabytes, 'MB', { atMost: 250 })
}

async function hosting(engine: MeasuredEngine, other: MeasuredEngine): Promise<void> {
  await hostOnFreePort(engine)
  const from = performance.now()
  await engine.call('session.host')
  // The callback returns the whole state once the link is there, and `until` passes that value on.
  const state = await engine.until((shown) => shown.session?.invite.edit !== undefined && shown)
  report('from session.host to a link', performance.now() - from, 'ms', { atMost: 1000 })
  // The state came as a message from another process, so filling it up in `publishing` changes
  // nothing in the engine.
  publishing(state)
  // Each measurement rests for 25 seconds and then samples for 10. Side by side the two take about
  // 35 seconds and not 70.
  await Promise.all([idle('without a session', other), idle('hosting', engine)])

  // A session is already open when the loop begins, so each round leaves first and then hosts
  // again. The last round doesn't host, which ends the loop with no session open.
  for (let round = 1; round <= ROUNDS; round++) {
    await engine.call('session.leave')
    // There is no limit here. What matters is whether the heap or the open handles grow from 20 to
    // 100 to 200 rounds.
    if ([20, 100, ROUNDS].includes(round)) {
      const { heap, handles } = await engine.order('retained')
      report(`hosted and left ${round} times`, heap / 1e6, 'MB of heap', {
        beside: `${handles} open handles`,
      })
    }
    if (round < ROUNDS) await engine.call('session.host')
  }
}

/** Nothing in the state grows with the Set: its lists are bounded, and are full here. */
function publishing(state: AppState): void {
  const { session } = state
  if (!session) return
  const actor = { name: 'Ann', color: '#4dabf7', me: false }
  const text = 'changed the volume of “Lead vocals, double” to -3.5 dB'
  // Each entry gets its own copy of the actor. `structuredClone` copies an object that is shared
  // within its input just once, so a shared actor would make the state cheaper to clone.
  session.activity = Array.from({ length: 200 }, (_, n) => ({
    id: `a${n}`,
    at: n,
    kind: 'edit',
    actor: { ...actor },
    text,
    more: [text],
  }))
  session.transfers = Array.from({ length: 30 }, (_, n) => ({
    id: text + n,
    name: text,
    direction: 'up',
    state: 'done',
    bytes: n,
    total: n,
    at: n,
  }))
  // The median of 200 copies, so that a few slow ones, such as during a garbage collection, don't
  // count.
  const published = median(durations(PUBLISHES, () => JSON.stringify(structuredClone(state))))
  const bare = median(durations(PUBLISHES, () => JSON.stringify(state)))
  report('copying and serialising the largest state', published, 'ms', {
    atMost: 2,
    beside: `serialising alone: ${amount(bare)}`,
  })
}

await inFolder(async (folder) => {
  await starting('run from its sources', join(folder, 'sources'), ENGINE_MAIN)
  await buildApp(join(folder, 'dist'))
  await starting('built', join(folder, 'built'), join(folder, 'dist', 'app', 'engine.mjs'))
  // The second engine starts inside the first one's `use`, so both are connected before hosting
  // begins, and the second is stopped before the first.
  await withEngine(join(folder, 'host'), (engine) =>
    withEngine(join(folder, 'other'), (other) => hosting(engine, other)),
  )
})
