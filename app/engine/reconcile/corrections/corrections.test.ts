import assert from 'node:assert/strict'
import { test } from 'node:test'
import { SONG_ID } from '@vantoro/core'
import type { Json } from '@vantoro/core'
import { arrangementClip, note, rig, sessionClip } from '../reconciler.testing.ts'
import type { Rig } from '../reconciler.testing.ts'

const habit = (r: Rig, name: string, setting: Json): Promise<void> =>
  r.clock.finish(r.live.do.habit({ name, setting }))

test('the session takes a clamped value over, three times at most', async (t) => {
  const r = await rig(t)
  const [track] = r.tracks
  await habit(r, 'clamps', { pan: [-0.5, 0.5] })
  const pans: Json[] = []
  for (const pan of [1, -1, 1, -1]) {
    r.set(track, { pan })
    await r.run()
    pans.push(r.client.confirmedDoc.get(track)!.props.pan!)
  }
  assert.deepEqual(pans, [0.5, -0.5, 0.5, -1])
  assert.ok(!r.notices.some((text) => text.includes('undone')))
})

test("an older Live's limits, a kept value and a trimmed name leave the session as it is", async (t) => {
  const r = await rig(t, { live: { liveVersion: '12.0.5' } })
  const [track] = r.tracks
  await habit(r, 'keepsOwn', { volume: 'now' })
  const wanted = { volume: 0.25, name: ' Bass ', nameOwn: ' Bass ' }
  r.set(track, wanted)
  await r.run()
  t.mock.getter(r.client, 'peers', () => [{ live: { version: '12.4' } }] as never)
  await habit(r, 'clamps', { pan: [-0.5, 0.5] })
  r.set(track, { pan: 1 })
  await r.run()
  assert.equal(r.inLive(track)?.props.pan, 0.5)
  assert.partialDeepStrictEqual(r.client.doc.get(track)?.props, { ...wanted, pan: 1 })
})

test('a setting that Live kept is written once more, and then left', async (t) => {
  const r = await rig(t)
  await habit(r, 'keepsOwn', { delay: 'now' })
  r.set(r.tracks[0], { delay: 5 })
  await r.run('2 min')
  assert.equal(r.sent('set').length, 2)
})

test("a length that Live doesn't take is tried five more times, then told", async (t) => {
  const r = await rig(t)
  r.add('clip', 'clip', r.tracks[0], arrangementClip(0))
  await r.run()
  r.requests.length = 0
  await habit(r, 'keepsOwn', { length: 'now' })
  r.set('clip', { length: 8 })
  await r.run('250 s')
  const seconds = r.requests.map(({ at }) => Math.floor((at - r.requests[0]!.at) / 1000))
  assert.deepEqual(seconds, [0, 4, 12, 28, 60, 124])
  assert.deepEqual(r.codes(), [])
  await r.run('5 s')
  assert.deepEqual(r.codes(), ['length'])
  assert.equal(r.client.doc.get('clip')?.props.length, 8)
})

test("only a note's maker shortens it in the session; the others' Lives just cut it", async (t) => {
  const r = await rig(t)
  r.add('clip', 'clip', r.tracks[0], sessionClip(r.scenes[0]))
  r.add('note', 'mine', 'clip', note(0, 2))
  r.add('note', 'theirs', 'clip', note(2, 2))
  await r.run()
  r.ctx.notesMadeHere.add('mine')
  r.add('note', 'cut1', 'clip', note(1))
  r.add('note', 'cut3', 'clip', note(3))
  await r.run()
  const durations = (id: string) =>
    [r.client.doc.get(id), r.inLive(id)].map((n) => n?.props.duration)
  assert.deepEqual(durations('mine'), [1, 1])
  assert.deepEqual(durations('theirs'), [2, 1])
  for (const id of ['mine', 'cut1', 'cut3']) r.remove(id)
  await r.run()
  assert.deepEqual(durations('theirs'), [2, 2])
})

test("a clip's groove name follows its groove", async (t) => {
  const r = await rig(t)
  r.add('groove', 'swing', SONG_ID, { name: 'Swing' })
  r.add('clip', 'clip', r.tracks[0], sessionClip(r.scenes[0]))
  r.set('clip', { grooveId: 'swing', groove: 'Shuffle' })
  await r.run()
  assert.equal(r.client.confirmedDoc.get('clip')?.props.groove, 'Swing')
})
