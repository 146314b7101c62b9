// A long recording takes minutes to reach the others. Meanwhile their Lives lack it.
import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { apps, saveAs } from './apps.ts'
import type { App, AppOptions } from './apps.ts'

const env = { KESTRIN_RELAY_URL: 'http://relay.test:8787' }
const SLOW = 50_000

async function studio(t: TestContext, people: Record<string, AppOptions> = {}) {
  const made = await apps(t, { singer: { env }, guitar: { env }, ...people })
  const { singer, guitar, clock, settle } = made
  await saveAs(singer, 'Song')
  await singer.call('session.host')
  await guitar.call('session.join', { link: singer.link })
  const track = await singer.do.addTracks({ kind: 'audio', name: 'Vox' })
  await settle()
  const sing = async (seconds: number, at = 0): Promise<string> => {
    singer.live.set.ui.jump(at)
    const clip = await singer.do.record({ track })
    await clock.runAsync(`${seconds} s`)
    await singer.do.finishTake({ clip, seconds })
    await singer.do.stop()
    return clip
  }
  return { ...made, track, sing }
}

/** What the track plays, without its take lanes: from and to which beat, and where in its recording that begins. */
const heard = ({ live: { set } }: App, name = 'Vox'): unknown[][] => {
  const track = set.tree.order('tracks').find((id) => set.get(id).props.name === name)!
  const clips = set.tree.children(track, 'clip').filter(({ props }) => !props.take)
  return clips
    .map(({ props: { start, length, startMarker } }) => [
      Number(start),
      Number(start) + Number(length),
      startMarker,
    ])
    .sort(([a], [b]) => Number(a) - Number(b))
}

test('a deleted take gives way to the good one, and comes with Undo', async (t) => {
  const { singer, guitar, clock, sing } = await studio(t)
  singer.computer.network.bytesPerSecond = SLOW
  const bad = await sing(100)
  await clock.runAsync('10 s')
  await singer.do.erase({ id: bad })
  await sing(20)
  await clock.runAsync('50 s')
  deepEqual(heard(guitar), [[0, 40, 0]])
  const waits = singer.view.transfers.find(({ state }) => state === 'waiting' || state === 'active')
  equal(waits?.direction, 'up')
  await singer.do.undo()
  await singer.do.undo()
  await clock.runAsync('10 min')
  ok(
    heard(guitar).some(([from, to]) => from === 0 && to === 200),
    JSON.stringify(heard(guitar)),
  )
})

test('what devices hold reaches the others while a long take is being uploaded', async (t) => {
  const { singer, guitar, clock, logged, settle, track, sing } = await studio(t)
  const looper = await singer.do.load({ track, device: 'Looper' })
  await settle()
  singer.computer.network.bytesPerSecond = SLOW
  await sing(60)
  await clock.runAsync('10 s')
  await singer.do.recordLoop({ id: looper, audio: 'a loop' })
  await clock.runAsync('5 s')
  deepEqual(heard(guitar), [])
  ok(guitar.live.set.get(looper).inside?.loop)
  await singer.do.recordLoop({ id: looper, audio: 'another loop'.repeat(30_000) })
  await clock.runAsync('5 s')
  await singer.call('session.leave')
  await clock.runAsync('10 min')
  const begun = logged.filter(({ message }) => message === 'uploading sample')
  equal(begun.filter(({ fields }) => String(fields?.name).endsWith('.wav')).length, 1)
})

test('who leaves reads that their take is still being uploaded, and coming back joins that', async (t) => {
  const { singer, clock, logged, sing } = await studio(t)
  singer.computer.network.bytesPerSecond = SLOW
  await sing(60)
  await clock.runAsync('20 s')
  await singer.call('session.leave')
  match(singer.state.notices[0]!.title, /still being uploaded$/)
  await singer.call('session.host')
  await clock.runAsync('10 min')
  equal(logged.filter(({ message }) => message === 'uploaded sample').length, 1)
  ok(!singer.state.notices.some(({ title }) => title.includes('uploaded')))
})

test('who leaves reads that files are still being uploaded until the last one is there', async (t) => {
  const { singer, clock, logged, track } = await studio(t)
  singer.computer.network.bytesPerSecond = SLOW
  for (let n = 0; n < 40; n++) {
    const path = singer.computer.writeFile(`stem ${n}.wav`, Buffer.alloc(10 * SLOW, `stem ${n}`))
    const props = { view: 'arrangement', start: 8 * n, length: 8 }
    await singer.do.addClips({ track, path, props })
  }
  await clock.runAsync('5 s')
  await singer.call('session.leave')
  equal(singer.state.notices[0]!.title, '40 files are still being uploaded')
  await clock.until(() => singer.state.notices.length === 0)
  const sent = () => logged.filter(({ message }) => message === 'uploaded sample').length
  const before = sent()
  await clock.runAsync('10 min')
  equal(sent(), before)
})

test('who leaves a session on their own computer reads of no uploads, which end with it', async (t) => {
  const { ann, clock } = await apps(t, { ann: {} })
  const path = ann.computer.writeFile('stem.wav', Buffer.alloc(100 * SLOW))
  const track = await ann.do.addTracks({ kind: 'audio' })
  await ann.do.addClips({ track, path, props: { view: 'arrangement', start: 0, length: 8 } })
  await ann.call('session.host')
  ann.computer.loopback.bytesPerSecond = SLOW
  await clock.runAsync('5 s')
  equal(ann.view.transfers[0]?.state, 'active')
  await ann.call('session.leave')
  deepEqual(ann.state.notices, [])
})

test('bars that somebody inserts, and a clip that they drop, cut a take that their Live lacks', async (t) => {
  const { singer, guitar, clock, settle, sing } = await studio(t)
  const riff = await guitar.do.addTracks({ kind: 'audio', name: 'Gtr' })
  const sample = (name: string, bytes: number) =>
    guitar.computer.writeFile(`${name}.wav`, Buffer.alloc(bytes, name))
  for (const start of [0, 64, 96])
    await guitar.do.addClips({
      track: riff,
      path: sample(`riff ${start}`, 2000),
      props: { view: 'arrangement', start, length: 32 },
    })
  await settle()
  guitar.computer.network.bytesPerSecond = SLOW
  await sing(60)
  await clock.runAsync('20 s')
  deepEqual(heard(guitar), [])
  await guitar.do.insertTime({ at: 48, length: 16 })
  await clock.runAsync('5 s')
  const vox = guitar.live.set.tree
    .order('tracks')
    .find((id) => guitar.live.set.get(id).props.name === 'Vox')!
  const props = { view: 'arrangement', start: 96, length: 8 }
  await guitar.do.addClips({ track: vox, path: sample('shout', 3000), props })
  await clock.runAsync('10 min')
  for (const one of [singer, guitar])
    deepEqual(
      heard(one).map(([from, to]) => [from, to]),
      [
        [0, 64],
        [80, 96],
        [96, 104],
        [104, 136],
      ],
      one.name,
    )
})

const LONG = { start: 0, length: 128 }
const MOVED = {
  insertTime: [
    [0, 48, 0],
    [64, 136, 48],
  ],
  deleteTime: [
    [0, 48, 0],
    [48, 104, 64],
  ],
}

for (const [what, parts] of [
  ['in the middle of a clip', { Bass: LONG, Gtr: { start: 64, length: 32 } }],
  ['in the middle of all clips', { Bass: LONG, Beat: LONG }],
  ['in a song of one clip', { Beat: LONG }],
] as const)
  test(`bars that come or go ${what} do so in a take that this Live lacks`, async (t) => {
    for (const [act, expected] of Object.entries(MOVED)) {
      const { singer, guitar, clock, settle, sing } = await studio(t)
      for (const [name, place] of Object.entries(parts)) {
        const props = { view: 'arrangement', ...place }
        const kind = name === 'Beat' ? 'midi' : 'audio'
        const track = await guitar.do.addTracks({ kind, name })
        const path = guitar.computer.writeFile(`${name}.wav`, Buffer.alloc(2000, name))
        const notes = [8, 80].map((start) => ({ pitch: 36, start, duration: 1 }))
        await guitar.do.addClips({ track, props, ...(kind === 'midi' ? { notes } : { path }) })
      }
      await settle()
      guitar.computer.network.bytesPerSecond = SLOW
      await sing(60)
      await clock.runAsync('20 s')
      deepEqual(heard(guitar), [])
      await guitar.do[act as keyof typeof MOVED]({ at: 48, length: 16 })
      await clock.runAsync('10 min')
      for (const one of [singer, guitar]) deepEqual(heard(one), expected, `${act}, ${one.name}`)
    }
  })

test('bars that come before the end of a second take is here cut both where they were played', async (t) => {
  const { singer, guitar, clock, sing } = await studio(t)
  await sing(60)
  await clock.runAsync('1 min')
  guitar.computer.network.bytesPerSecond = SLOW
  await sing(30, 64)
  await clock.runAsync('10 s')
  await guitar.do.insertTime({ at: 48, length: 16 })
  await clock.runAsync('10 min')
  for (const one of [singer, guitar])
    deepEqual(
      heard(one),
      [
        [0, 48, 0],
        [64, 80, 48],
        [80, 140, 0],
      ],
      one.name,
    )
})

test('clips that somebody pastes at once over a take that their Live lacks cut it around each', async (t) => {
  const { singer, guitar, clock, sing } = await studio(t)
  guitar.computer.network.bytesPerSecond = SLOW
  await sing(60)
  await clock.runAsync('20 s')
  const { set } = guitar.live
  const track = set.tree.order('tracks').find((id) => set.get(id).props.name === 'Vox')!
  const path = guitar.computer.writeFile('shout.wav', Buffer.alloc(3000, 1))
  await Promise.all(
    [32, 64].map((start) =>
      guitar.do.addClips({ track, path, props: { view: 'arrangement', start, length: 8 } }),
    ),
  )
  await clock.runAsync('10 min')
  for (const one of [singer, guitar])
    deepEqual(
      heard(one).map(([from, to]) => [from, to]),
      [
        [0, 32],
        [32, 40],
        [40, 64],
        [64, 72],
        [72, 120],
      ],
      one.name,
    )
})
