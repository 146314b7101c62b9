// Automation between two virtual Lives, over the real relay.
import assert from 'node:assert/strict'
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { pause } from '@vantoro/core'
import type { DocOp, Point } from '@vantoro/core'
import { backupRoot, setBackupDir } from '../../app/engine/sets/index.ts'
import type { AlsFileIO } from '../../app/engine/sets/index.ts'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { randomAutomation, simulation } from '../world/index.ts'
import { AutomationPeer } from './automation-peer.testing.ts'

const VOLUME = 'mixer:volume'
const LOOP = [0, 2, 0, 0, 1, 2, 0, 2]
const ramp = (length: number): Point[] => Array.from({ length }, (_, i) => [i / 4, (i % 8) / 8])

async function begin(t: TestContext, options: LiveOptions = {}, seed = 1) {
  const live = { demo: true, ...options }
  const sim = await simulation(t, { seed, computers: { ann: { live }, ben: { live } } })
  const { clock } = sim
  const session = sim.relay.createSession()
  const [ann, ben] = [
    new AutomationPeer(sim, sim.ann, session),
    new AutomationPeer(sim, sim.ben, session),
  ]
  const bensOwn = { id: ben.live.set.tree.order('tracks')[0]!, points: [[1, 0.25]] }
  for (const target of [VOLUME, 'mixer:pan'])
    await clock.finish(ben.live.do.draw({ ...bensOwn, target }))
  await clock.runAsync('1 s')
  for (const { live: own, setPath } of [ann, ben]) own.save(setPath)
  await clock.finish(ann.start('host'))
  await clock.finish(ben.start('join', ann))
  await clock.runAsync('1 s')

  const track = ann.live.set.tree.order('tracks')[0]!
  const draw = (peer: AutomationPeer, target: string, points: Point[] | null, owner = track) => {
    const lane = { id: peer.ids.toLive(owner), target: peer.ids.target(target, 'toLive') }
    return clock.finish(peer.live.do.draw({ ...lane, points }))
  }
  const inStep = async (within: string): Promise<void> => {
    await clock.runAsync(within)
    assert.deepEqual(ben.lanes(), ann.lanes())
  }
  return { sim, clock, session, ann, ben, track, draw, inStep }
}

/** The points of each splice that the helper in this Live is asked for from now on. */
function splicesAskedOf(t: TestContext, { bridge }: AutomationPeer): () => number[] {
  const { mock } = t.mock.method(bridge, 'request')
  return () =>
    mock.calls
      .flatMap(({ arguments: [{ ops }] }) => (ops ?? []) as { points?: Point[] }[])
      .flatMap(({ points }) => points?.length ?? [])
}

test("a host's lanes become the session's, and a joining peer's give way", async (t) => {
  const { ann, session, track, inStep } = await begin(t)
  await inStep('0 s')
  assert.deepEqual(ann.lanes()[`${track} ${VOLUME}`], {
    points: [
      [0, 1],
      [16, 0.5],
    ],
    loop: null,
  })
  assert.equal(session.doc.all().filter(({ type }) => type === 'lane').length, 4)
})

test('a long lane arrives in pieces, and of a bend in it only the changed points travel', async (t) => {
  const { ann, ben, draw, inStep } = await begin(t)
  const asked = splicesAskedOf(t, ben)
  const long = ramp(20_000)
  await draw(ann, 'mixer:pan', long)
  await inStep('1 s')
  assert.deepEqual(asked(), [8000, 8000, 4000])

  const sent: DocOp[] = []
  ben.client.on('batch', ({ ops }) => sent.push(...ops))
  const bend = [
    [100, -1, 0.2, 0.8, 0.4, 0.9],
    [100.25, 1],
  ]
  await draw(ann, 'mixer:pan', long.toSpliced(400, 2, ...bend))
  await inStep('250 ms')
  assert.deepEqual(
    sent.map((op) => op.op === 'splice' && op.points),
    [bend],
  )
  assert.deepEqual(asked().slice(3), [2])
})

test('two people draw in one lane at once: whoever reaches the relay first is heard in both Lives', async (t) => {
  const { ann, ben, track, inStep } = await begin(t)
  ann.computer.network.latency = [100, 100]
  const points = (extra: Point): Point[] => [[0, 1], extra, [16, 0.5]]
  void ann.live.do.draw({ id: track, target: VOLUME, points: points([4, 0.25]) })
  void ben.live.do.draw({ id: ben.ids.toLive(track), target: VOLUME, points: points([8, 0.75]) })
  await inStep('1 s')
  assert.deepEqual(ann.lanes()[`${track} ${VOLUME}`], { points: points([8, 0.75]), loop: null })
})

test("an Arrangement clip's envelope arrives with its loop", async (t) => {
  const { clock, ann, ben, track, draw, inStep } = await begin(t)
  const clip = ann.live.set.tree
    .children(track, 'clip')
    .find(({ props }) => props.view === 'arrangement')!
  const target = `${ann.live.set.tree.order(`devices:${track}`)[0]}:1`
  await draw(ann, target, ramp(3), clip.id)
  await clock.finish(ann.live.do.loopEnvelope({ id: clip.id, target, loop: LOOP }))
  await inStep('1 s')
  assert.deepEqual(ben.lanes()[`${clip.id} ${target}`], { points: ramp(3), loop: LOOP })
})

test("of a Session clip's envelope only the loop travels this way", async (t) => {
  const { clock, ann, ben, track, draw, inStep } = await begin(t)
  const clip = ann.live.set.tree
    .children(track, 'clip')
    .find(({ props }) => props.view === 'session')!
  for (const peer of [ann, ben]) await draw(peer, VOLUME, ramp(3), clip.id)
  await clock.finish(ann.live.do.loopEnvelope({ id: clip.id, target: VOLUME, loop: LOOP }))
  await clock.runAsync('1 s')
  const [envelope] = ann.live.set.tree.children(clip.id, 'envelope')
  const props = { target: VOLUME, points: ramp(3) }
  ann.client.submit([{ op: 'create', id: envelope!.id, type: 'envelope', parent: clip.id, props }])
  await inStep('1 s')
  assert.deepEqual(ben.lanes()[`${clip.id} ${VOLUME}`], { points: ramp(3), loop: LOOP })
})

test("a deleted lane goes everywhere; the tempo's is only cleared", async (t) => {
  const { ann, ben, track, draw, inStep } = await begin(t)
  await draw(ann, 'mixer:Tempo', [[8, 90]], 'master')
  await inStep('1 s')
  await draw(ann, VOLUME, null)
  await draw(ann, 'mixer:Tempo', null, 'master')
  await inStep('1 s')
  assert.equal(ben.live.set.tree.lane(ben.ids.toLive(track), VOLUME), undefined)
  assert.deepEqual(ben.live.set.tree.lane('master', 'mixer:Tempo')?.points, [[-63_072_000, 120]])
})

test('a silent helper is reported once, and nothing drawn meanwhile is lost', async (t) => {
  const { clock, ann, ben, draw, inStep } = await begin(t)
  await clock.finish(ben.live.do.service({ name: 'automation', state: 'lost' }))
  await draw(ann, VOLUME, ramp(5))
  await draw(ben, 'mixer:pan', ramp(7))
  await clock.runAsync('19 s')
  assert.deepEqual(ben.problems, [])
  await clock.runAsync('2 s')
  await draw(ann, VOLUME, ramp(6))
  await clock.runAsync('1 min')
  assert.deepEqual(ben.problems, [
    "Arrangement automation not synced: Vantoro in Live stopped answering about the Arrangement's automation",
  ])
  await clock.finish(ben.live.do.service({ name: 'automation', state: 'ready' }))
  await inStep('1 s')
  assert.equal(Object.keys(ann.lanes()).length, 5)
})

test('without the helper, a lane reaches Live through the Set file after a save', async (t) => {
  const { clock, ann, ben, draw, inStep } = await begin(t, {
    services: { automation: 'unsupported' },
  })
  const io = ben.automation.current as AlsFileIO
  await draw(ann, 'mixer:panL', ramp(4))
  await draw(ann, 'mixer:Tempo', [[8, 90]], 'master')
  ann.live.save()
  await clock.runAsync('5 s')
  assert.notDeepEqual(ben.lanes(), ann.lanes())

  ben.live.save()
  const saved = readFileSync(ben.setPath)
  const opened = ben.live.set
  await clock.until(() => ben.live.set !== opened)
  await inStep('30 s')
  const folder = setBackupDir(ben.setPath, backupRoot(ben.computer), ben.computer)
  assert.deepEqual(
    readdirSync(folder).map((name) => readFileSync(join(folder, name))),
    [saved],
  )
  assert.deepEqual([io.savesSeen, ben.holds, ben.problems], [1, 0, []])
  assert.deepEqual(
    ben.live.record.filter(({ what }) => what === 'notify').map(({ said }) => said),
    ['Vantoro: A collaborator changed arrangement automation — press Ctrl+S to merge it'],
  )
})

const SEEDS = Number(process.env.SEEDS ?? 3)
for (let seed = 1; seed <= SEEDS; seed++) {
  test(`whatever two people draw while things go wrong, their Lives end equal (seed ${seed})`, async (t) => {
    const { sim, clock, ann, ben, inStep } = await begin(t, {}, seed)
    const { random } = sim
    const troubles: ((peer: AutomationPeer) => unknown)[] = [
      ({ live }) => live.set.history.top('undo')?.text === 'Draw Automation' && live.do.undo(),
      ({ live }) =>
        live.do.refuse({ kind: random.pick(['automation create', 'automation splice']) }),
      ({ live }) => live.do.hang({ ms: random.int(3000) }),
      ({ live }) =>
        live.do.skipVersion({ id: random.pick(live.set.tree.order('tracks')), target: VOLUME }),
      ({ computer }) => computer.network.drop(),
      async ({ live }) => {
        await live.do.service({ name: 'automation', state: 'lost' })
        await randomAutomation(live, random)
        await live.do.service({ name: 'automation', state: 'ready' })
      },
    ]
    const work = async (peer: AutomationPeer): Promise<void> => {
      for (let i = 0; i < 100; i++) {
        await pause(clock, random.int(100))
        await (random.chance(0.1)
          ? random.pick(troubles)(peer)
          : randomAutomation(peer.live, random))
      }
    }
    // Only the planner writes the points of a Session clip's envelopes.
    for (const { live } of [ann, ben]) {
      const clips = [...live.set.tree.all()].filter(({ props }) => props.view === 'session')
      for (const { id } of clips) await clock.finish(live.do.erase({ id }))
    }
    await clock.finish(Promise.all([work(ann), work(ben)]))
    await clock.runAsync('1 min')
    // Conflicts of work done while a line was down are left to the session's side.
    for (const { client } of [ann, ben]) for (const id of client.holds()) client.unhold(id)
    await inStep('5 s')
    assert.ok(Object.keys(ann.lanes()).length > 10)
  })
}
