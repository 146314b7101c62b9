// Others arrange the song while somebody records: in her Live it stays as she hears it, and her take goes along at its end.
import { deepEqual, equal, ok } from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { apps, saveAs } from './apps.ts'
import type { App, AppOptions } from './apps.ts'

const env = { KESTRIN_RELAY_URL: 'http://relay.test:8787' }
const BAR = 4

const trackOf = ({ live: { set } }: App, name: string): string =>
  set.tree.order('tracks').find((id) => set.get(id).props.name === name)!

/** From and to which beat the track plays, and from where in its clip, without its take lanes. */
const heard = (app: App, name: string): number[][] =>
  app.live.set.tree
    .children(trackOf(app, name), 'clip')
    .filter(({ props }) => !props.take)
    .map(({ props }) => [props.start, props.length, props.startMarker].map(Number))
    .map(([start, length, marker]) => [start!, start! + length!, marker!])
    .sort(([a], [b]) => a! - b!)

const drawn = (app: App): number[] =>
  [...app.live.set.tree.allLanes()].flatMap(({ clip, points }) =>
    clip ? [] : points.map(([beat]) => beat!),
  )

type Act = (producer: App) => Promise<unknown>

const insert =
  (at: number): Act =>
  (producer) =>
    producer.do.insertTime({ at, length: 4 * BAR })

const remove =
  (at: number): Act =>
  (producer) =>
    producer.do.deleteTime({ at, length: 4 * BAR })

const undo: Act = (producer) => producer.do.undo()

/** She sings from beat 32 to 272, over an older take of 300 beats, and has come to 152. */
const ACTS: Record<string, [acts: Act[], expected: number[][]]> = {
  'inserts bars in front of her take': [
    [insert(16)],
    [
      [0, 16, 0],
      [32, 48, 16],
      [48, 288, 0],
      [288, 316, 272],
    ],
  ],
  'deletes and inserts bars in what she has sung, and ahead': [
    [remove(64), insert(208)],
    [
      [0, 32, 0],
      [32, 64, 0],
      [64, 208, 48],
      [224, 272, 192],
      [272, 300, 272],
    ],
  ],
  'deletes bars that she has sung, and takes that back': [
    [remove(64), undo],
    [
      [0, 32, 0],
      [32, 272, 0],
      [272, 300, 272],
    ],
  ],
  'moves bars': [
    [(producer) => producer.do.moveTime({ at: 160, length: 64, by: 320 })],
    [
      [0, 32, 0],
      [32, 272, 0],
      [272, 300, 272],
    ],
  ],
}

for (const [at, [what, [acts, expected]]] of Object.entries(ACTS).entries()) {
  const helper = at % 2 === 0 ? 'with' : 'without'
  test(`who records isn't disturbed by a friend ${helper} the helper who ${what}`, async (t) => {
    const live = helper === 'with' ? {} : ({ services: { automation: 'unsupported' } } as const)
    const people = { singer: { env }, producer: { env, live }, drummer: { env } }
    const { singer, producer, drummer, clock, settle } = await apps(t, people)
    await saveAs(singer, 'Song')
    const track = await singer.do.addTracks({ kind: 'midi', name: 'Beat' })
    for (let start = 0; start < 320; start += 32)
      await singer.do.addClips({
        track,
        props: { view: 'arrangement', start, length: 32 },
        notes: [{ pitch: 36 }],
      })
    const points = [0, 100, 200, 300].map((beat): [number, number] => [beat, beat / 400])
    await singer.do.draw({ id: track, target: 'mixer:volume', points })
    await singer.do.addTracks({ kind: 'audio', name: 'Vox' })
    const sing = async (at: number, seconds: number, meanwhile?: () => Promise<void>) => {
      singer.live.set.ui.jump(at)
      const clip = await singer.do.record({ track: trackOf(singer, 'Vox') })
      await clock.runAsync((seconds / 2) * 1000)
      await meanwhile?.()
      await clock.runAsync((seconds / 2) * 1000)
      await singer.do.finishTake({ clip, seconds })
      await singer.do.stop()
    }
    await sing(0, 150)
    await singer.call('session.host')
    for (const one of [producer, drummer]) await one.call('session.join', { link: singer.link })
    await settle()
    const song = () => [heard(singer, 'Beat'), drawn(singer)]
    const before = song()
    await sing(32, 120, async () => {
      for (const act of acts) {
        await act(producer)
        await clock.runAsync('5 s')
      }
      deepEqual(song(), before)
    })
    await clock.runAsync('1 min')
    for (const one of [singer, producer, drummer]) {
      deepEqual(heard(one, 'Vox'), expected, one.name)
      deepEqual(heard(one, 'Beat'), heard(producer, 'Beat'), one.name)
    }
    const told = singer.activity.filter((text) => text.includes('until you have finished'))
    equal(told.length, 1)
  })
}

test('a take goes with the bars that others move meanwhile, and back with their Undo, not with hers of a fader', async (t) => {
  const people = { singer: { env }, producer: { env }, drummer: { env } }
  const { singer, producer, drummer, clock, settle } = await apps(t, people)
  await saveAs(singer, 'Song')
  for (const name of ['Beat', 'Bass']) {
    const track = await singer.do.addTracks({ kind: 'midi', name })
    for (const start of [0, 64])
      await singer.do.addClips({ track, props: { view: 'arrangement', start, length: 64 } })
  }
  const track = await singer.do.addTracks({ kind: 'audio', name: 'Vox' })
  await singer.call('session.host')
  for (const one of [producer, drummer]) await one.call('session.join', { link: singer.link })
  await settle()
  for (const { computer } of [singer, drummer]) computer.network.latency = [60, 60]
  singer.live.set.ui.jump(32)
  const clip = await singer.do.record({ track })
  for (const act of [insert(48), remove(96)]) {
    await act(producer)
    await clock.runAsync('20 s')
  }
  let volume = 0.2
  const moveFader = (): void =>
    void drummer.do.set({ id: trackOf(drummer, 'Vox'), props: { volume: (volume += 0.001) } })
  const letGo = clock.every(40, moveFader)
  const turnDown = (volume: number) =>
    singer.do.set({ id: trackOf(singer, 'Beat'), props: { volume } })
  await turnDown(0.4)
  await singer.do.finishTake({ clip, seconds: 40 })
  await singer.do.stop()
  await turnDown(0.3)
  await clock.runAsync('5 s')
  letGo()
  await settle()
  const undoes = async (one: App, expected: number[][]) => {
    await one.call('session.undo')
    await settle()
    for (const app of [singer, producer]) deepEqual(heard(app, 'Vox'), expected, app.name)
  }
  for (let presses = 0; presses < 2; presses++)
    await undoes(singer, [
      [32, 48, 0],
      [64, 96, 16],
      [96, 112, 64],
    ])
  await undoes(producer, [
    [32, 48, 0],
    [64, 96, 16],
    [112, 128, 64],
  ])
  await undoes(producer, [
    [32, 48, 0],
    [48, 80, 16],
    [96, 112, 64],
  ])
  await undoes(singer, [])
})

test('whoever inserts or deletes bars twice while a friend records takes back both, and the take goes along', async (t) => {
  const { singer, producer, clock, settle } = await apps(t, {
    singer: { env },
    producer: { env },
  })
  await saveAs(singer, 'Song')
  const track = await singer.do.addTracks({ kind: 'midi', name: 'Beat' })
  for (let start = 0; start < 320; start += 16)
    await singer.do.addClips({ track, props: { view: 'arrangement', start, length: 16 } })
  const vox = await singer.do.addTracks({ kind: 'audio', name: 'Vox' })
  await singer.call('session.host')
  await producer.call('session.join', { link: singer.link })
  await settle()
  const before = heard(producer, 'Beat')
  for (const [acts, take] of [
    [
      [insert(200), insert(64)],
      [
        [0, 64, 0],
        [64, 120, 64],
      ],
    ],
    [[insert(200), remove(104)], [[0, 120, 0]]],
  ] as const) {
    singer.live.set.ui.jump(0)
    const clip = await singer.do.record({ track: vox })
    for (const act of acts) {
      await clock.runAsync('20 s')
      await act(producer)
    }
    await clock.runAsync('20 s')
    await singer.do.finishTake({ clip, seconds: 60 })
    await singer.do.stop()
    await settle()
    for (const _ of acts) await producer.call('session.undo')
    await settle()
    for (const app of [singer, producer])
      deepEqual([heard(app, 'Beat'), heard(app, 'Vox')], [before, take], app.name)
  }
})

/** Three tracks with two clips each. `play`: a key at each fifth of a second. */
async function playing(
  t: TestContext,
  people: Record<'player' | 'producer', AppOptions> = { player: { env }, producer: { env } },
) {
  const made = await apps(t, people)
  const { player, producer, clock, settle } = made
  await saveAs(player, 'Song')
  for (const name of ['Beat', 'Bass', 'Keys']) {
    const track = await player.do.addTracks({ kind: 'midi', name })
    for (const start of [0, 64])
      await player.do.addClips({ track, props: { view: 'arrangement', start, length: 64 } })
  }
  await player.call('session.host')
  await producer.call('session.join', { link: player.link })
  await settle()
  const record = (at: number): Promise<string> => {
    player.live.set.ui.jump(at)
    return player.do.recordNotes({ track: trackOf(player, 'Keys') })
  }
  const play = async (clip: string): Promise<void> => {
    for (let struck = 0; struck < 60; struck++) {
      await clock.runAsync('0.2 s')
      await player.do.playNote({ clip, pitch: struck })
    }
  }
  const stop = async (clip?: string): Promise<void> => {
    if (clip) await player.do.finishNotes({ clip })
    await player.do.stop()
    await settle()
  }
  const assertKeys = (expected: number[][]): void => {
    for (const app of [player, producer])
      deepEqual(
        heard(app, 'Keys').map((beats) => beats.map(Math.round)),
        expected,
        app.name,
      )
  }
  return { ...made, record, play, stop, assertKeys }
}

test('whoever plays a part over an older one keeps nobody from inserting bars before and in it', async (t) => {
  const { player, producer, clock, record, play, stop, assertKeys } = await playing(t)
  const clip = await record(32)
  for (const act of [insert(16), insert(64)]) {
    await play(clip)
    // A clip isn't cut in two as somebody writes notes in it.
    await clock.runAsync('0.5 s')
    await act(producer)
  }
  await play(clip)
  await stop(clip)
  assertKeys([
    [0, 16, 0],
    [32, 48, 16],
    [48, 64, 0],
    [80, 153, 16],
    [153, 160, 57],
  ])
  for (const { computer } of [player, producer])
    ok(!computer.texts.all.some(({ text }) => text.includes('your change was undone')))
})

test('friends see a part grow as it is played, and keep it while its player is away', async (t) => {
  const { player, producer, clock, record, play, stop, assertKeys } = await playing(t)
  const clip = await record(0)
  await play(clip)
  player.computer.network.cut()
  await clock.runAsync('1 min')
  const [, end] = heard(producer, 'Keys')[0]!
  ok(end! > 10, `They see it up to beat ${end}`)
  player.computer.network.restore()
  await play(clip)
  await stop(clip)
  assertKeys([[0, 178, 0]])
})

const LACKED: Record<string, Omit<Parameters<App['do']['load']>[0], 'track'>> = {
  'a plug-in': { device: 'Glass', plugin: true, kind: 'instrument' },
  'a rack with a plug-in': {
    device: 'Instrument Rack',
    chains: [
      { name: 'A', devices: [{ className: 'PluginDevice', name: 'Glass', kind: 'instrument' }] },
    ],
  },
}

for (const [what, device] of Object.entries(LACKED))
  test(`a part on ${what} that a friend lacks is rendered for them once it is whole`, async (t) => {
    const live = { plugins: ['Glass'] }
    const people = { player: { env, render: true, live }, producer: { env } }
    const { player, clock, logged, record, play, stop, settle } = await playing(t, people)
    const track = trackOf(player, 'Keys')
    await player.do.load({ track, ...device })
    await settle()
    const before = logged.length
    const clip = await record(128)
    for (let parts = 0; parts < 3; parts++) await play(clip)
    await stop(clip)
    await clock.runAsync('1 min')
    const sizes = logged
      .slice(before)
      .flatMap(({ message, fields }) => (message === 'uploaded sample' ? Number(fields?.size) : []))
    // The first is of the instant in which it began.
    deepEqual([sizes.length, sizes[0]! < sizes[1]! / 10], [2, true])
  })

/** The keys of which everybody has the sound on a track, be it in a take lane. */
const kept = (app: App, name: string): number[] => {
  const { tree } = app.live.set
  const played = tree.children(trackOf(app, name), 'clip').flatMap(({ id, props }) => {
    const [from, length] = [Number(props.startMarker), Number(props.length)]
    const notes = tree.children(id, 'note').map((note) => note.props)
    return notes.filter(({ start }) => Number(start) >= from && Number(start) < from + length)
  })
  return played.map(({ pitch }) => Number(pitch)).sort((a, b) => a - b)
}

for (const at of [0, 4])
  test(`where a friend plays from beat ${at} over a part that still grows, both keep all that they play`, async (t) => {
    const { player, producer, clock, record, play, settle } = await playing(t)
    const part = await record(0)
    await play(part)
    producer.live.set.ui.jump(at)
    const other = await producer.do.recordNotes({ track: trackOf(producer, 'Keys') })
    for (let pitch = 60; pitch < 120; pitch++) {
      await clock.runAsync('0.2 s')
      await producer.do.playNote({ clip: other, pitch })
      if (pitch === 90) await player.do.finishNotes({ clip: part })
    }
    await producer.do.finishNotes({ clip: other })
    for (const app of [player, producer]) await app.do.stop()
    await settle()
    const all = Array.from({ length: 120 }, (_, pitch) => pitch)
    for (const app of [player, producer]) deepEqual(kept(app, 'Keys'), all, app.name)
  })

for (const at of [32, 72])
  test(`a clip whose end a friend drags goes on behind the part that is played over it from beat ${at}`, async (t) => {
    const { player, producer, clock, record, play, stop } = await playing(t)
    const clips = producer.live.set.tree.children(trackOf(producer, 'Keys'), 'clip')
    const { id } = clips.find(({ props }) => props.start === 64)!
    const drag = async (from: number, to: number): Promise<void> => {
      for (let length = from; length <= to; length += 4) {
        await producer.do.set({ id, props: { length } })
        await clock.runAsync('0.15 s')
      }
    }
    await drag(64, 76)
    const part = await record(at)
    await drag(80, 100)
    for (let parts = 0; parts < 2; parts++) await play(part)
    await stop(part)
    for (const app of [player, producer]) {
      const [, end, marker] = heard(app, 'Keys').at(-1)!
      ok(end! > 140 && marker! > 0, app.name)
    }
  })

test('what a take has covered is back for everybody once its player takes it back while Live still records', async (t) => {
  const { player, producer, record, play, stop, assertKeys } = await playing(t)
  const turnDown = (): Promise<unknown> =>
    producer.do.set({ id: trackOf(producer, 'Beat'), props: { volume: 0.4 } })
  // Live's own Undo can't be used once others have changed something.
  for (const meanwhile of [undefined, turnDown]) {
    await play(await record(56))
    await meanwhile?.()
    await player.do.undo()
    await stop()
    assertKeys([
      [0, 64, 0],
      [64, 128, 0],
    ])
  }
  const clip = await record(8)
  await play(clip)
  await stop(clip)
  assertKeys([
    [0, 8, 0],
    [8, 37, 0],
    [37, 64, 37],
    [64, 128, 0],
  ])
})

test('what somebody has played when their Live closes by itself is whole for everybody, in bars that others have moved', async (t) => {
  const { player, producer, clock, settle, record, play, assertKeys } = await playing(t)
  const { path } = player.live.set.record
  await play(await record(56))
  await insert(16)(producer)
  await settle()
  await player.do.crash()
  await clock.runAsync('20 s')
  await player.computer.startLive({ setFile: path! })
  await settle()
  assertKeys([
    [0, 16, 0],
    [32, 72, 16],
    [72, 101, 0],
    [101, 144, 21],
  ])
})

test('clips that somebody drags away while they play a part are there for everybody', async (t) => {
  const { player, producer, record, play, stop } = await playing(t)
  const { tree } = player.live.set
  const [keys, bass] = ['Keys', 'Bass'].map((name) => trackOf(player, name)) as [string, string]
  const props = { view: 'arrangement', start: 256, length: 16 } as const
  const far = await player.do.addClips({ track: keys, props })
  const clip = await record(32)
  await play(clip)
  await player.do.move({ id: far, start: 272 })
  const near = tree.children(keys, 'clip').find((one) => one.props.start === 64)!
  await player.do.move({ id: near.id, track: bass, start: 128 })
  await stop(clip)
  for (const app of [player, producer]) {
    deepEqual(heard(app, 'Keys').at(-1), [272, 288, 0], app.name)
    deepEqual(heard(app, 'Bass').at(-1), [128, 192, 0], app.name)
  }
})

test('whoever leaves while they play a part leaves what they have played to everybody', async (t) => {
  const { player, producer, record, play, settle } = await playing(t)
  await play(await record(128))
  await settle()
  const [, , played] = heard(player, 'Keys')
  await player.call('session.leave')
  await settle()
  deepEqual(heard(producer, 'Keys')[2], played)
})
