// One side inserts or deletes time while the other draws automation, and one of them is away.
import { deepEqual, equal, ok } from 'node:assert/strict'
import { test } from 'node:test'
import type { Point } from '@vantoro/core'
import { assertSameSets } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { change, has, named, song, statuses, valueOf } from './returning.testing.ts'

const pointsOf = (who: Musician, target: string): Point[] =>
  (who.live.set.tree.lane(named(who, 'Lead'), target)?.points ?? []).filter(([beat]) => beat! >= 0)

async function draw(who: Musician, target: string, added: Point[]): Promise<void> {
  const points = [...pointsOf(who, target), ...added].sort(([a], [b]) => a! - b!)
  await who.do.draw({ id: named(who, 'Lead'), target, points })
}

const ofTrack = (start: number, track: string): string => `At ${start} of ${track}`

/** Puts clips of eight beats at these, in the track and in a second one, whose id it gives. */
async function twoTracks(
  { do: hand }: Musician,
  track: string,
  starts: readonly number[],
  nameOf = (start: number, _track: string): string => `At ${start}`,
): Promise<string> {
  const drums = await hand.addTracks({ name: 'Drums' })
  for (const start of starts)
    for (const parent of [track, drums]) {
      const props = { view: 'arrangement', start, length: 8, name: nameOf(start, parent) }
      await hand.addClips({ track: parent, props, notes: [{ pitch: 60 + start }] })
    }
  return drums
}

for (const [gesture, beats] of [
  ['insertTime', [4, 24, 28]],
  ['deleteTime', [4, 16, 20]],
] as const)
  for (const isAway of [true, false]) {
    const what = isAway ? 'somebody away draws' : 'is drawn while somebody is away'
    test(`automation that ${what} moves once with the other side's time: ${gesture}`, async (t) => {
      const { ann, ben, track, clock, logged, settle } = await song(t)
      const [draws, arranges] = isAway ? [ben, ann] : [ann, ben]
      for (const start of [0, 8, 16, 24]) {
        const props = { view: 'arrangement', start, length: 8, name: `At ${start}` }
        await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
      }
      const first: Point[] = [
        [4, 0.25],
        [20, 0.5],
      ]
      await draw(ann, 'mixer:volume', first)
      await settle()
      await clock.finish(ben.leave())
      await arranges.do[gesture]({ at: 8, length: 4 })
      await draw(draws, 'mixer:volume', [[24, 0.75]])
      await draw(draws, 'mixer:pan', [...first, [24, 0.75]])
      await change(draws, 'At 0', { start: 40 })
      await clock.runAsync('2 s')
      ben.computer.network.latency = [500, 500]
      const joined = ben.join()
      await clock.until(() => ben.session.client.isMerging)
      await draw(ann, 'mixer:volume', [[2, 1]])
      await clock.finish(joined)
      await settle()
      ok(logged.some(({ message }) => message.startsWith('merging offline changes again')))
      assertSameSets(ann, ben)
      // What Ann drew on the clip that Ben had dragged at home went with that.
      deepEqual(
        ['mixer:volume', 'mixer:pan'].map((id) => pointsOf(ann, id).map(([beat]) => beat)),
        [isAway ? [...beats, 42] : [2, ...beats], beats],
      )
      deepEqual(statuses(ben), [])
    })
  }

for (const gesture of ['drags', 'trims'] as const)
  for (const isAway of [true, false])
    test(`automation stays where it is drawn${isAway ? ' by somebody away' : ''} while another ${gesture} the last clips`, async (t) => {
      const { ann, ben, track, clock, settle } = await song(t)
      const drums = await ann.do.addTracks({ name: 'Drums' })
      for (const [parent, start] of [
        [drums, 0],
        [track, 0],
        [track, 32],
        [gesture === 'drags' ? track : drums, 40],
      ] as const) {
        const props = { view: 'arrangement', start, length: 8, name: `At ${start}` }
        await ann.do.addClips({ track: parent, props, notes: [{ pitch: 60 + start }] })
      }
      await ann.do.draw({ id: drums, target: 'mixer:volume', points: [[44, 0.5]] })
      await settle()
      if (isAway) await clock.finish(ben.leave())
      const points: Point[] = [
        [44, 0.25],
        [50, 0.75],
      ]
      await ben.do.draw({ id: named(ben, 'Drums'), target: 'mixer:volume', points })
      await clock.runAsync('300 ms')
      for (const start of [40, 32]) {
        const clip = named(ann, `At ${start}`)
        if (gesture === 'drags') void ann.do.set({ id: clip, props: { start: start + 8 } })
        else void ann.do.crop({ clip, at: start + 4, length: 8 })
      }
      await clock.runAsync('3 s')
      if (isAway) await clock.finish(ben.join())
      await settle()
      assertSameSets(ann, ben)
      deepEqual(ann.live.set.tree.lane(drums, 'mixer:volume')?.points.slice(-2), points)
      deepEqual(statuses(ben), [])
    })

type Gesture = 'insertTime' | 'deleteTime' | 'duplicateTime'
type Moves = readonly [gesture: Gesture, at: number, length?: number]

for (const [how, first, second, beats] of [
  // The second is refused, and its person told.
  ['at once', ['insertTime', 8], ['insertTime', 24], [0, 12, 20, 28, 36]],
  ['at once, with late lanes', ['deleteTime', 16], ['deleteTime', 8], [0, 8, 16, 20, 28]],
  ['a broken line', ['insertTime', 8], ['insertTime', 24], [0, 12, 20, 32, 40]],
  ['a broken line', ['insertTime', 28], ['insertTime', 12], [0, 8, 16, 20, 28, 36, 40]],
  ['a broken line', ['insertTime', 24], ['insertTime', 24], [0, 8, 16, 28, 36]],
  ['a return', ['deleteTime', 24], ['deleteTime', 8], [0, 8, 12, 20, 24]],
  ['a return', ['insertTime', 24], ['deleteTime', 12], [0, 8, 12, 24, 32]],
  ['a return with another Live', ['insertTime', 8], ['insertTime', 24], [0, 12, 20, 32, 40]],
  ['a return with another Live', ['insertTime', 24], ['insertTime', 8], [0, 12, 20, 32, 40]],
  // What is moved at home stands where others have copied it to.
  [
    'a return with another Live',
    ['duplicateTime', 8, 8],
    ['insertTime', 8, 8],
    [0, 16, 24, 32, 40, 48],
  ],
  // Copies made at home are neither what others have cut or copied since, nor the originals.
  [
    'a return with another Live',
    ['insertTime', 20, 8],
    ['duplicateTime', 20, 8],
    [0, 8, 16, 28, 32, 36, 40, 44, 48],
  ],
  [
    'a return with another Live',
    ['duplicateTime', 8, 8],
    ['duplicateTime', 16, 8],
    [0, 8, 16, 24, 32, 40, 48],
  ],
  ['a return', ['duplicateTime', 8, 8], ['duplicateTime', 8, 8], [0, 8, 16, 24, 32, 40]],
  // What differs there isn't one edit that both have seen.
  ['a return', ['duplicateTime', 0, 8], ['insertTime', 8], [0, 8, 20, 28, 36, 44]],
  ['a return', ['insertTime', 12, 8], ['insertTime', 12], [0, 8, 24, 28, 36, 44]],
  ['a return', ['deleteTime', 8, 8], ['deleteTime', 12, 8], [0, 8, 12, 20]],
  // Somebody has left only the end of a clip at home, and others no more than its beginning.
  ['a return with another Live', ['deleteTime', 12, 8], ['deleteTime', 8], [0, 8, 12, 20]],
  ['a return with another Live', ['insertTime', 12], ['deleteTime', 8], [0, 12, 16, 24, 32]],
  // At one beat inside a clip. Of the two clips that the longer one cuts, the first lacks its end.
  ['a return', ['deleteTime', 18], ['insertTime', 18], [0, 8, 16, 22, 24, 32]],
  ['a return', ['deleteTime', 18, 8], ['insertTime', 18], [0, 8, 16, 22, 28]],
] as [string, Moves, Moves, number[]][])
  test(`time that two people moved counts once for each place: ${[...first, ...second].join()}, ${how}`, async (t) => {
    const { ann, ben, track, clock, settle } = await song(t)
    await twoTracks(ann, track, [0, 8, 16, 24, 32])
    await draw(
      ann,
      'mixer:volume',
      [7, 15, 23, 31, 39].map((beat): Point => [beat, beat / 100]),
    )
    await settle()
    const isAway = how.startsWith('a return')
    if (isAway) await clock.finish(ben.leave())
    if (how === 'a broken line') ben.computer.network.cut()
    if (how === 'at once') ben.computer.network.latency = [150, 150]
    if (how.endsWith('late lanes')) {
      ben.computer.network.latency = [250, 250]
      for (const { live } of [ann, ben]) live.options.lanesDelayMs = 80
    }
    await clock.runAsync('8 s')
    void ann.do[first[0]]({ at: first[1], length: first[2] ?? 4 })
    await clock.runAsync('100 ms')
    void ben.do[second[0]]({ at: second[1], length: second[2] ?? 4 })
    await clock.runAsync('8 s')
    if (how === 'a return with another Live') {
      await ben.do.save({})
      await ben.restartLive()
    }
    if (isAway) await clock.finish(ben.join())
    ben.computer.network.restore()
    await settle()
    assertSameSets(ann, ben)
    deepEqual(statuses(ben), [])
    const { tree } = ann.live.set
    const clips = tree.children(track, 'clip').filter(({ props }) => props.view === 'arrangement')
    deepEqual(
      clips.map(({ props }) => props.start as number).sort((a, b) => a - b),
      beats,
    )
    // Each point is a beat before its clip's end.
    for (const [beat, value] of pointsOf(ann, 'mixer:volume')) {
      const above = clips.find(
        ({ props }) => Number(props.start) + Number(props.length) === beat! + 1,
      )
      deepEqual(above?.props.name, `At ${Math.round(value! * 100) - 7}`)
    }
  })

for (const isAway of [true, false])
  test(`nobody is asked about what ${isAway ? 'somebody away' : 'another'} deletes or drags while time moves it, and a new locator moves along`, async (t) => {
    const { ann, ben, track, clock, settle } = await song(t)
    const drums = await twoTracks(ann, track, [0, 8, 16], ofTrack)
    await ann.do.add({ type: 'locator', props: { time: 12, name: 'Gone' } })
    await settle()
    await clock.finish(ben.leave())
    await clock.runAsync('8 s')
    const [deletes, arranges] = isAway ? [ben, ann] : [ann, ben]
    for (const name of [`At 16 of ${track}`, 'Gone'])
      await deletes.do.erase({ id: named(deletes, name) })
    await change(deletes, `At 16 of ${drums}`, { start: 48 })
    await deletes.do.add({ type: 'locator', props: { time: 18, name: 'Solo' } })
    await arranges.do.insertTime({ at: 8, length: 4 })
    await clock.runAsync('8 s')
    await clock.finish(ben.join())
    await settle()
    assertSameSets(ann, ben)
    deepEqual(statuses(ben), [])
    deepEqual([has(ann, `At 16 of ${track}`), has(ann, 'Gone')], [false, false])
    deepEqual(valueOf(ann, 'Solo', 'time'), 22)
    deepEqual(valueOf(ann, `At 16 of ${drums}`, 'start'), 52)
  })

for (const [gesture, time, isAway, [at, length], places] of [
  ['insertTime', 12, true, [8, 16], ['0-8', '8-12', '16-28', '28-36']],
  ['deleteTime', 12, false, [8, 16], ['0-8', '8-12', '12-20', '20-28']],
  ['deleteTime', 20, true, [20, 8], ['0-8', '8-16', '16-20', '20-24', '24-28']],
] as const)
  test(`clips that ${isAway ? 'somebody away' : 'another'} consolidates from ${at} on are cut where time came or went: ${gesture} at ${time}`, async (t) => {
    const { ann, ben, track, clock, settle } = await song(t)
    await twoTracks(ann, track, [0, 8, 16, 24])
    await settle()
    await clock.finish(ben.leave())
    await clock.runAsync('8 s')
    const [consolidates, arranges] = isAway ? [ben, ann] : [ann, ben]
    await consolidates.do.consolidate({ track: named(consolidates, 'Lead'), at, length })
    await arranges.do[gesture]({ at: time, length: 4 })
    await clock.runAsync('8 s')
    await clock.finish(ben.join())
    await settle()
    assertSameSets(ann, ben)
    deepEqual(statuses(ben), [])
    const clips = ann.live.set.tree.children(track, 'clip').map(({ props }) => props)
    const found = clips
      .filter(({ view }) => view === 'arrangement')
      .map(({ start, length }) => [Number(start), Number(start) + Number(length)])
      .sort(([a], [b]) => a! - b!)
    deepEqual(
      found.map((span) => span.join('-')),
      places,
    )
  })

for (const [who, ms] of [
  ['who inserts it hears of that later', 100],
  ['whoever works there sees it later', -100],
] as const)
  test(`what is put on another track follows time that only locators tell of: ${who}`, async (t) => {
    const { ann, ben, track, clock, settle } = await song(t)
    const drums = await ann.do.addTracks({ name: 'Drums' })
    for (const [parent, start, name = ''] of [
      [drums, 0, 'Intro'],
      [track, 0],
      [track, 16],
      [track, 24],
    ] as const)
      await ann.do.addClips({
        track: parent,
        props: { view: 'arrangement', start, length: 8, name },
        notes: [{ pitch: 60 + start }],
      })
    await ann.do.add({ type: 'locator', props: { time: 20 } })
    await settle()
    for (const one of [ann, ben]) one.computer.network.latency = [100, 100]
    const insert = (): unknown => ann.do.insertTime({ at: 16, length: 4 })
    const add = (): unknown => {
      const id = named(ben, 'Drums')
      const props = { view: 'arrangement', start: 32, length: 8, name: 'New' }
      void ben.do.draw({ id, target: 'mixer:volume', points: [[22, 0.5]] })
      void ben.do.add({ type: 'locator', props: { time: 30, name: 'Verse' } })
      void change(ben, 'Intro', { start: 48 })
      return ben.do.addClips({ track: id, props, notes: [{ pitch: 50 }] })
    }
    const [first, second] = ms > 0 ? [add, insert] : [insert, add]
    void first()
    await clock.runAsync('100 ms')
    void second()
    await clock.runAsync('5 s')
    await settle()
    assertSameSets(ann, ben)
    deepEqual(
      [valueOf(ann, 'New', 'start'), valueOf(ann, 'Intro', 'start'), valueOf(ann, 'Verse', 'time')],
      [36, 52, 34],
    )
    deepEqual(ann.live.set.tree.lane(drums, 'mixer:volume')?.points.at(-1), [26, 0.5])
  })

test('automation that repeats itself moves once with time that is inserted just after it was drawn', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  for (const start of [0, 8, 16]) {
    const props = { view: 'arrangement', start, length: 8 }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
  }
  const beats = [8, 10, 12, 14, 16, 18]
  const points = beats.map((beat, i): Point => [beat, i % 2])
  await settle()
  await draw(ann, 'mixer:volume', points)
  await clock.runAsync('300 ms')
  await ben.do.insertTime({ at: 8, length: 4 })
  await settle()
  await clock.runAsync('3 s')
  assertSameSets(ann, ben)
  const moved = points.map(([beat, value]): Point => [beat! + 4, value!])
  deepEqual(pointsOf(ann, 'mixer:volume'), moved)
})

for (const isCut of [true, false])
  test(`an Undo follows the time that others inserted twice${isCut ? ' while the line was broken' : ''}`, async (t) => {
    const { ann, ben, track, clock, settle } = await song(t)
    for (const start of [0, 8, 16, 24, 32]) {
      const props = { view: 'arrangement', start, length: 8, name: `At ${start}` }
      await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
    }
    await draw(
      ann,
      'mixer:volume',
      [4, 12, 36].map((beat): Point => [beat, beat / 100]),
    )
    await settle()
    await ann.do.erase({ id: named(ann, 'At 8') })
    await clock.runAsync('1 s')
    await ann.do.draw({ id: track, target: 'mixer:volume', points: [] })
    await settle()
    if (isCut) ann.computer.network.cut()
    await ben.do.insertTime({ at: 24, length: 4 })
    await clock.runAsync('1 s')
    await ben.do.insertTime({ at: 0, length: 8 })
    await clock.runAsync('1 s')
    ann.computer.network.restore()
    await settle()
    for (let presses = 0; presses < 2; presses++) await clock.finish(ann.session.undo.undoStep())
    await settle()
    assertSameSets(ann, ben)
    deepEqual(
      pointsOf(ann, 'mixer:volume').map(([beat]) => beat),
      [12, 20, 48],
    )
    equal(valueOf(ann, 'At 8', 'start'), 16)
  })

test('time that somebody inserts before their Live shows what others inserted adds to that, also for new automation', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  const drums = await twoTracks(ann, track, [0, 8, 16, 24])
  await draw(ann, 'mixer:volume', [[26, 0.26]])
  await settle()
  const last = named(ann, 'At 24')
  ben.live.options.slowApplyTicks = 25
  await ann.do.set({ id: drums, props: { volume: 0.5 } })
  await draw(ann, 'mixer:pan', [[27, 0.27]])
  await clock.runAsync('100 ms')
  await ann.do.insertTime({ at: 8, length: 4 })
  await clock.runAsync('500 ms')
  equal(ben.session.client.doc.get(last)?.props.start, 28)
  equal(valueOf(ben, 'At 24', 'start'), 24)
  await ben.do.insertTime({ at: 16, length: 8 })
  await settle()
  assertSameSets(ann, ben)
  deepEqual(
    ['At 8', 'At 16', 'At 24'].map((name) => valueOf(ann, name, 'start')),
    [12, 28, 36],
  )
  deepEqual(
    ['mixer:volume', 'mixer:pan'].flatMap((target) => pointsOf(ann, target)),
    [
      [38, 0.26],
      [39, 0.27],
    ],
  )
})

for (const [when, first, second, ms, slowApplyTicks, latency, beats] of [
  ['just after their Live got the rest', 24, 8, 400, 0, 100, [7, 19, 27, 39, 47, 55]],
  ['while their Live writes the rest', 24, 8, 400, 10, 5, [7, 19, 27, 39, 47, 55]],
  ['and in a clip that their Live writes', 8, 24, 400, 3, 100, [7, 19, 31, 39, 47, 55]],
  // The session refuses that.
  ['as far as others did elsewhere', 24, 8, 250, 10, 100, [7, 15, 23, 35, 43, 51]],
] as const)
  test(`automation moves once with time that somebody inserts after others, ${when}`, async (t) => {
    const { ann, ben, track, clock, settle } = await song(t)
    const marks = [0, 8, 16, 24, 32, 40].map((start): Point => [start + 7, start / 100])
    for (const [beat] of marks) {
      const props = { view: 'arrangement', start: beat! - 7, length: 8 }
      await ann.do.addClips({ track, props, notes: [{ pitch: 60 + beat! }] })
    }
    await draw(ann, 'mixer:volume', marks)
    await settle()
    ann.live.options.slowApplyTicks = slowApplyTicks
    for (const one of [ann, ben]) one.computer.network.latency = [latency, latency]
    void ben.do.insertTime({ at: first, length: 4 })
    await clock.runAsync(`${ms} ms`)
    await ann.do.insertTime({ at: second, length: 4 })
    await clock.runAsync('5 s')
    await settle()
    assertSameSets(ann, ben)
    deepEqual(
      pointsOf(ann, 'mixer:volume'),
      marks.map(([, value], i) => [beats[i], value]),
    )
  })

test('automation follows the time that somebody inserts while another goes on recording it', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  for (const start of [0, 8, 16, 24]) {
    const props = { view: 'arrangement', start, length: 8 }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
  }
  await settle()
  for (const one of [ann, ben]) one.computer.network.latency = [300, 300]
  for (let beat = 9; beat < 17; beat += 0.125) {
    await draw(ben, 'mixer:volume', [[beat, beat / 100]])
    await clock.runAsync('125 ms')
    if (beat === 12) void ann.do.insertTime({ at: 8, length: 4 })
  }
  await clock.runAsync('5 s')
  await settle()
  assertSameSets(ann, ben)
  const first = pointsOf(ann, 'mixer:volume').find(([, value]) => value === 0.09)
  equal(first?.[0], 13)
})

test('time that somebody inserts while their Live writes a new clip takes that and its new automation along', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  for (const start of [0, 8, 16]) {
    const props = { view: 'arrangement', start, length: 8 }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
  }
  await settle()
  ann.live.options.slowApplyTicks = 10
  const props = { view: 'arrangement', start: 32, length: 8, name: 'New' }
  void ben.do.addClips({ track: named(ben, 'Lead'), props, notes: [{ pitch: 50 }] })
  void draw(ben, 'mixer:pan', [[33, 0.5]])
  await clock.runAsync('250 ms')
  await ann.do.insertTime({ at: 8, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  equal(valueOf(ann, 'New', 'start'), 36)
  deepEqual(pointsOf(ann, 'mixer:pan'), [[37, 0.5]])
})

for (const [gesture, length, own, others, back] of [
  // At one beat Live would keep only one of them.
  ['insertTime', 8, [], [8, 16, 26], [8, 9, 18]],
  ['deleteTime', 8, [], [4, 8, 18], [4, 16, 26]],
  ['moveTime', 24, [12], [40], [12, 40]],
] as const)
  test(`where others' locators are once ${gesture} before them is taken back: ${String(back)}`, async (t) => {
    const { ann, ben, track, clock, settle } = await song(t)
    for (const start of [0, 8, 16, 24]) {
      const props = { view: 'arrangement', start, length: 8 }
      await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
    }
    for (const time of own) await ann.do.add({ type: 'locator', props: { time } })
    await settle()
    await ann.do[gesture]({ at: 8, length, by: 8 })
    await settle()
    for (const time of others) await ben.do.add({ type: 'locator', props: { time } })
    await settle()
    for (const [turn, expected] of [
      ['undoStep', back],
      ['redoStep', [...own, ...others]],
    ] as const) {
      await clock.finish(ann.session.undo[turn]())
      await settle()
      assertSameSets(ann, ben)
      const locators = ben.live.set.tree.children('song', 'locator')
      deepEqual(
        locators.map(({ props }) => props.time),
        expected,
      )
    }
  })

test('locators and a running take stay when somebody drags the last clips', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  const voice = await ann.do.addTracks({ kind: 'audio', name: 'Voice' })
  for (const start of [0, 8, 16]) {
    const props = { view: 'arrangement', start, length: 8 }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
  }
  await ann.do.add({ type: 'locator', props: { time: 12 } })
  await settle()
  await ann.do.play({ at: 64 })
  const clip = await ann.do.record({ track: voice })
  await clock.runAsync('2 s')
  await ann.do.moveTime({ at: 8, length: 16, by: 8 })
  await clock.runAsync('2 s')
  await ann.do.finishTake({ clip, seconds: 4 })
  await ann.do.stop()
  await settle()
  assertSameSets(ann, ben)
  const { tree } = ben.live.set
  equal(tree.children('song', 'locator')[0]?.props.time, 12)
  equal(tree.get(clip)?.props.start, ann.live.set.get(clip).props.start)
})

test('what is drawn just as somebody returns who inserted time twice goes where it was meant', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  for (const start of [0, 8, 16, 24, 32]) {
    const props = { view: 'arrangement', start, length: 8, name: `At ${start}` }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
  }
  await settle()
  await clock.finish(ben.leave())
  for (const at of [24, 8]) await ben.do.insertTime({ at, length: 4 })
  await clock.runAsync('2 s')
  const joined = ben.join()
  await clock.until(() => ben.session.client.isMerging)
  const drawn = [4, 12, 28].map((beat): Point => [beat, beat / 100])
  await draw(ann, 'mixer:volume', drawn)
  const props = { view: 'arrangement', start: 40, length: 8, name: 'New' }
  await ann.do.addClips({ track, props, notes: [{ pitch: 50 }] })
  await clock.finish(joined)
  await settle()
  assertSameSets(ann, ben)
  deepEqual(
    pointsOf(ann, 'mixer:volume').map(([beat]) => beat),
    [4, 16, 36],
  )
  deepEqual(ann.live.set.get(named(ann, 'New')).props.start, 48)
})

test('what somebody does who returns to a song with inserted time, and has yet to see that, goes where it was meant', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  for (const start of [0, 8, 16]) {
    const props = { view: 'arrangement', start, length: 8, name: `At ${start}` }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
  }
  await settle()
  await clock.finish(ben.leave())
  await ann.do.insertTime({ at: 8, length: 4 })
  await clock.runAsync('2 s')
  await clock.finish(ben.join())
  const props = { view: 'arrangement', start: 32, length: 8, name: 'New' }
  await ben.do.addClips({ track: named(ben, 'Lead'), props, notes: [{ pitch: 50 }] })
  await draw(ben, 'mixer:volume', [[19, 0.5]])
  await settle()
  assertSameSets(ann, ben)
  deepEqual(ann.live.set.get(named(ann, 'New')).props.start, 36)
  deepEqual(pointsOf(ann, 'mixer:volume'), [[23, 0.5]])
})

test('who returns and moves time before Live shows what was drawn meanwhile takes that along', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  for (const start of [0, 8, 16]) {
    const props = { view: 'arrangement', start, length: 8 }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
  }
  await draw(ann, 'mixer:volume', [[4, 0.25]])
  await settle()
  await clock.finish(ben.leave())
  await draw(ann, 'mixer:volume', [[20, 0.5]])
  await change(ben, 'Lead', { pan: 0.25 })
  await clock.runAsync('2 s')
  const joined = ben.join()
  await clock.until(() => ben.session.client.isMerging)
  await ben.do.insertTime({ at: 8, length: 4 })
  await clock.finish(joined)
  await settle()
  assertSameSets(ann, ben)
  deepEqual(pointsOf(ann, 'mixer:volume'), [
    [4, 0.25],
    [24, 0.5],
  ])
})

// Ben's Live has all that by then, and no resume point does.
for (const [gesture, times, ms, end, lanesDelayMs] of [
  ['deleteTime', 1, 200, 'kill', 0],
  ['duplicateTime', 1, 200, 'kill', 0],
  ['deleteTime', 2, 75, 'kill', 0],
  ['deleteTime', 2, 200, 'leave', 0],
  // The session has moved on before Live answers.
  ['deleteTime', 2, 200, 'leave', 300],
] as const)
  test(`what others rearranged just before the app's end is nobody's work: ${gesture} ${times}, ${end}, ${lanesDelayMs}`, async (t) => {
    const { ann, ben, track, clock, settle } = await song(t)
    for (const start of [0, 8, 16, 24, 32]) {
      const props = { view: 'arrangement', start, length: 8, name: `At ${start}` }
      await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
    }
    await draw(ann, 'mixer:volume', [
      [4, 0.25],
      [20, 0.5],
      [36, 0.75],
    ])
    await settle()
    await ben.do.save({})
    await settle()
    ben.live.options.lanesDelayMs = lanesDelayMs
    for (let at = 12, left = times as number; left > 0; at -= 8, left--) {
      await ann.do[gesture]({ at, length: 8 })
      await clock.runAsync(`${left > 1 ? 100 : ms} ms`)
    }
    await ben.do.save({})
    await clock.finish(ben[end]())
    await clock.finish(ben.restartLive())
    await clock.runAsync('5 s')
    const { seq } = ann.session.client
    await clock.finish(ben.join())
    await settle()
    assertSameSets(ann, ben)
    deepEqual([statuses(ben), ann.session.client.seq], [[], seq])
  })

test("clips that others drag after the app's end aren't in Live yet, though time that its person inserted puts them there", async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  const drums = await twoTracks(ann, track, [0, 8, 16, 48], ofTrack)
  await settle()
  await clock.finish(ben.kill())
  await ben.do.insertTime({ at: 8, length: 24 })
  for (const parent of [track, drums]) void change(ann, `At 8 of ${parent}`, { start: 32 })
  await clock.runAsync('2 s')
  await clock.finish(ben.join())
  await settle()
  assertSameSets(ann, ben)
  const starts = [0, 16, 8, 48].map((start) => valueOf(ann, `At ${start} of ${drums}`, 'start'))
  deepEqual(starts, [0, 40, 56, 72])
})

test('parts without names that are moved at home are known by their notes, not by where others stood', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const track = await ann.do.addTracks({ name: 'Parts' })
  for (const start of [0, 4, 8, 12]) {
    const props = { view: 'arrangement', start, length: 4 }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 + start }] })
  }
  await settle()
  await ben.do.save({})
  await settle(5)
  await clock.finish(ben.leave())
  await ben.do.deleteTime({ at: 4, length: 4 })
  await ben.do.save({})
  await clock.finish(ben.restartLive())
  const clips = () => ann.live.set.tree.children(track, 'clip')
  const third = clips().find(({ props }) => props.start === 8)!.id
  await ann.do.notes({ clip: third, add: [{ props: { pitch: 90, start: 2 } }] })
  await clock.runAsync('2 s')
  await clock.finish(ben.join())
  await settle()
  const pitches = clips().map(({ id, props }): [number, unknown[]] => [
    Number(props.start),
    ann.live.set.tree.children(id, 'note').map((note) => note.props.pitch),
  ])
  deepEqual(
    pitches.sort(([a], [b]) => a - b),
    [
      [0, [60]],
      [4, [68, 90]],
      [8, [72]],
    ],
  )
})

test('clips that somebody away drags as far as another inserts time take none of that back', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  const drums = await twoTracks(ann, track, [0, 8, 16, 24], ofTrack)
  await settle()
  await clock.finish(ben.leave())
  await clock.runAsync('8 s')
  for (const parent of [track, drums]) await change(ben, `At 8 of ${parent}`, { start: 12 })
  await ann.do.insertTime({ at: 8, length: 4 })
  await clock.runAsync('8 s')
  await clock.finish(ben.join())
  await settle()
  assertSameSets(ann, ben)
  deepEqual(valueOf(ann, `At 24 of ${track}`, 'start'), 28)
})

test('a locator stays with time that others insert while somebody away drags the clips behind it', async (t) => {
  const { ann, ben, track, clock, settle } = await song(t)
  const drums = await twoTracks(ann, track, [0, 8, 16, 24], ofTrack)
  await ann.do.add({ type: 'locator', props: { time: 16 } })
  await settle()
  await clock.finish(ben.leave())
  await clock.runAsync('8 s')
  for (const parent of [track, drums]) {
    await change(ben, `At 24 of ${parent}`, { start: 48 })
    await change(ben, `At 16 of ${parent}`, { start: 40 })
  }
  await ann.do.insertTime({ at: 8, length: 4 })
  await clock.runAsync('8 s')
  await clock.finish(ben.join())
  await settle()
  assertSameSets(ann, ben)
  const [locator] = ben.live.set.tree.children('song', 'locator')
  deepEqual(locator?.props.time, 20)
})

test('what both have cut off a clip with time is there once, also if the merge is done again', async (t) => {
  const { ann, ben, track, clock, logged, settle } = await song(t)
  await twoTracks(ann, track, [0, 8, 16])
  const pad = await ann.do.addTracks({ name: 'Pad' })
  const props = { view: 'arrangement', start: 0, length: 24, name: 'All of it' }
  await ann.do.addClips({ track: pad, props, notes: [{ pitch: 48 }] })
  await settle()
  await clock.finish(ben.leave())
  await ben.do.insertTime({ at: 16, length: 8 })
  await ann.do.deleteTime({ at: 8, length: 8 })
  await clock.runAsync('2 s')
  ben.computer.network.latency = [500, 500]
  const joined = ben.join()
  await clock.until(() => ben.session.client.isMerging)
  await change(ann, 'At 16', { color: 3 })
  await clock.finish(joined)
  await settle()
  ok(logged.some(({ message }) => message.startsWith('merging offline changes again')))
  assertSameSets(ann, ben)
  const pads = ann.live.set.tree.children(pad, 'clip')
  const places = pads.map(({ props: { start, length, startMarker } }) => [
    start,
    length,
    startMarker,
  ])
  deepEqual(places, [
    [0, 8, 0],
    [16, 8, 16],
  ])
  deepEqual(statuses(ben), [])
})

test('a clip keeps its end where somebody away duplicates time in it and another inserts time there', async (t) => {
  const { ann, ben, track, settle, away } = await song(t)
  await twoTracks(ann, track, [0, 8])
  await settle()
  await away(async () => {
    await ben.do.duplicateTime({ at: 2, length: 2 })
    await ann.do.insertTime({ at: 3, length: 2 })
  })
  assertSameSets(ann, ben)
  const ends = ann.live.set.tree.children(track, 'clip').map(({ props }) => props)
  ok(
    ends.some(({ start, length, startMarker }) => start === 8 && length === 4 && startMarker === 4),
  )
})
