import assert from 'node:assert/strict'
import { test } from 'node:test'
import { SONG_ID } from '@vantoro/core'
import type { Props } from '@vantoro/core'
import { planned } from '../planner/index.ts'
import { REVERB, note, rig, sessionClip } from '../reconciler.testing.ts'
import type { Rig } from '../reconciler.testing.ts'
import { chunk } from './batches.ts'

const addLocators = ({ add }: Rig, count: number): void => {
  for (let time = 0; time < count; time++) add('locator', `mark${time}`, SONG_ID, { time })
}

/** From each request's answer to the next request. */
const gaps = ({ requests }: Rig): number[] =>
  requests.slice(1).map(({ at }, index) => Math.round(at - requests[index]!.answeredAt!))

test('600 changes go as 250, 250 and 100, each request after the last answer', async (t) => {
  const r = await rig(t, { live: { slowApplyTicks: 3 } })
  const release = r.reconciler.hold()
  addLocators(r, 600)
  await r.run()
  assert.equal(r.sent().length, 0)
  assert.equal(r.reconciler.busyWith(), '600 to plan (mark0, mark1, mark2, mark3)')
  const other = r.reconciler.hold()
  release()
  release()
  await r.run()
  assert.equal(r.sent().length, 0, 'a release counts once')
  other()
  await r.run()
  assert.deepEqual(
    r.requests.map(({ commands }) => commands.length),
    [250, 250, 100],
  )
  assert.deepEqual(gaps(r), [0, 0])
  assert.equal(r.live.set.tree.children(SONG_ID, 'locator').length, 600)
  assert.deepEqual(r.events.applied.mock.calls[0]?.arguments, [{ commands: 600, failed: 0 }])
  assert.ok(r.reconciler.idle)
})

test("a whole Set's notes are planned in several runs, those of a clip together", async (t) => {
  const r = await rig(t, { live: { fill: { tracks: 1, clips: 5, notes: 25_000 } } })
  const inLive = [...r.ctx.shadow.nodes.values()].filter(({ type }) => type === 'note')
  for (const { id, props } of inLive)
    r.ctx.shadow.upsert({
      ...r.ctx.shadow.get(id)!,
      props: { velocity: Number(props.velocity) + 1 },
    })
  r.reconciler.markAll()
  r.reconciler.soon(0)
  await r.run()
  const written = r.sent('notes').map((command) => command.c === 'notes' && command.modify?.length)
  assert.deepEqual(written, [5000, 5000, 5000, 5000, 5000])
  assert.deepEqual(
    r.events.applied.mock.calls.map((call) => call.arguments[0].commands),
    [2, 2, 1],
  )
})

test('a command that is too heavy for a batch goes alone', () => {
  const weighing = (weight: number) => ({ ...planned('x', { c: 'delete', id: 'x' }), weight })
  const batches = chunk([1, 5000, 3999, 1, 1].map(weighing))
  assert.deepEqual(
    batches.map((batch) => batch.map(({ weight }) => weight)),
    [[1], [5000], [3999, 1], [1]],
  )
})

test('an answer that comes after the time-out counts, and nothing is sent twice', async (t) => {
  const r = await rig(t)
  await r.clock.finish(r.live.do.late({ ms: 15 * 60_000 }))
  r.add('device', 'reverb', r.tracks[0], REVERB)
  await r.run('14 min')
  assert.ok(r.logged.some(({ message }) => message.startsWith("Live hasn't answered a batch")))
  assert.ok(r.reconciler.writing)
  r.live.lateMs = 0
  await r.run('40 min')
  assert.equal(r.sent('create').length, 1)
  assert.ok(r.ctx.shadow.has('reverb') && r.reconciler.idle)
})

test('a batch that keeps failing is repeated ever more slowly, until one goes through', async (t) => {
  const r = await rig(t)
  const lose = (): never => assert.fail('unreadable')
  r.script.result = lose
  r.set(r.tracks[0], { volume: 0.1 })
  await r.run('1 s')
  r.set(r.tracks[1], { volume: 0.2 })
  await r.run('100 s')
  assert.deepEqual(gaps(r), [0, 250, 500, 1000, 2000, 4000, 8000, 16_000, 30_000, 30_000])

  r.script.result = (_, result) => result
  await r.run('30 s')
  assert.ok(r.reconciler.idle)
  r.requests.length = 0
  r.script.result = lose
  r.set(r.tracks[0], { volume: 0.3 })
  await r.run(600)
  assert.deepEqual(gaps(r), [0, 250])
})

test('a node that makes the plan throw costs no other change of its run', async (t) => {
  const r = await rig(t)
  r.add('device', 'odd1', r.tracks[0], REVERB)
  r.add('device', 'gone', r.tracks[1], REVERB)
  await r.run()
  r.reconciler.setKeptOut((id) => (id === 'odd1' ? assert.fail('odd node') : false))
  r.set('odd1', { name: 'Hall' })
  r.set(r.tracks[0], { pan: 0.5 })
  r.remove('gone')
  await r.run()
  assert.equal(r.inLive(r.tracks[0])?.props.pan, 0.5)
  assert.equal(r.inLive('gone'), undefined)
  assert.deepEqual(r.problems, [
    { nodeId: '', code: 'internal', message: 'Could not update Live: odd node' },
  ])
  assert.ok(r.reconciler.idle)
})

test('plans that throw whatever they hold are tried ever more slowly, and lose nothing', async (t) => {
  const r = await rig(t)
  const holds = t.mock.getter(r.plugins, 'available', () => assert.fail('broken'))
  r.set(r.tracks[0], { pan: 0.5 })
  await r.run('4 s')
  const times = r.logged.filter(({ level }) => level === 'error').map(({ at }) => at)
  assert.deepEqual(
    times.slice(1).map((at, index) => Math.round(at - times[index]!)),
    [250, 500, 1000, 2000],
  )
  holds.mock.restore()
  await r.run()
  assert.equal(r.inLive(r.tracks[0])?.props.pan, 0.5)
})

test('what the person changes while its command is on its way is written again', async (t) => {
  const r = await rig(t, { live: { slowApplyTicks: 10 } })
  r.add('clip', 'clip', r.tracks[0], sessionClip(r.scenes[0]))
  r.add('note', 'note', 'clip', note(0))
  await r.run()
  // The note's command is in the run's second batch.
  const release = r.reconciler.hold()
  addLocators(r, 250)
  r.set('note', { velocity: 10 })
  await r.run()
  release()
  await r.clock.until(() => r.reconciler.writing)
  r.client.submit([{ op: 'set', id: 'note', props: { velocity: 90 } }])
  await r.run()
  assert.equal(r.inLive('note')?.props.velocity, 90)
})

test('an object that is deleted while Live makes it is known as leaving, and goes', async (t) => {
  const r = await rig(t, { live: { slowApplyTicks: 20 } })
  r.add('device', 'reverb', r.tracks[0], REVERB)
  await r.clock.until(() => r.reconciler.writing)
  r.remove('reverb')
  await r.clock.until(() => !r.client.doc.has('reverb'))
  assert.ok(r.reconciler.deletedBySession('reverb'))
  await r.run()
  assert.equal(r.inLive('reverb'), undefined)
  assert.ok(!r.reconciler.deletedBySession('reverb'))
  assert.equal(r.events.madeMeanwhile.mock.callCount(), 0)
})

test('the device that Live puts on a new track by itself is removed', async (t) => {
  const r = await rig(t, { live: { habits: { defaults: 'EQ Eight' } } })
  r.add('track', 'lead', SONG_ID, { kind: 'audio' })
  await r.run()
  assert.equal(r.sent('delete').length, 1)
  assert.deepEqual(r.live.set.tree.children('lead'), [])
})

test('after stop nothing more is sent, not even the rest of a run', async (t) => {
  const r = await rig(t, { live: { slowApplyTicks: 3 } })
  addLocators(r, 300)
  await r.clock.until(() => r.reconciler.writing)
  r.reconciler.stop()
  r.reconciler.soon(0)
  await r.run()
  assert.equal(r.requests.length, 1)
})

test("a collaborator's burst is in the feed each time, and in Live's status line once", async (t) => {
  const r = await rig(t)
  r.set(r.tracks[0], { solo: true })
  await r.run('1 s')
  assert.equal(r.events.activity.mock.callCount(), 0, 'solo stays with each peer')
  for (const volume of [0.1, 0.2, 0.3]) {
    r.set(r.tracks[0], { volume })
    await r.run('1 s')
  }
  assert.equal(r.events.activity.mock.callCount(), 3)
  assert.equal(r.notices.length, 1)
  assert.match(r.notices[0]!, /^Ann .*volume/)
})

test('refused operations are undone in Live, or leave their object to this Live', async (t) => {
  const r = await rig(t)
  const [id] = r.tracks
  await r.clock.finish(r.live.do.set({ id, props: { pan: 0.5 } }))
  const scene = await r.clock.finish(r.live.do.add({ type: 'scene' }))
  const reason = 'why'
  r.reconciler.onDropped(
    [
      { i: 0, code: 'busy', reason, holder: 'Ann' },
      { i: 1, code: 'busy', reason },
      { i: 2, code: 'limit', reason },
      { i: 3, code: 'parent_missing', reason },
    ],
    [
      { op: 'set', id, props: { pan: 0.5 } },
      { op: 'set', id, props: { pan: 0 } },
      { op: 'create', id: scene, type: 'scene', parent: SONG_ID, props: {} },
      { op: 'create', id: 'orphan', type: 'device', parent: r.tracks[1], props: {} },
    ],
  )
  r.remove(r.tracks[1])
  r.reconciler.markAll()
  await r.run()
  assert.equal(r.inLive(id)?.props.pan, 0)
  assert.ok(r.inLive(scene))
  assert.deepEqual(
    r.notices.filter((text) => text.startsWith('Vantoro')),
    ['Vantoro: Ann is editing this right now — your change was undone'],
  )
  assert.deepEqual(r.codes(), ['limit', 'parent_gone'])
})

test("without the helper people are told which device Live can't make, and not of each group or moved scene", async (t) => {
  const live = { nativeHelper: 'unsupported-os', services: { devices: 'unsupported' } } as const
  const r = await rig(t, { live })
  r.add('track', 'group', SONG_ID, { kind: 'group' })
  r.set(r.tracks[0], { group: 'group' })
  r.move(r.scenes[0], SONG_ID)
  r.add('device', 'nameless', r.tracks[0], { kind: 'audio_effect', className: 'Odd' })
  await r.run()
  assert.deepEqual(
    r.problems.map(({ nodeId, code }) => [nodeId, code]),
    [['nameless', 'unsupported']],
  )
})

test('whoever goes on losing the same change is told once, and anew after a pause', async (t) => {
  const r = await rig(t)
  const [id] = r.tracks
  const lose = (props: Props): void =>
    r.reconciler.onDropped([{ i: 0, code: 'busy', reason: 'why' }], [{ op: 'set', id, props }])
  for (const wait of ['1 s', '2 s', '4 s', '1 s']) {
    lose({ pan: 0.3 })
    await r.clock.runAsync(wait)
  }
  assert.equal(r.notices.length, 2)
  lose({ volume: 0.3 })
  assert.equal(r.notices.length, 3)
})
