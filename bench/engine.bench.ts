// The engine as a program: how soon it is there, what it costs while nothing happens, what a publish
// costs, and whether hosting again and again leaves anything behind.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { defaultDiscoveryFile } from '../app/engine/live/index.ts'
import type { AppState } from '../app/engine/service/index.ts'
import { startLive } from '../stand-ins/live/index.ts'
import { ForkedEngine, hostOnFreePort } from '../test/service/forked-engine.ts'
import type { Usage } from './measured-engine.ts'

const PROGRAM = fileURLToPath(new URL('measured-engine.ts', import.meta.url))
const IDLE_MS = 10_000
const ROUNDS = 200
const PUBLISHES = 200

const ms = (from: number): string => `${(performance.now() - from).toFixed(0)} ms`
const mb = (bytes: number): string => `${(bytes / 1e6).toFixed(1)} MB`

export default async function engine(): Promise<void> {
  const home = mkdtempSync(join(tmpdir(), 'vantoro-bench-'))
  const live = await startLive({
    demo: true,
    discoveryFile: defaultDiscoveryFile(home),
    installDir: join(home, 'Live'),
  })
  try {
    // Once for the compile cache.
    const first = new ForkedEngine({ home, program: PROGRAM })
    await first.until((state) => state)
    await first.stop()

    let from = performance.now()
    await once(fork('-e', [''], { execArgv: [] }), 'exit')
    const bare = ms(from)
    from = performance.now()
    const forked = new ForkedEngine({ home, program: PROGRAM })
    try {
      await forked.until((state) => state)
      console.log(`from fork to the first state: ${ms(from)} (a bare Node: ${bare})`)
      await measure(forked)
    } finally {
      await forked.stop()
    }
  } finally {
    await live.stop()
    rmSync(home, { recursive: true, force: true })
  }
}

async function measure(forked: ForkedEngine): Promise<void> {
  await forked.until(({ live }) => live.status === 'connected')
  await hostOnFreePort(forked)
  await idle('without a session', forked)

  const from = performance.now()
  await forked.call('session.host')
  const state = await forked.until((shown) => shown.session?.invite.edit !== undefined && shown)
  console.log(`from session.host to a link: ${ms(from)}`)
  await idle('hosting', forked)
  publishing(state)

  for (let round = 1; round <= ROUNDS; round++) {
    await forked.call('session.leave')
    if ([20, 100, ROUNDS].includes(round)) {
      const { heap, handles } = await usage(forked, true)
      console.log(`hosted and left ${round} times: ${mb(heap)} of heap, ${handles} open handles`)
    }
    if (round < ROUNDS) await forked.call('session.host')
  }
}

async function usage({ process }: ForkedEngine, collect = false): Promise<Usage> {
  process.send({ t: 'usage', collect })
  for (;;) {
    const [message] = (await once(process, 'message')) as [Partial<Usage>]
    if (message.t === 'usage') return message as Usage
  }
}

async function idle(what: string, forked: ForkedEngine): Promise<void> {
  // What the start set going has to end first.
  await delay(IDLE_MS)
  const before = await usage(forked)
  await delay(IDLE_MS)
  const { cpuMs, rss } = await usage(forked)
  console.log(
    `idle, ${what}: ${((100 * (cpuMs - before.cpuMs)) / IDLE_MS).toFixed(2)}% of a core, ${mb(rss)}`,
  )
}

/** Nothing in the state grows with the Set: its lists are bounded, and are full here. */
function publishing(state: AppState): void {
  const { session } = state
  if (!session) return
  const actor = { name: 'Ann', color: '#4dabf7', me: false }
  const text = 'changed the volume of “Lead vocals, double” to -3.5 dB'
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
  const each = (work: () => unknown): string => {
    const from = performance.now()
    for (let n = 0; n < PUBLISHES; n++) work()
    return `${((performance.now() - from) / PUBLISHES).toFixed(2)} ms`
  }
  const [published, bare] = [
    each(() => JSON.stringify(structuredClone(state))),
    each(() => JSON.stringify(state)),
  ]
  console.log(
    `copying and serialising the largest state: ${published} (serialising alone: ${bare})`,
  )
}
