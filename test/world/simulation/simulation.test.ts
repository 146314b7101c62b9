import assert from 'node:assert/strict'
import { readFileSync, statSync } from 'node:fs'
import { test } from 'node:test'
import { pause } from '@vantoro/core'
import { LiveBridge, machineId } from '../../../app/engine/live/index.ts'
import { RelayApi, ensureRelay, probeRelay } from '../../../app/engine/storage/index.ts'
import { randomEdit } from '../../../stand-ins/live/testing/random-edits.ts'
import { assertSame } from '../world.ts'
import { simulation } from './index.ts'
import type { Link } from './index.ts'
import { SmallEngine } from './small-engine.testing.ts'

const HOUR = 3_600_000

const TROUBLES: ((link: Link) => void)[] = [
  (link) => link.cut(),
  (link) => link.freeze(),
  (link) => link.drop(),
]

/** Three people edit, share files and lose their lines for an hour. Gives all that was logged. */
async function anHour(seed: number): Promise<string[]> {
  const live = { demo: true }
  const sim = await simulation(null, {
    seed,
    computers: { ann: { live }, ben: { live }, cat: { live } },
  })
  const { clock, random, relay } = sim
  try {
    sim.cat.network.bytesPerSecond = 100_000
    const session = relay.createSession()
    const engines = sim.computers.map((computer) => new SmallEngine(sim, computer, session))
    for (const engine of engines) await clock.finish(engine.start())

    const shared: Promise<[sha256: string, content: Buffer]>[] = []
    const work = async (engine: SmallEngine): Promise<void> => {
      const { computer } = engine
      while (clock.monotonic() < HOUR) {
        await pause(clock, random.int(10_000))
        await (random.chance(0.1) ? computer.live.do.undo() : randomEdit(computer.live, random))
        if (random.chance(0.02)) {
          const content = Buffer.alloc(100 + random.int(1_000_000), computer.newId())
          const path = computer.writeFile(`take ${shared.length}.aif`, content, random.int(2000))
          shared.push(engine.share(path).then(({ sha256 }) => [sha256, content]))
        }
        if (random.chance(0.02)) {
          random.pick(TROUBLES)(computer.network)
          clock.after(random.int(120_000), () => computer.network.restore())
        }
      }
    }
    await clock.finish(Promise.all(engines.map(work)), '2 h')
    await clock.runAsync('5 min')

    const files = await clock.finish(Promise.all(shared))
    assert.ok(files.length > 20, `${files.length} files`)
    assertSame(session, ...engines.map(({ client }) => client))
    for (const { computer, shadow, fetched } of engines) {
      assert.equal(computer.live.set.song.props.tempo, session.doc.get('song')?.props.tempo)
      assert.deepEqual(shadow.orders.get('tracks'), computer.live.set.tree.order('tracks'))
      for (const [sha256, content] of files)
        assert.ok(content.equals(readFileSync(fetched.get(sha256)!)))
    }
    const folder = JSON.stringify(sim.folder).slice(1, -1)
    const trace = sim.logged.map((line) => JSON.stringify(line).replaceAll(folder, ''))
    // Real I/O that ends within one simulated instant may end in any order.
    return [...trace.toSorted(), session.doc.checksum()]
  } finally {
    await sim.close()
  }
}

test('an hour of three Lives, clients and file transfers is the same for the same seed', async () => {
  const seed = Number(process.env.SEED ?? 1)
  assert.deepEqual(await anHour(seed), await anHour(seed))
})

test('a track deleted just before a batch and restored by Undo during it stays in the mirror', async (t) => {
  const sim = await simulation(t, {
    computers: { ann: { live: { demo: true, slowApplyTicks: 10 } } },
  })
  const { clock, ann } = sim
  const engine = await clock.finish(new SmallEngine(sim, ann, sim.relay.createSession()).start())
  const track = ann.live.set.tree.order('tracks')[1]!
  void ann.live.do.erase({ id: track })
  const applied = engine.apply()
  await clock.until(() => !engine.shadow.has(track))
  void ann.live.do.undo()
  await clock.finish(applied)
  await clock.runAsync('1 s')
  assert.ok(ann.live.set.tree.has(track) && engine.shadow.has(track))
  assert.deepEqual(engine.shadow.orders.get('tracks'), ann.live.set.tree.order('tracks'))
})

test('requests wait, fail and time out on the simulated clock', async (t) => {
  const { clock, relay, ann } = await simulation(t)
  const api = new RelayApi(relay.url, { computer: ann })
  const attempt = async (): Promise<[outcome: string, ms: number]> => {
    const since = clock.monotonic()
    const outcome = await clock.finish(api.info().then(() => 'ok', String))
    return [outcome, clock.monotonic() - since]
  }
  ann.network.latency = [100, 100]
  assert.deepEqual(await attempt(), ['ok', 200])
  ann.network.freeze()
  assert.equal((await attempt())[1], 30_000)
  ann.network.cut()
  assert.deepEqual(await clock.finish(probeRelay(relay.url, { computer: ann })), {
    http: 'no-network',
  })
  ann.network.restore()
  await clock.finish(relay.stop())
  assert.match((await attempt())[0], /Cannot reach the session server/)
  await relay.start()
  assert.equal((await attempt())[0], 'ok')
})

test('a file takes the time that its line needs, and is dated by the clock', async (t) => {
  const sim = await simulation(t)
  const { clock, ann, ben } = sim
  const session = sim.relay.createSession()
  const [sender, receiver] = [
    new SmallEngine(sim, ann, session),
    new SmallEngine(sim, ben, session),
  ]
  ben.network.bytesPerSecond = 100_000
  const path = ann.writeFile('long.aif', Buffer.alloc(20_000_000, 'sound'))
  const ref = (await clock.finish(sender.files.share(path)))!
  const since = clock.monotonic()
  const fetched = await clock.finish(receiver.files.fetch(ref))
  assert.equal(Math.round((clock.monotonic() - since) / 1000), 200)
  assert.ok(Math.abs(statSync(fetched).mtimeMs - clock.now()) < 1)
})

test('one computer hosts a relay for another, and each has its own identity', async (t) => {
  const { clock, ann, ben } = await simulation(t)
  const { inviteUrl, createToken } = await clock.finish(
    ensureRelay('http://localhost:8787', {}, true, ann),
  )
  const api = new RelayApi(inviteUrl, { computer: ben })
  const { room, editorKey } = await clock.finish(api.createRoom('At Ann’s', createToken))
  assert.equal((await clock.finish(api.roomInfo(room.id, editorKey))).role, 'editor')
  assert.notEqual(await machineId(ann), await machineId(ben))
})

test('a bridge finds the Live that is started after a crash', async (t) => {
  const { clock, ann, defer } = await simulation(t)
  const bridge = new LiveBridge({ computer: ann })
  defer(() => bridge.close())
  const first = await clock.finish(bridge.connect())
  await clock.finish(ann.live.do.crash())
  await clock.until(() => !bridge.connected)
  assert.equal(ann.processExists(first.pid!), false)
  const again = bridge.connectWithRetry()
  await clock.runAsync('1 min')
  const { pid } = await ann.startLive()
  assert.equal((await clock.finish(again)).pid, pid)
})
