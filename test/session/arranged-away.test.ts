// Somebody arranges clips at home and starts Live again, while others work on the same clips.
import { deepEqual } from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { pause, textOf } from '@vantoro/core'
import { assertSameSets } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { conflictsOf, named, song, statuses, valueOf } from './returning.testing.ts'

type Act = (who: Musician, track: string) => Promise<unknown>
type Clip = [start: number, length: number, plays: string, gain: number]

const change =
  (name: string, props: Record<string, number>): Act =>
  (who) =>
    who.do.set({ id: named(who, name), props })

const trim =
  (at: number): Act =>
  (who) =>
    who.do.crop({ clip: named(who, 'Verse'), at, length: 100 })

/** Leaves the second half of the clip. */
const cutBeginning: Act = async (who) => {
  const clip = named(who, 'Verse')
  await who.do.split({ clip, at: 4 })
  await who.do.erase({ id: clip })
}

const record =
  (start: number): Act =>
  (who, track) =>
    who.do.addClips({
      track,
      props: { view: 'arrangement', start, length: 4 },
      path: who.computer.writeFile('take.wav', 'take'),
    })

async function addClipsAt(starts: number[], { do: hand }: Musician, track: string): Promise<void> {
  for (const start of starts) {
    const props = { view: 'arrangement', start, length: 8, name: `At ${start}` }
    await hand.addClips({ track, props, notes: [{ pitch: 60 + start, start: 1 }] })
  }
}

const insertBars: Act = (who) => who.do.insertTime({ at: 8, length: 4 })

const CUT_VERSE: Clip[] = [
  [4, 4, 'verse', 0.4],
  [12, 4, 'verse', 0.4],
  [16, 4, 'chorus', 0.4],
]

/** What lies in the song then. */
const CASES: [what: string, atHome: Act, others: Act, clips: Clip[]][] = [
  [
    'both ends of a sample over which somebody records at home are as loud as others make it',
    record(2),
    change('Verse', { gain: 0.25 }),
    [
      [0, 2, 'verse', 0.25],
      [2, 4, 'take', 0.4],
      [6, 2, 'verse', 0.25],
      [8, 8, 'chorus', 0.4],
    ],
  ],
  [
    'the end of a sample over whose beginning somebody records at home goes where others drag it',
    record(0),
    change('Verse', { start: 40 }),
    [
      [0, 4, 'take', 0.4],
      [8, 8, 'chorus', 0.4],
      [44, 4, 'verse', 0.4],
    ],
  ],
  [
    'a clip whose beginning is trimmed at home to where others drag it moves as far as they do',
    trim(2),
    change('Verse', { start: 2 }),
    [
      [4, 6, 'verse', 0.4],
      [10, 6, 'chorus', 0.4],
    ],
  ],
  [
    'a clip that is dragged at home to where others trim its beginning moves as far',
    change('Verse', { start: 2 }),
    trim(2),
    [
      [4, 6, 'verse', 0.4],
      [10, 6, 'chorus', 0.4],
    ],
  ],
  [
    'a clip that inserted time moves at home to where others put a copy of it is no such copy',
    (who) => who.do.insertTime({ at: 0, length: 8 }),
    (who) => who.do.duplicate({ id: named(who, 'Chorus') }),
    [
      [8, 8, 'verse', 0.4],
      [16, 8, 'chorus', 0.4],
      [24, 8, 'chorus', 0.4],
    ],
  ],
  [
    'a take that somebody records at home over time that others insert is cut there, too',
    record(6),
    (who) => who.do.insertTime({ at: 8, length: 4 }),
    [
      [0, 6, 'verse', 0.4],
      [6, 2, 'take', 0.4],
      [12, 2, 'take', 0.4],
      [14, 6, 'chorus', 0.4],
    ],
  ],
  [
    'a clip that somebody drags at home across time that others insert is cut there, too',
    change('Verse', { start: 4 }),
    insertBars,
    CUT_VERSE,
  ],
  [
    'a clip that others drag across time that somebody inserts at home is cut there, too',
    insertBars,
    change('Verse', { start: 4 }),
    CUT_VERSE,
  ],
  [
    'a clip that others have replaced by the same one goes where somebody drags it at home',
    change('Verse', { start: 40 }),
    (who, track) => {
      const props = { view: 'arrangement', start: 0, length: 8, name: 'Verse' }
      return who.do.addClips({ track, props, path: who.computer.writeFile('Verse.wav', 'verse') })
    },
    [
      [8, 8, 'chorus', 0.4],
      [40, 8, 'verse', 0.4],
    ],
  ],
  [
    'what others have left of a clip as they deleted time goes with the clip that somebody deletes at home',
    (who) => who.do.erase({ id: named(who, 'Verse') }),
    (who) => who.do.deleteTime({ at: 0, length: 4 }),
    [[4, 8, 'chorus', 0.4]],
  ],
  [
    'what others have left of a clip as they deleted time goes where somebody drags the clip at home, as loud as there',
    async (who, track) => {
      await change('Verse', { gain: 0.25 })(who, track)
      await change('Verse', { start: 40 })(who, track)
    },
    (who) => who.do.deleteTime({ at: 0, length: 4 }),
    [
      [4, 8, 'chorus', 0.4],
      [40, 4, 'verse', 0.25],
    ],
  ],
  [
    'a clip of which others have cut off and deleted the beginning goes where it is dragged at home',
    change('Verse', { start: 40 }),
    cutBeginning,
    [
      [8, 8, 'chorus', 0.4],
      [44, 4, 'verse', 0.4],
    ],
  ],
  [
    'the end of a clip is there once if its beginning is deleted at home and others insert time between them',
    cutBeginning,
    (who) => who.do.insertTime({ at: 4, length: 4 }),
    [
      [8, 4, 'verse', 0.4],
      [12, 8, 'chorus', 0.4],
    ],
  ],
]

for (const [what, atHome, others, clips] of CASES)
  test(what, async (t) => {
    const { ann, ben, clock, settle, away } = await song(t)
    const track = await ann.do.addTracks({ kind: 'audio', name: 'Voice' })
    for (const [start, name] of [
      [0, 'Verse'],
      [8, 'Chorus'],
    ] as const) {
      const path = ann.computer.writeFile(`${name}.wav`, name.toLowerCase())
      const props = { view: 'arrangement', start, length: 8, name }
      await ann.do.addClips({ track, props, path })
    }
    const drums = await ann.do.addTracks({ name: 'Drums' })
    await ann.do.addClips({ track: drums, props: { view: 'arrangement', start: 8, length: 8 } })
    await settle()
    await ben.do.save({})
    await settle(5)
    await away(async () => {
      await clock.finish(ben.restartLive())
      await atHome(ben, named(ben, 'Voice'))
      await others(ann, track)
      await ben.do.save({})
      await clock.finish(ben.restartLive())
    })
    assertSameSets(ann, ben)
    const there = ann.live.set.tree
      .children(track, 'clip')
      .map(({ props }) => [
        props.start,
        props.length,
        readFileSync(textOf(props._path), 'utf8'),
        Number(Number(props.gain).toFixed(5)),
      ])
    deepEqual(
      there.sort(([a], [b]) => Number(a) - Number(b)),
      clips,
    )
    deepEqual(statuses(ben), [])
  })

test('a clip that is dragged at home to where others trim its beginning moves as far, although they still worked as the app closed', async (t) => {
  const { ann, ben, clock, settle, away } = await song(t)
  const track = await ann.do.addTracks({ name: 'Voice', kind: 'audio' })
  const props = { view: 'arrangement', start: 0, length: 8, name: 'Verse' }
  await ann.do.addClips({ track, props, path: ann.computer.writeFile('verse.wav', 'verse') })
  await settle()
  t.mock.method(ben.session.sync, 'release', async () => {
    await change('Verse', { color: 5 })(ann, track)
    await pause(clock, 2500)
  })
  await away(async () => {
    await change('Verse', { start: 2 })(ben, track)
    await trim(2)(ann, track)
    await ben.do.save({})
    await clock.finish(ben.restartLive())
  })
  assertSameSets(ann, ben)
  const [clip] = ann.live.set.tree.children(track, 'clip')
  deepEqual([clip!.props.start, clip!.props.length], [4, 6])
})

for (const [isHome, startMarker] of [
  [true, 0],
  [false, 0],
  [false, 2],
] as const)
  test(`what somebody ${isHome ? 'online' : 'at home'} writes in a clip that another joins with the next one${startMarker ? ', and then slides,' : ''} is in the joined clip`, async (t) => {
    const { ann, ben, track, clock, settle, away } = await song(t)
    await addClipsAt([0, 8], ann, track)
    await settle()
    await ben.do.save({})
    await settle(5)
    const [joins, writes] = isHome ? [ben, ann] : [ann, ben]
    await away(async () => {
      const id = await joins.do.consolidate({ track: named(joins, 'Lead'), at: 0, length: 16 })
      await joins.do.set({ id, props: { startMarker } })
      await writes.do.notes({
        clip: named(writes, 'At 8'),
        add: [{ props: { pitch: 50, start: 4 } }],
      })
      await ben.do.save({})
      await clock.finish(ben.restartLive())
    })
    deepEqual(ben.problems, [])
    deepEqual(statuses(ben), [])
    assertSameSets(ann, ben)
    const { tree } = ann.live.set
    const [joined, ...others] = tree
      .children(track, 'clip')
      .filter(({ props }) => props.view === 'arrangement')
    deepEqual(others, [])
    deepEqual(
      tree.children(joined!.id, 'note').map(({ props }) => [props.pitch, props.start]),
      [
        [60, 1],
        [68, 9],
        [50, 12],
      ],
    )
  })

for (const isHome of [true, false])
  test(`where one colours a clip, and another ${isHome ? 'at home' : 'online'} the one into which they join it, the person decides`, async (t) => {
    const { ann, ben, track, clock, settle, away } = await song(t)
    await addClipsAt([0, 8], ann, track)
    await settle()
    await ben.do.save({})
    await settle(5)
    const [joins, colours] = isHome ? [ben, ann] : [ann, ben]
    await away(async () => {
      const id = await joins.do.consolidate({ track: named(joins, 'Lead'), at: 0, length: 16 })
      // That is the name of the first.
      await joins.do.set({ id, props: { color: 5, name: 'At 0' } })
      await colours.do.set({ id: named(colours, 'At 8'), props: { color: 7, name: 'Bridge' } })
      await ben.do.save({})
      await clock.finish(ben.restartLive())
    })
    const seen = [ann, ben].map((who) => valueOf(who, 'At 0', 'color'))
    deepEqual(seen, isHome ? [7, 5] : [5, 7])
    const conflicts = conflictsOf(ben)
    deepEqual(
      conflicts.list().map(({ what, status }) => [what, status]),
      [['“Lead” › “At 0” › color', 'open']],
    )
    conflicts.keep('mine', 1)
    await settle()
    assertSameSets(ann, ben)
    deepEqual(valueOf(ann, 'At 0', 'color'), seen[1])
  })

for (const [what, others, parts, takes] of [
  // That is apart again.
  ['joined', (who, track) => who.do.consolidate({ track, at: 4, length: 8 }), [[0, 5]], 0],
  [
    'drawn',
    (who, track) => {
      const props = { view: 'arrangement', start: 4, length: 8 }
      return who.do.addClips({ track, props, notes: [{ pitch: 72 }] })
    },
    [
      [0, 4],
      [4, 1],
    ],
    1,
  ],
] satisfies [string, Act, number[][], number][])
  test(`of what others have ${what} only that is silent on which somebody puts a clip at home`, async (t) => {
    const { ann, ben, track, clock, settle, away } = await song(t)
    await addClipsAt([0, 8, 16], ann, track)
    await settle()
    await ben.do.save({})
    await settle(5)
    await away(async () => {
      await others(ann, track)
      await ben.do.set({ id: named(ben, 'At 16'), props: { start: 8 } })
      const props = { view: 'arrangement', start: 5, length: 1 }
      await ben.do.addClips({ track, props, notes: [{ pitch: 96 }] })
      await ben.do.save({})
      await clock.finish(ben.restartLive())
    })
    await settle(30)
    assertSameSets(ann, ben)
    const clips = ann.live.set.tree.children(track, 'clip')
    const heard = clips.filter(({ props }) => props.view === 'arrangement' && !props.take)
    deepEqual(
      heard
        .map(({ props }) => [props.start, props.length])
        .sort(([a], [b]) => Number(a) - Number(b)),
      [...parts, [5, 1], [6, 2], [8, 8]],
    )
    deepEqual(clips.filter(({ props }) => props.take).length, takes)
  })

for (const isHome of [true, false])
  test(`a clip that somebody ${isHome ? 'at home' : 'online'} puts into bars which another deletes is in a take lane, as far as something lies there`, async (t) => {
    const { ann, ben, track, settle, away } = await song(t)
    const drums = await ann.do.addTracks({ name: 'Drums' })
    await addClipsAt([0, 8, 16], ann, track)
    await addClipsAt([0, 8, 16], ann, drums)
    await settle()
    const [puts, deletes] = isHome ? [ben, ann] : [ann, ben]
    await away(async () => {
      const props = { view: 'arrangement', start: 6, length: 4, name: 'Fill' }
      await puts.do.addClips({ track: named(puts, 'Lead'), props, notes: [{ pitch: 96 }] })
      await deletes.do.deleteTime({ at: 8, length: 8 })
    })
    assertSameSets(ann, ben)
    deepEqual(statuses(ben), [])
    const clips = ann.live.set.tree.children(track, 'clip').map(({ props }) => props)
    deepEqual(
      clips
        .filter(({ view }) => view === 'arrangement')
        .map(({ start, length, take }) => [start, length, take !== undefined])
        .sort(([a, , isAside], [b]) => Number(a) - Number(b) || (isAside ? 1 : -1)),
      [
        [0, 6, false],
        [6, 2, false],
        [6, 4, true],
        [8, 8, false],
      ],
    )
    deepEqual(ben.takesMoved, 1)
  })

test('a note that others delete while somebody splits its clip at home is in neither part', async (t) => {
  const { ann, ben, track, clock, settle, away } = await song(t)
  const props = { view: 'arrangement', start: 0, length: 8, name: 'Verse' }
  await ann.do.addClips({ track, props, notes: [{ pitch: 60 }, { pitch: 62, start: 5 }] })
  await settle()
  await away(async () => {
    const [note] = ann.live.set.tree.children(named(ann, 'Verse'), 'note')
    await ann.do.erase({ id: note!.id })
    await ben.do.split({ clip: named(ben, 'Verse'), at: 4 })
    await ben.do.save({})
    await clock.finish(ben.restartLive())
  })
  await settle()
  deepEqual(ben.problems, [])
  assertSameSets(ann, ben)
})

test('what somebody writes at home into what others duplicate meanwhile is there once', async (t) => {
  const { ann, ben, track, settle, away } = await song(t)
  const props = { view: 'arrangement', start: 0, length: 8, name: 'Verse' }
  await ann.do.addClips({ track, props, notes: [{ pitch: 60, start: 5 }] })
  await settle()
  await away(async () => {
    await ann.do.duplicateTime({ at: 4, length: 4 })
    await ben.do.notes({ clip: named(ben, 'Verse'), add: [{ props: { pitch: 72, start: 6 } }] })
  })
  await settle()
  assertSameSets(ann, ben)
  const { tree } = ann.live.set
  const copied = tree.children(track, 'clip').filter(({ props }) => Number(props.start) > 0)
  const written = copied.map(({ id, props: { start } }) => {
    const notes = tree.children(id, 'note')
    return [start, notes.filter(({ props: { pitch } }) => pitch === 72).length]
  })
  deepEqual(Object.fromEntries(written), { 4: 1, 8: 0 })
})

test('time that others insert right after the app closes also moves the loops of which somebody adds another at home', async (t) => {
  const { ann, ben, track, clock, settle, away } = await song(t)
  const loop = (start: number) => ({
    props: { view: 'arrangement', start, length: 8 },
    notes: [{ pitch: 60 }],
  })
  for (const start of [0, 8, 16, 24]) await ann.do.addClips({ track, ...loop(start) })
  await addClipsAt([0, 16], ann, await ann.do.addTracks({ name: 'Drums' }))
  await settle()
  await ben.do.save({})
  await settle(5)
  await away(async () => {
    await ann.do.insertTime({ at: 8, length: 8 })
    await ben.do.addClips({ track: named(ben, 'Lead'), ...loop(32) })
    await ben.do.save({})
    await clock.finish(ben.restartLive())
  })
  assertSameSets(ann, ben)
  const clips = ann.live.set.tree.children(track, 'clip').map(({ props }) => props)
  const starts = clips.flatMap(({ view, start }) => (view === 'arrangement' ? Number(start) : []))
  deepEqual(
    starts.sort((a, b) => a - b),
    [0, 16, 24, 32, 40],
  )
})

test('what others write in a loop is in it though an equal one of another colour was deleted with its time at home', async (t) => {
  const { ann, ben, clock, settle, away } = await song(t)
  const track = await ann.do.addTracks({ name: 'Loops' })
  const clips: string[] = []
  for (const color of [1, 2, 3, 4]) {
    const props = { view: 'arrangement', start: 8 * clips.length, length: 8, color }
    clips.push(await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] }))
  }
  await settle()
  await ben.do.save({})
  await settle(5)
  await away(async () => {
    await clock.finish(ben.restartLive())
    await ben.do.deleteTime({ at: 8, length: 8 })
    await ann.do.notes({ clip: clips[2]!, add: [{ props: { pitch: 72, start: 3, duration: 1 } }] })
    await ben.do.save({})
    await clock.finish(ben.restartLive())
  })
  assertSameSets(ann, ben)
  const { tree } = ann.live.set
  const there = tree
    .children(track, 'clip')
    .map(({ id, props }) => [props.start, props.color, tree.children(id, 'note').length])
  deepEqual(there, [
    [0, 1, 1],
    [8, 3, 2],
    [16, 4, 1],
  ])
})

test('a loop that somebody drags at home over others stays whole, though they play the same and time is deleted there', async (t) => {
  const { ann, ben, settle, away } = await song(t)
  const track = await ann.do.addTracks({ name: 'Loops' })
  const notes = [1, 3, 5, 7].map((start) => ({ pitch: 60, start }))
  for (const start of [0, 8, 16, 24]) {
    await ann.do.add({ type: 'locator', props: { time: start, name: `At ${start}` } })
    await ann.do.addClips({ track, props: { view: 'arrangement', start, length: 8 }, notes })
  }
  await settle()
  await away(async () => {
    const [first] = ben.live.set.tree.children(named(ben, 'Loops'), 'clip')
    await ben.do.set({ id: first!.id, props: { start: 8 } })
    await ann.do.deleteTime({ at: 8, length: 4 })
  })
  assertSameSets(ann, ben)
  const heard = ann.live.set.tree
    .children(track, 'clip')
    .flatMap(({ props }) => (props.take ? [] : [[props.start, props.length, props.startMarker]]))
  deepEqual(
    heard.sort(([a], [b]) => Number(a) - Number(b)),
    [
      [8, 8, 0],
      [16, 4, 4],
      [20, 8, 0],
    ],
  )
})
