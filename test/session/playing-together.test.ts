// Starts, stops and launches are shared, and somebody isn't there for a while. Everybody must play the same again.
import { deepEqual, ok } from 'node:assert/strict'
import { test } from 'node:test'
import { band } from '../world/index.ts'
import type { Band, Musician } from '../world/index.ts'

type People = Band & Record<'ann' | 'ben' | 'cleo', Musician>

const scene = ({ live }: Musician, at: number): string => live.set.tree.order('scenes')[at]!

async function playing(t: Parameters<typeof band>[0], name = 'cleo'): Promise<People> {
  const cleo = { session: { identity: { name, kind: 'live' } } } as const
  const group = await band(t, { people: { ann: { live: { tracks: 1 } }, ben: {}, cleo } })
  const { ann, clock, settle } = group
  const track = ann.live.set.tree.order('tracks')[0]!
  for (const [at, name] of ['Verse', 'Chorus'].entries())
    await ann.do.addClips({ track, props: { view: 'session', scene: scene(ann, at), name } })
  for (const name of ['play', 'launch', 'record'] as const) ann.session.setSwitch(name, true)
  await settle()
  await ann.do.launch({ what: 'scene', id: scene(ann, 0) })
  await clock.runAsync('20 s')
  return group
}

const beats = ({ musicians }: People): number[] =>
  musicians.map(({ live: { set } }) => (set.ui.playing ? set.ui.position : 0))

function assertAt(group: People, beat: number): void {
  for (const one of beats(group))
    ok(Math.abs(one - beat) < 0.3, `${beats(group).join()}, not ${beat}`)
}

for (const [name, start] of Object.entries<(who: Musician) => unknown>({
  Play: (who) => who.do.play({ at: 8 }),
  Record: ({ live }) => live.set.ui.record(true, true),
  'a scene': (who) => who.do.launch({ what: 'scene', id: scene(who, 1) }),
})) {
  test(`whoever comes late and starts with ${name} joins the song where it is`, async (t) => {
    const group = await playing(t)
    const { ann, cleo, clock } = group
    await cleo.do.save({ path: `${cleo.computer.homeDir}/Song.als` })
    await cleo.restartLive()
    await clock.runAsync('5 s')
    const before = ann.live.set.ui.position
    await start(cleo)
    await clock.runAsync('5 s')
    assertAt(group, before + 10)
    // After a stop, the next start is everybody's.
    await cleo.do.stop()
    await clock.runAsync('1 s')
    await cleo.do.play({ at: 32 })
    await clock.runAsync('5 s')
    assertAt(group, 42)
  })
}

test('whoever starts Live again, and the song from the top, is followed as before', async (t) => {
  const { ann, clock, musicians } = await playing(t)
  await ann.do.launch({ what: 'scene', id: scene(ann, 1) })
  await clock.runAsync('5 s')
  await ann.do.stop()
  await ann.do.save({ path: `${ann.computer.homeDir}/Song.als` })
  await ann.restartLive()
  await clock.runAsync('10 s')
  for (const [at, name] of ['Verse', 'Chorus'].entries()) {
    await ann.do.launch({ what: 'scene', id: scene(ann, at) })
    await clock.runAsync('5 s')
    for (const { live } of musicians) {
      const [track] = live.set.tree.order('tracks')
      deepEqual(live.playerFeed.launched.get(track!)?.clip.props.name, name)
    }
  }
})

test('nobody sees a song play on in a Live that has ended', async (t) => {
  const { ann, ben, clock } = await playing(t)
  const isSeen = () =>
    ben.session.client.peers.some(({ name, focus }) => name === 'ann' && focus?.playing)
  deepEqual(isSeen(), true)
  await ann.computer.stopLive()
  await clock.runAsync('1 s')
  deepEqual(isSeen(), false)
})

test('what is done while a line is away for a moment is followed once it is back', async (t) => {
  const group = await playing(t)
  const { ann, ben, clock } = group
  const whileAway = async (act: () => Promise<unknown>): Promise<void> => {
    ben.computer.network.cut()
    clock.after(4000, () => ben.computer.network.restore())
    await clock.runAsync('100 ms')
    await act()
    await clock.runAsync('20 s')
  }
  for (const who of [ann, ben]) {
    for (const [at, name] of ['Verse', 'Chorus'].entries()) {
      await whileAway(() => who.do.launch({ what: 'scene', id: scene(who, at) }))
      for (const { live } of group.musicians) {
        const [track] = live.set.tree.order('tracks')
        deepEqual(live.playerFeed.launched.get(track!)?.clip.props.name, name)
      }
    }
    await whileAway(() => who.do.stop())
    deepEqual(beats(group), [0, 0, 0])
    await whileAway(() => who.do.play({ at: 64 }))
    assertAt(group, ann.live.set.ui.position)
    ok(ann.live.set.ui.position > 100)
  }
})

test('whoever was away for longer moves nobody as they come back, also if they have the name of somebody else', async (t) => {
  const { ann, ben, cleo, clock } = await playing(t, 'ann')
  await cleo.do.stop()
  await clock.runAsync('5 s')
  cleo.computer.network.cut()
  await ann.do.play({ at: 64 })
  await clock.runAsync('30 s')
  cleo.computer.network.restore()
  await clock.runAsync('10 s')
  deepEqual(
    [ann, ben].map(({ live }) => live.set.ui.playing),
    [true, true],
  )
})

for (const [how, awayMs] of [
  ["by a Stop that isn't shared", 0],
  ['while their line is away', 30_000],
] as const)
  test(`no Live records on once whoever pressed Record has ended that ${how}`, async (t) => {
    const { ann, ben, cleo, clock, settle } = await playing(t)
    if (awayMs === 0) ann.session.setSwitch('play', false)
    await settle()
    ann.live.set.ui.record(true, true)
    await clock.runAsync('8 s')
    const others = () => [ben, cleo].map(({ live }) => live.set.ui.recording)
    deepEqual(others(), [true, true])
    if (awayMs > 0) ann.computer.network.cut()
    await ann.do.stop()
    await clock.runAsync(awayMs)
    ann.computer.network.restore()
    await clock.runAsync('10 s')
    deepEqual(others(), [false, false])
  })

test('a jam is recorded and shared once, though whoever began it leaves and has the name of somebody else', async (t) => {
  const { ann, ben, cleo, clock, settle } = await playing(t, 'ann')
  const others = [ann, ben].map(({ live }) => live.set)
  const arranged = () =>
    others.map(({ tree }) => [...tree.all()].filter(({ props }) => props.view === 'arrangement'))
  for (const on of [true, false]) {
    ann.live.set.ui.record(on, true)
    await settle()
  }
  const [first] = arranged()
  cleo.live.set.ui.record(true, true)
  await clock.runAsync('8 s')
  deepEqual(
    others.map(({ ui }) => ui.recording),
    [true, true],
  )
  await clock.finish(cleo.leave())
  await clock.runAsync('8 s')
  ben.live.set.ui.record(false, true)
  await settle()
  deepEqual(
    arranged().map(({ length }) => length - first!.length),
    [1, 1],
  )
})

test('a jam that everyone records stands in the Arrangement once, though the line of whoever began it broke', async (t) => {
  const { ann, ben, clock, settle } = await playing(t)
  ann.live.set.ui.record(true, true)
  await clock.runAsync('8 s')
  ann.computer.network.cut()
  await clock.runAsync('2 s')
  await ann.do.stop()
  await clock.runAsync('2 s')
  ann.computer.network.restore()
  await settle()
  const arranged = ({ live }: Musician) =>
    [...live.set.tree.all()].filter(({ props }) => props.view === 'arrangement').length
  deepEqual([arranged(ann), arranged(ben)], [1, 1])
})

for (const [how, end] of Object.entries<(group: People) => Promise<unknown>>({
  leaves: ({ ann, clock }) => clock.finish(ann.leave()),
  'has their Live end': ({ ann }) => ann.computer.stopLive(),
}))
  test(`what friends go on recording of a jam stays though whoever began it ${how}`, async (t) => {
    const group = await playing(t)
    const { ann, ben, cleo, clock } = group
    const arranged = () =>
      [ben, cleo].map(
        ({ live }) =>
          [...live.set.tree.all()].filter(({ props }) => props.view === 'arrangement').length,
      )
    const record = async (who: Musician): Promise<void> => {
      who.live.set.ui.record(true, true)
      await clock.runAsync('8 s')
    }
    for (const who of [ben, cleo]) {
      await record(who)
      await who.do.stop()
      await clock.runAsync('20 s')
    }
    deepEqual(arranged(), [2, 2])
    await record(ann)
    await end(group)
    await ben.do.launch({ what: 'scene', id: scene(ben, 1) })
    await clock.runAsync('8 s')
    await ben.do.stop()
    await clock.runAsync('20 s')
    deepEqual(arranged(), [4, 4])
  })

test('whoever arranges elsewhere in the song while a friend records a jam keeps their new clips', async (t) => {
  const { ann, ben, clock, settle } = await playing(t)
  const { tree } = ben.live.set
  const track = tree.order('tracks')[0]!
  const [verse] = tree.children(track, 'clip')
  await ann.do.play({ at: 200 })
  ann.live.set.ui.record(true, true)
  await clock.runAsync('8 s')
  for (const start of [0, 400]) await ben.do.pasteTo({ clip: verse!.id, track, start })
  await ann.do.stop()
  await settle()
  for (const { live } of [ann, ben]) {
    const clips = [...live.set.tree.all()].filter(({ props }) => props.view === 'arrangement')
    const places = clips.map(({ props }) => Math.round(Number(props.start) / 100))
    deepEqual(
      places.toSorted((a, b) => a - b),
      [0, 2, 4],
    )
  }
})

for (const [when, setTempo] of Object.entries<(group: People) => Promise<unknown>>({
  'while a Live was busy': async ({ ann, ben }) => {
    void ben.live.do.hang({ ms: 5000 })
    await ann.do.set({ id: 'song', props: { tempo: 90 } })
  },
  'while an app was closed': async ({ ann, ben, clock }) => {
    await ben.do.save({ path: `${ben.computer.homeDir}/Song.als` })
    await clock.finish(ben.leave())
    await ann.do.set({ id: 'song', props: { tempo: 90 } })
    await clock.runAsync('10 s')
    await clock.finish(ben.join())
  },
}))
  test(`songs that are apart since the tempo changed ${when} are brought together by the next launch`, async (t) => {
    const group = await playing(t)
    const { ann, cleo, clock } = group
    await setTempo(group)
    await clock.runAsync('1 min')
    const [hers, his] = beats(group)
    ok(his! - hers! > 2)
    await cleo.do.launch({ what: 'scene', id: scene(cleo, 1) })
    await clock.runAsync('1 s')
    assertAt(group, ann.live.set.ui.position)
  })

test('a song that has no clip yet, and is stopped and started again at once, runs alike for everybody', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  ann.session.setSwitch('play', true)
  await settle()
  for (const gapMs of [80, 160, 240]) {
    await ann.do.play({ at: 8 })
    await clock.runAsync('4 s')
    await ann.do.stop()
    await clock.runAsync(gapMs)
    await ann.do.play({ at: 8 })
    await clock.runAsync('2 s')
    const [hers, his] = [ann, ben].map(({ live }) => live.set.ui.position)
    ok(Math.abs(his! - hers!) < 0.3, `${hers} and ${his} after ${gapMs} ms`)
    await ann.do.stop()
    await settle()
  }
})
