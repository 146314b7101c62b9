// Two people rearrange the same bars at the same moment. Whatever stands afterwards, each note is heard once.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { assertSameSets, automationOf, band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'

const CLIPS = 8

const trackOf = ({ live }: Musician): string => live.set.tree.order('tracks')[0]!

/** The pitches of all notes that the first track plays. */
function heard(musician: Musician): number[] {
  const { tree } = musician.live.set
  const clips = tree.children(trackOf(musician), 'clip').filter(({ props }) => !props.take)
  const pitches = clips.flatMap(({ id, props }) => {
    const from = Number(props.startMarker)
    const plays = (start: unknown): boolean =>
      Number(start) >= from && Number(start) < from + Number(props.length)
    const notes = tree.children(id, 'note').filter((note) => plays(note.props.start))
    return notes.map((note) => Number(note.props.pitch))
  })
  return pitches.sort((a, b) => a - b)
}

for (const seed of [101, 113, 301, 305])
  test(`gestures that cross lose and double no notes (seed ${seed})`, async (t) => {
    const people = { ann: { live: { tracks: 1 } }, ben: {} }
    const { ann, ben, clock, random, settle } = await band(t, { seed, people })
    for (let part = 0; part < CLIPS; part++) {
      const props = { view: 'arrangement', start: part * 8, length: 8 }
      const notes = [0, 1].map((half) => ({
        pitch: 40 + 2 * part + half,
        start: 1.5 + 4 * half,
        duration: 1,
      }))
      await ann.do.addClips({ track: trackOf(ann), props, notes })
    }
    await settle()
    const song = heard(ann)
    for (let round = 0; round < 20; round++) {
      const latency = 5 + random.int(300)
      const done: string[] = []
      for (const who of [ann, ben]) who.computer.network.latency = [latency, latency]
      // Until the relay has measured it.
      await clock.runAsync(31_000)
      for (const who of [ann, ben]) {
        const [at, length] = [4 * random.int(CLIPS * 2), 4 + 4 * random.int(4)]
        const track = trackOf(who)
        const clips = who.live.set.tree.children(track, 'clip')
        const gesture = random.pick(['insertTime', 'consolidate', 'split'] as const)
        done.push(`${who.name}: ${gesture} ${at} ${length}`)
        if (gesture === 'insertTime') await who.do.insertTime({ at, length })
        else if (gesture === 'consolidate') await who.do.consolidate({ track, at, length })
        else {
          const { id, props } = random.pick(clips.filter((clip) => Number(clip.props.length) > 2))
          await who.do.split({ clip: id, at: Number(props.start) + 1 })
        }
        await clock.runAsync(random.int(250))
      }
      await settle()
      assertSameSets(ann, ben)
      assert.deepEqual(heard(ann), song, `${latency} ms, ${done.join(', ')}`)
    }
  })

test("who did the same a moment later doesn't take it back from the first with Undo", async (t) => {
  const people = { ann: { live: { tracks: 1 } }, ben: {} }
  const { ann, ben, clock, settle } = await band(t, { people })
  for (const start of [0, 8, 16])
    await ann.do.addClips({ track: trackOf(ann), props: { view: 'arrangement', start, length: 8 } })
  await settle()
  for (const who of [ann, ben]) who.computer.network.latency = [80, 80]
  const clipsOf = (who: Musician) => who.live.set.tree.children(trackOf(who), 'clip')
  const state = (): unknown[] => [
    ...clipsOf(ben).map(({ props }) => props.start),
    ben.live.set.tree.get(trackOf(ben))?.props.mute,
  ]
  const gestures: [(who: Musician) => Promise<unknown>, unknown[]][] = [
    [({ do: hand }) => hand.insertTime({ at: 8, length: 4 }), [0, 12, 20, false]],
    [(who) => who.do.set({ id: clipsOf(who)[2]!.id, props: { start: 100 } }), [0, 12, 100, false]],
    [(who) => who.do.set({ id: trackOf(who), props: { mute: true } }), [0, 12, 100, true]],
    [(who) => who.do.erase({ id: clipsOf(who)[0]!.id }), [12, 100, true]],
  ]
  for (const [gesture, expected] of gestures) {
    await clock.finish(gesture(ben))
    await clock.runAsync('10 ms')
    await clock.finish(gesture(ann))
    await clock.runAsync('1 s')
    const { done, message } = await clock.finish(ann.session.undo.undoStep())
    assert.ok(!done, message)
    await settle()
    assert.deepEqual(state(), expected)
    assertSameSets(ann, ben)
  }
})

test('Undo of a delete brings back what others had done just before it, too', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const props = { view: 'arrangement', start: 0, length: 8 }
  await ann.do.addClips({ track: trackOf(ann), props })
  await settle()
  const clipOf = (who: Musician) => who.live.set.tree.children(trackOf(who), 'clip')[0]!
  for (const [color, wait] of [50, 70, 90, 110].entries()) {
    await clock.finish(ann.do.set({ id: clipOf(ann).id, props: { color } }))
    await clock.runAsync(wait)
    await clock.finish(ben.do.erase({ id: clipOf(ben).id }))
    await settle()
    await clock.finish(ben.session.undo.undoStep())
    await settle()
    assert.equal(clipOf(ann).props.color, color, `deleted after ${wait} ms`)
  }
})

test('Undo of a deleted track also brings back what others did in it before they heard of that', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: {} },
  })
  const target = 'mixer:pan'
  await ann.do.draw({ id: trackOf(ann), target, points: [[2, 0.5]] })
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [80, 80]
  const points = [2, 4, 6].map((beat) => [beat, 0.5])
  const acts: [ms: number, (id: string) => unknown][] = [
    [0, (id) => ben.do.addClips({ track: id, props: { view: 'arrangement', start: 0 } })],
    [0, (id) => ben.do.draw({ id, target, points: points.slice(0, 2) })],
    // The session has lost the track, and their Live still shows it.
    [180, (id) => ben.do.draw({ id, target, points })],
  ]
  for (const [ms, act] of acts) {
    void ann.do.erase({ id: trackOf(ann) })
    await clock.runAsync(`${ms} ms`)
    void act(trackOf(ben))
    await clock.runAsync('2 s')
    await clock.finish(ann.session.undo.undoStep())
    await settle()
  }
  assertSameSets(ann, ben)
  const { tree } = ann.live.set
  assert.equal(tree.children(trackOf(ann), 'clip').length, 1)
  assert.deepEqual(tree.lane(trackOf(ann), target)?.points?.slice(-3), points)
})

for (const isCovered of [false, true])
  test(`a note is heard that somebody writes in a clip as another ${isCovered ? 'draws one over its middle' : 'cuts it and writes in the new part'}`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, {
      people: { ann: { live: { tracks: 1 } }, ben: {} },
    })
    const noteAt = (pitch: number, start: number) => ({ pitch, start, duration: 1 })
    const props = { view: 'arrangement', start: 0, length: 8 }
    const clip = await ann.do.addClips({ track: trackOf(ann), props, notes: [noteAt(60, 5)] })
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [80, 80]
    await ann.do.notes({ clip, add: [{ props: noteAt(62, 6) }] })
    await clock.runAsync('40 ms')
    const track = trackOf(ben)
    const clips = () => ben.live.set.tree.children(track, 'clip')
    if (isCovered)
      void ben.do.addClips({
        track,
        props: { ...props, start: 2, length: 2 },
        notes: [noteAt(64, 0)],
      })
    else {
      void ben.do.split({ clip: clips()[0]!.id, at: 4 })
      await clock.runAsync('1 ms')
      const part = clips().find((one) => one.props.start === 4)!
      void ben.do.notes({ clip: part.id, add: [{ props: noteAt(64, 7) }] })
    }
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(heard(ann), [60, 62, 64])
  })

// Their app hears of it after it has cut the clip, or before Live shows it.
for (const wait of [20, 100])
  test(`a note stays deleted or changed that somebody edits ${wait} ms before another draws a clip over the middle of its clip`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, {
      people: { ann: { live: { tracks: 1 } }, ben: {} },
    })
    const props = { view: 'arrangement', start: 0, length: 8 }
    const notes = [5, 6, 7].map((start) => ({ pitch: 60 + start, start, duration: 0.5 }))
    const clip = await ann.do.addClips({ track: trackOf(ann), props, notes })
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [50, 50]
    const [deleted, changed] = ann.live.set.tree.children(clip, 'note').map(({ id }) => id)
    await ann.do.notes({
      clip,
      remove: [deleted!],
      modify: [{ id: changed!, props: { pitch: 80, start: 4 } }],
    })
    await clock.runAsync(wait)
    const drawn = { ...props, start: 2, length: 2 }
    void ben.do.addClips({ track: trackOf(ben), props: drawn, notes: [{ pitch: 50 }] })
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(heard(ann), [50, 67, 80])
  })

for (const isDeletedFirst of [false, true])
  test(`a clip is gone that one ${isDeletedFirst ? 'deletes before another cuts' : 'has cut before another deletes'} it, and Undo brings back all of it`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, {
      people: { ann: { live: { tracks: 1 } }, ben: {} },
    })
    const track = trackOf(ann)
    const props = { view: 'arrangement', start: 0, length: 8 }
    const clip = await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
    await settle()
    const theirs = ben.live.set.tree.children(trackOf(ben), 'clip')[0]!.id
    const acts = [() => ann.do.split({ clip, at: 4 }), () => ben.do.erase({ id: theirs })] as const
    const [first, second] = isDeletedFirst ? acts.toReversed() : acts
    void first!()
    await clock.runAsync(isDeletedFirst ? '60 ms' : '10 ms')
    void second!()
    await settle()
    assertSameSets(ann, ben)
    const beats = () =>
      ann.live.set.tree
        .children(track, 'clip')
        .reduce((sum, { props: { length } }) => sum + Number(length), 0)
    assert.equal(beats(), 0)
    await clock.finish(ben.session.undo.undoStep())
    await settle()
    assert.equal(beats(), 8)
  })

test('Undo of a split that the session refused, as another had just split the clip, cuts nothing off it', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const props = { view: 'arrangement', start: 0, length: 8 }
  await ann.do.addClips({ track: trackOf(ann), props, notes: [{ pitch: 60 }] })
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [20, 20]
  const clipsOf = (who: Musician) => who.live.set.tree.children(trackOf(who), 'clip')
  void ben.do.split({ clip: clipsOf(ben)[0]!.id, at: 6 })
  await clock.runAsync('40 ms')
  void ann.do.split({ clip: clipsOf(ann)[0]!.id, at: 4 })
  await settle()
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(new Set(clipsOf(ann).map(({ props: now }) => now.length)), new Set([6, 2]))
})

test('a consolidated clip that the session refuses takes nothing along that others have just cut', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  for (const start of [0, 8, 16]) {
    const props = { view: 'arrangement', start, length: 8 }
    const notes = [1, 5].map((beat) => ({ pitch: 60 + start + beat, start: beat, duration: 1 }))
    await ann.do.addClips({ track: trackOf(ann), props, notes })
  }
  await settle()
  const song = heard(ann)
  for (const { computer } of [ann, ben]) computer.network.latency = [80, 80]
  for (const wait of [190, 200, 210]) {
    void ann.do.insertTime({ at: 4, length: 4 })
    await clock.runAsync(wait)
    void ben.do.consolidate({ track: trackOf(ben), at: 0, length: 16 })
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(heard(ann), song, `after ${wait} ms`)
  }
})

for (const { deleted, drawn, left, isHeard } of [
  { deleted: 12, drawn: 14, left: [40, 52, 56, 58, 62, 64], isHeard: false },
  // The app has heard of that, and Live is yet to show it.
  { deleted: 8, drawn: 8, left: [40, 48, 56, 64], isHeard: true },
])
  test(`a clip drawn at beat ${drawn} just as others delete time at beat ${deleted} leaves what came there in a take lane`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, {
      people: { ann: { live: { tracks: 1 } }, ben: {} },
    })
    const pitches = (from: number, to: number) =>
      Array.from({ length: to - from }, (_, place) => from + place)
    const add = (who: Musician, pitch: number, start: number, length: number) =>
      who.do.addClips({
        track: trackOf(who),
        props: { view: 'arrangement', start, length },
        notes: pitches(0, length).map((beat) => ({
          pitch: pitch + beat,
          start: beat,
          duration: 0.5,
        })),
      })
    for (const start of [0, 8, 16]) await add(ann, 40 + start, start, 8)
    await settle()
    const last = ben.live.set.tree.children(trackOf(ben), 'clip').at(-1)!
    await ann.do.deleteTime({ at: deleted, length: 4 })
    const { client, sync } = ben.session
    if (isHeard)
      await clock.until(() => client.doc.get(sync.ids.toDoc(last.id))?.props.start === 12)
    else await clock.runAsync(20)
    await add(ben, 100, drawn, 4)
    await settle()
    assertSameSets(ann, ben)
    const rest = left.flatMap((to, i) => (i % 2 ? pitches(left[i - 1]!, to) : []))
    assert.deepEqual(heard(ann), [...rest, ...pitches(100, 104)])
    const { tree } = ann.live.set
    const take = tree.children(trackOf(ann), 'clip').find(({ props }) => props.take)
    assert.equal(tree.children(take?.id ?? '', 'note').length, 8)
  })

test('the end that somebody cuts off a clip stays away though others insert time at that very beat', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const notes = [60, 64].map((pitch, half) => ({ pitch, start: 1 + 4 * half, duration: 1 }))
  const props = { view: 'arrangement', start: 8, length: 8 }
  for (const start of [8, 16])
    await ann.do.addClips({ track: trackOf(ann), props: { ...props, start }, notes })
  await settle()
  await ann.do.insertTime({ at: 12, length: 4 })
  await clock.runAsync(20)
  const clip = ben.live.set.tree
    .children(trackOf(ben), 'clip')
    .find((one) => one.props.start === 8)!
  await ben.do.set({ id: clip.id, props: { length: 4 } })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(heard(ann), [60, 60, 64])
})

test('a clip that somebody cuts in two stays in place though others insert time behind it, also as its track’s neighbour is trimmed', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: {} },
  })
  const clipAt = ({ live: { set } }: Musician, track: number, beat: number): string =>
    set.tree
      .children(set.tree.order('tracks')[track]!, 'clip')
      .find(({ props }) => props.start === beat)!.id
  for (const track of ann.live.set.tree.order('tracks'))
    for (const start of [0, 8, 16])
      await ann.do.addClips({ track, props: { view: 'arrangement', start, length: 8 } })
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [150, 150]
  await ben.do.crop({ clip: clipAt(ben, 1, 8), at: 9, length: 7 })
  await clock.runAsync(200)
  await ben.do.split({ clip: clipAt(ben, 0, 8), at: 10 })
  await ann.do.insertTime({ at: 16, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  const starts = ann.live.set.tree.children(trackOf(ann), 'clip').map(({ props }) => props.start)
  assert.deepEqual(new Set(starts), new Set([0, 8, 10, 20]))
})

test('a clip is cut once where two insert as much time at once, also if a busy Live was just getting another clip', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: { live: { slowApplyTicks: 40 } } },
  })
  const clipsOn = ({ live: { set } }: Musician, track: number) =>
    set.tree.children(set.tree.order('tracks')[track]!, 'clip')
  const add = (track: number, start: number): Promise<string> => {
    const props = { view: 'arrangement', start, length: 8 }
    return ann.do.addClips({ track: ann.live.set.tree.order('tracks')[track]!, props })
  }
  for (const start of [8, 16]) await add(0, start)
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [120, 120]
  await add(1, 24)
  await clock.until(() => clipsOn(ben, 1).length > 0)
  // His Live tells of that only once it has carried out what it got.
  void ben.do.insertTime({ at: 12, length: 8 })
  await clock.runAsync(100)
  await ann.do.insertTime({ at: 12, length: 8 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(new Set(clipsOn(ann, 0).map(({ props }) => props.start)), new Set([8, 20, 24]))
})

test('what a new clip covers is cut where it is, though others have cut it and moved its end just before', async (t) => {
  const people = { ann: { live: { tracks: 1 } }, ben: {} }
  const { ann, ben, clock, settle } = await band(t, { people })
  const add = (who: Musician, start: number, notes: { pitch: number; start?: number }[]) => {
    const props = { view: 'arrangement', start, length: 2 * notes.length }
    return who.do.addClips({ track: trackOf(who), props, notes })
  }
  const song = [51, 53, 55, 57].map((pitch, place) => ({ pitch, start: 2 * place + 1.1 }))
  await add(ann, 8, song)
  await settle()
  for (const who of [ann, ben]) who.computer.network.latency = [270, 270]
  // Until the relay has measured it.
  await clock.runAsync(31_000)
  await add(ben, 6, [{ pitch: 70 }, { pitch: 70 }])
  await add(ann, 7, [{ pitch: 80 }, { pitch: 80 }])
  await clock.runAsync('300 ms')
  await ben.do.insertTime({ at: 13, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(
    heard(ann).filter((pitch) => pitch < 60),
    [53, 55, 57],
  )
})

test('what launched clips play is recorded though others have just changed notes beneath, and refused are only copies of that', async (t) => {
  const people = { ann: { live: { tracks: 1 } }, ben: {} }
  const { ann, ben, clock, settle } = await band(t, { people })
  const scene = ann.live.set.tree.order('scenes')[0]!
  const track = trackOf(ann)
  const props = { view: 'session', scene, name: 'Riff', length: 4 }
  const riff = await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
  const old = { view: 'arrangement', start: 0, name: 'Old', length: 400 }
  await ann.do.addClips({ track, props: old, notes: [{ pitch: 40 }] })
  await settle()
  await clock.finish(ann.do.launch({ what: 'scene', id: scene }))

  const clipsOf = (who: Musician, name: string) =>
    who.live.set.tree
      .children(trackOf(who), 'clip')
      .filter(({ props }) => props.view === 'arrangement' && props.name === name)
      .sort((a, b) => Number(a.props.start) - Number(b.props.start))
  const soften = (clip: string): Promise<unknown> => {
    const [note] = ben.live.set.tree.children(clip, 'note')
    return ben.do.set({ id: note!.id, props: { velocity: 20 } })
  }
  const write = (clip: string) =>
    ben.do.notes({ clip, add: [{ props: { pitch: 50, start: 390 } }] })
  const empty = (clip: string) =>
    ben.do.erase({ id: ben.live.set.tree.children(clip, 'note')[0]!.id })
  const beneath = [soften, write, empty]
  for (const [recorded, act] of beneath.entries()) {
    ann.live.set.ui.record(true, true)
    await clock.runAsync('8 s')
    await clock.finish(act(clipsOf(ben, 'Old')[recorded]!.id))
    await clock.runAsync('50 ms')
    ann.live.set.ui.record(false, true)
    await settle()
    assert.equal(clipsOf(ben, 'Riff').length, recorded + 1)
    assertSameSets(ann, ben)
  }

  const last = (name: string) => {
    const { id: clip, props } = clipsOf(ben, name).at(-1)!
    return { clip, at: Number(props.start), length: Number(props.length) }
  }
  const places = () =>
    ['Riff', 'Old'].map((name) =>
      clipsOf(ben, name).map(({ props }) => [props.start, props.length]),
    )
  const { at, length } = last('Riff')
  const copies = [
    [
      () => ben.do.set({ id: last('Old').clip, props: { length: 20 } }),
      () => ann.do.duplicateTime({ at, length }),
    ],
    [
      () => soften(last('Riff').clip),
      () => ann.do.split({ clip: clipsOf(ann, 'Riff').at(-1)!.id, at: at + 4 }),
    ],
    // What lies behind it would go as well.
    [
      () => ben.do.split({ clip: last('Old').clip, at: at + length + 2 }),
      () => ann.do.pasteTo({ clip: riff, track, start: at + length }),
    ],
  ] as const
  for (const [act, copy] of copies) {
    await clock.finish<unknown>(act())
    const song = places()
    await clock.runAsync('100 ms')
    await clock.finish<unknown>(copy())
    await settle()
    assert.deepEqual(places(), song)
    assertSameSets(ann, ben)
  }
})

test('a bar is deleted for everybody while the take of somebody who has just inserted one is uploaded', async (t) => {
  const people = { ann: { live: { tracks: 1 } }, ben: {} }
  const { ann, ben, clock, settle } = await band(t, { people })
  const voice = await ann.do.addTracks({ kind: 'audio' })
  for (const start of [0, 8, 16])
    await ann.do.addClips({ track: trackOf(ann), props: { view: 'arrangement', start, length: 8 } })
  await settle()
  ben.computer.network.bytesPerSecond = 20_000
  await ben.do.play({ at: 64 })
  const clip = await ben.do.record({ track: voice })
  await clock.runAsync('4 s')
  await ben.do.finishTake({ clip, seconds: 4 })
  await ben.do.insertTime({ at: 0, length: 4 })
  await clock.runAsync('5 s')
  await ann.do.deleteTime({ at: 8, length: 4 })
  await settle(60)
  assertSameSets(ann, ben)
  const clips = ben.live.set.tree.children(trackOf(ben), 'clip')
  assert.deepEqual(new Set(clips.map(({ props }) => props.start)), new Set([4, 8, 16]))
})

/** At beat 64, behind a clip on another track. */
async function benRecords(t: TestContext) {
  const people = { ann: { live: { tracks: 1 } }, ben: {} }
  const made = await band(t, { people })
  const { ann, ben, settle } = made
  const voice = await ann.do.addTracks({ kind: 'audio' })
  await ann.do.addClips({ track: trackOf(ann), props: { view: 'arrangement', length: 8 } })
  await settle()
  await ben.do.play({ at: 64 })
  const clip = await ben.do.record({ track: voice })
  return { ...made, clip }
}

test('while somebody records, what others move again and again is looked at once a second', async (t) => {
  const { ann, ben, clock, settle, clip } = await benRecords(t)
  for (let times = 0; times < 5; times++) {
    await ann.do.insertTime({ at: 0, length: 4 })
    await clock.runAsync('2 s')
  }
  const looks = t.mock.method(ben.session.client, 'unconfirmedEdits')
  await clock.runAsync('10 s')
  assert.ok(looks.mock.callCount() <= 20, `${looks.mock.callCount()} looks`)
  await ben.do.finishTake({ clip, seconds: 20 })
  await settle()
  assertSameSets(ann, ben)
})

test('whoever records draws where they see the clips, once others have taken back the bar that they inserted', async (t) => {
  const { ann, ben, clock, settle, clip } = await benRecords(t)
  await ann.do.insertTime({ at: 0, length: 4 })
  await clock.runAsync('3 s')
  await ann.do.undo()
  await clock.runAsync('300 ms')
  await ben.do.draw({ id: trackOf(ben), target: 'mixer:pan', points: [[2, 0.5]] })
  await ben.do.finishTake({ clip, seconds: 4 })
  await settle()
  assertSameSets(ann, ben)
  const drawn = [...automationOf(ann.live).values()].map(({ points }) => points)
  assert.deepEqual(drawn, [[[2, 0.5]]])
})
