// Automation between two virtual Lives in whole sessions.
import assert from 'node:assert/strict'
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { pause } from '@vantoro/core'
import type { DocOp, Point } from '@vantoro/core'
import { backupRoot, setBackupDir } from '../../app/engine/sets/index.ts'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { assertSameSets, automationOf, band, randomAutomation } from '../world/index.ts'
import type { Musician } from '../world/index.ts'

const VOLUME = 'mixer:volume'
const LOOP = [0, 2, 0, 0, 1, 2, 0, 2]
const ramp = (length: number): Point[] => Array.from({ length }, (_, i) => [i / 4, (i % 8) / 8])

const trackOf = ({ live }: Musician): string => live.set.tree.order('tracks')[0]!
const clipOf = (who: Musician, view: string): string =>
  who.live.set.tree.children(trackOf(who), 'clip').find(({ props }) => props.view === view)!.id
const draw = (who: Musician, target: string, points: Point[] | null, id = trackOf(who)) =>
  who.do.draw({ id, target, points })
const laneOf = (who: Musician, target: string, id = trackOf(who)) =>
  automationOf(who.live).get(`${id} ${target}`)
const messages = ({ problems }: Musician): string[] => problems.map(({ message }) => message)

/** Ann has a clip of eight beats at each of the starts, in one track. */
async function bandWithClips(t: TestContext, starts: readonly number[], live: LiveOptions = {}) {
  const group = await band(t, { people: { ann: { live: { tracks: 1, ...live } }, ben: {} } })
  const { ann } = group
  for (const start of starts) {
    const props = { view: 'arrangement', start, length: 8 }
    await ann.do.addClips({ track: trackOf(ann), props, notes: [{ pitch: 60 + start }] })
  }
  return group
}

async function begin(t: TestContext, live: LiveOptions = {}, seed = 1) {
  const all = await band(t, {
    seed,
    people: { ann: { live: { ...live, demo: true } }, ben: { live } },
  })
  const inStepAfter = async (time: string): Promise<void> => {
    await all.clock.runAsync(time)
    assertSameSets(all.ann, all.ben)
  }
  return { ...all, inStepAfter }
}

test("a host's lanes become the session's, and a joining peer's give way", async (t) => {
  const { ann, add, clock, settle } = await band(t, { people: { ann: { live: { demo: true } } } })
  const ben = await add('ben', { live: { demo: true } })
  for (const target of [VOLUME, 'mixer:pan']) await draw(ben, target, [[1, 0.25]])
  await clock.finish(ben.join())
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ben, VOLUME)?.points, [
    [0, 1],
    [16, 0.5],
  ])
  assert.equal(laneOf(ben, 'mixer:pan'), undefined)
})

test('a long lane arrives in pieces, and of a bend in it only the changed points travel', async (t) => {
  const { ann, ben, inStepAfter } = await begin(t)
  const { mock } = t.mock.method(ben.session.bridge, 'request')
  const spliced = (): number[] =>
    mock.calls
      .flatMap(({ arguments: [{ ops }] }) => (ops ?? []) as { points?: Point[] }[])
      .flatMap(({ points }) => points?.length ?? [])
  const long = ramp(20_000)
  await draw(ann, 'mixer:pan', long)
  await inStepAfter('1 s')
  assert.deepEqual(spliced(), [8000, 8000, 4000])

  const sent: DocOp[] = []
  ben.session.client.on('batch', ({ ops }) => sent.push(...ops))
  const bend = [
    [100, -1, 0.2, 0.8, 0.4, 0.9],
    [100.25, 1],
  ]
  await draw(ann, 'mixer:pan', long.toSpliced(400, 2, ...bend))
  await inStepAfter('250 ms')
  assert.deepEqual(
    sent.map((op) => op.op === 'splice' && op.points),
    [bend],
  )
  assert.deepEqual(spliced().slice(3), [2])
})

test('two people draw in one lane at once: at one beat the first to reach the relay is heard, elsewhere both', async (t) => {
  for (const [beat, heard] of [
    [8, [[8, 0.75]]],
    [
      4,
      [
        [4, 0.25],
        [8, 0.75],
      ],
    ],
  ] as const) {
    const { ann, ben, inStepAfter } = await begin(t)
    ann.computer.network.latency = [100, 100]
    const points = (...extra: (readonly number[])[]) => [[0, 1], ...extra, [16, 0.5]] as Point[]
    void ann.live.do.draw({ id: trackOf(ann), target: VOLUME, points: points([beat, 0.25]) })
    await draw(ben, VOLUME, points([8, 0.75]))
    await inStepAfter('1 s')
    assert.deepEqual(laneOf(ann, VOLUME)?.points, points(...heard))
  }
})

test('two people draw the first points of one lane or envelope at once, and both are heard', async (t) => {
  for (const idOf of [trackOf, (who: Musician) => clipOf(who, 'arrangement')]) {
    const { ann, ben, clock, inStepAfter } = await begin(t)
    const drawIn = (who: Musician, points: Point[]) => draw(who, 'mixer:pan', points, idOf(who))
    ann.computer.network.latency = [100, 100]
    void drawIn(ben, [[1, 0.25]])
    const drawn = [2, 0.75]
    await drawIn(ann, [drawn, [3, 0.5]])
    await clock.runAsync(100)
    await drawIn(ann, [drawn, [3.5, 0.5]])
    await inStepAfter('1 s')
    const points = laneOf(ben, 'mixer:pan', idOf(ben))?.points
    assert.deepEqual(points, [[1, 0.25], drawn, [3.5, 0.5]])
  }
})

test('whoever takes back what they drew leaves what others have drawn there since', async (t) => {
  const [first, second]: Point[] = [
    [1, 0.25],
    [3, 0.75],
  ]
  for (const idOf of [trackOf, (who: Musician) => clipOf(who, 'arrangement')])
    for (const [ms, left] of [
      [50, [second]],
      [3000, [first, second]],
    ] as const) {
      const { ann, ben, clock, inStepAfter } = await begin(t)
      ann.computer.network.latency = [100, 100]
      await draw(ann, 'mixer:pan', [first!], idOf(ann))
      await inStepAfter('3 s')
      await draw(ben, 'mixer:pan', [first!, second!], idOf(ben))
      await clock.runAsync(100 + ms)
      await clock.finish(ann.session.undo.undoStep())
      await inStepAfter('3 s')
      assert.deepEqual(laneOf(ann, 'mixer:pan', idOf(ann))?.points, left)
    }
})

test('whoever clears a lane takes out only what they see there', async (t) => {
  const ofAnn: Point = [4, 0.25]
  const ofBen: Point = [8, 0.75]
  /** When each draws and Ann clears the lane, in ms. */
  for (const { slow, clears, draws } of [
    { slow: 'ann', clears: 150, draws: 0 },
    { slow: 'ben', clears: 150, draws: 0 },
    { slow: 'ann', clears: 1000, draws: 1000 },
    { slow: 'ben', clears: 1000, draws: 1000 },
    { slow: 'ben', clears: 1000, draws: 1100 },
  ] as const) {
    const { ann, ben, clock, inStepAfter } = await begin(t)
    const { network } = slow === 'ann' ? ann.computer : ben.computer
    network.latency = [100, 100]
    const at = (ms: number, who: Musician, points: () => Point[] | null) =>
      pause(clock, ms).then(() => draw(who, 'mixer:pan', points()))
    void at(0, ann, () => [ofAnn])
    void at(clears, ann, () => null)
    void at(draws, ben, () => [...(laneOf(ben, 'mixer:pan')?.points ?? []), ofBen])
    await inStepAfter('3 s')
    const points = laneOf(ben, 'mixer:pan')?.points
    assert.deepEqual(points, [ofBen], JSON.stringify({ slow, clears, draws }))
  }
})

test('automation that two people draw in a new lane at once follows time that one of them moves then', async (t) => {
  for (const { slow, draws, moves } of [
    { slow: 10, draws: 120, moves: 150 },
    { slow: 100, draws: 60, moves: 210 },
  ]) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
    await settle()
    ann.computer.network.latency = [slow, slow]
    const at = (ms: number, act: () => Promise<unknown>) => pause(clock, ms).then(act)
    void draw(ben, 'mixer:pan', [[26, 0.75]])
    void at(draws, () => draw(ann, 'mixer:pan', [[18, 0.25]]))
    void at(moves, () => ann.do.insertTime({ at: 8, length: 4 }))
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, 'mixer:pan')?.points, [
      [22, 0.25],
      [30, 0.75],
    ])
  }
})

test('a lane that somebody clears just before others move time stays empty', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24], { lanesDelayMs: 80 })
  const points = [2, 18, 26].map((beat): Point => [beat, beat / 100])
  await draw(ann, 'mixer:pan', points)
  await settle()
  void draw(ben, 'mixer:pan', null)
  void pause(clock, 150).then(() => ann.do.insertTime({ at: 8, length: 4 }))
  await settle()
  assertSameSets(ann, ben)
  assert.equal(laneOf(ann, 'mixer:pan'), undefined)
})

test('the Undo of refused time leaves what its person drew just before in its clip', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  await draw(ben, VOLUME, [[30, 0.25]])
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [250, 250]
  void ann.do.insertTime({ at: 8, length: 8 })
  await clock.runAsync(300)
  void draw(ben, VOLUME, [
    [20, 0.5],
    [30, 0.25],
  ])
  await clock.runAsync(250)
  void ben.do.insertTime({ at: 8, length: 4 })
  await clock.runAsync('3 s')
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [
    [28, 0.5],
    [38, 0.25],
  ])
})

test('automation moves with time in one step, though Live tells of it later than of the clips', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24], { lanesDelayMs: 80 })
  const points = [2, 18, 26].map((beat): Point => [beat, beat / 100])
  await draw(ann, VOLUME, points)
  await settle()
  ben.live.options.lanesDelayMs = 80
  ann.computer.network.latency = [30, 30]
  ben.computer.network.latency = [500, 500]
  await ann.do.deleteTime({ at: 8, length: 4 })
  await clock.runAsync(50)
  await draw(ben, VOLUME, [...points, [28, 0.5]])
  await clock.runAsync(500)
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [...points, [28, 0.5]])
})

test('automation that is locked to the song stays where somebody drags all that lies behind a beat', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  await draw(ann, VOLUME, [[18, 0.5]])
  await settle()
  await clock.runAsync('10 s')
  const clips = ann.live.set.tree.children(trackOf(ann), 'clip')
  for (const { id, props } of clips.slice(2).reverse())
    void ann.do.set({ id, props: { start: Number(props.start) + 8 } })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[18, 0.5]])
})

test('whoever draws while their Live still shows time that was refused draws under the same clip', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
  const draws: ['deleteTime' | 'insertTime', drawn: number, there: number][] = [
    ['deleteTime', 9, 13],
    ['insertTime', 11, 7],
  ]
  for (const [gesture, drawn, there] of draws) {
    await draw(ann, VOLUME, [[2, 0.25]])
    await settle()
    void ben.do.insertTime({ at: 24, length: 8 })
    await clock.runAsync(50)
    void ann.do[gesture]({ at: 6, length: 4 })
    await clock.runAsync(200)
    await draw(ann, VOLUME, [
      [2, 0.25],
      [drawn, 0.5],
    ])
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points[1], [there, 0.5])
  }
})

test('automation that somebody draws without having seen that time was inserted or deleted goes with it', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  await settle()
  const insert = () => ann.do.insertTime({ at: 8, length: 4 })
  const drawAt = (beat: number) => () => draw(ben, 'mixer:pan', [[beat, 0.5]])
  const remove = () => ann.do.deleteTime({ at: 8, length: 4 })
  /** The session refuses that he deletes the same time. */
  const drawAndRemove = async () => {
    await drawAt(24)()
    await clock.runAsync(200)
    await ben.do.deleteTime({ at: 8, length: 4 })
  }
  const drawAndMoveTime = (gesture: 'insertTime' | 'deleteTime', at: number) => async () => {
    await drawAt(20)()
    await clock.runAsync('1 s')
    await ben.do[gesture]({ at, length: 4 })
  }
  for (const [first, second, beat] of [
    [insert, drawAt(20), 24],
    [drawAt(24), remove, 20],
    [drawAt(20), insert, 24],
    [remove, drawAt(24), 20],
    [remove, drawAndRemove, 20],
    [insert, drawAndMoveTime('insertTime', 22), 28],
    [insert, drawAndMoveTime('deleteTime', 8), 20],
  ] as const) {
    await first()
    await clock.runAsync(50)
    await second()
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, 'mixer:pan')?.points, [[beat, 0.5]])
    await draw(ann, 'mixer:pan', null)
    await settle()
  }
})

test('automation that is new as time moves goes back if that is refused, and follows if others drew it at once', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
  await settle()
  const insert = () => ann.do.insertTime({ at: 8, length: 4 })
  const middle = ben.live.set.tree
    .children(trackOf(ben), 'clip')
    .find((one) => one.props.start === 8)!
  await draw(ann, 'mixer:pan', [[20, 0.5]])
  await ben.do.split({ clip: middle.id, at: 10 })
  await insert()
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, 'mixer:pan')?.points, [[20, 0.5]])

  await draw(ann, VOLUME, [[20, 0.5]])
  await draw(ben, VOLUME, [[21, 0.75]])
  await clock.runAsync(200)
  await insert()
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(
    laneOf(ann, VOLUME)?.points.map(([beat]) => beat),
    [24, 25],
  )
})

test('new automation stays in its clip though its person moves time just after, which is refused', async (t) => {
  for (const lanesDelayMs of [0, 80]) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
    ben.live.options.lanesDelayMs = lanesDelayMs
    await ann.do.insertTime({ at: 8, length: 4 })
    await draw(ben, VOLUME, [[20, 0.5]])
    await clock.runAsync(100)
    await ben.do.insertTime({ at: 0, length: 2 })
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points, [[24, 0.5]])
  }
})

test('the first automation of a track stays in its clip when time is refused that its person deletes at once', async (t) => {
  for (const [drawsMs, beat] of [
    [-100, 18],
    [100, 14],
  ] as const) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [150, 150]
    const cut = ann.live.set.tree.children(trackOf(ann), 'clip')[1]!
    await ann.do.set({ id: cut.id, props: { color: 5 } })
    const at = (ms: number, act: () => Promise<unknown>) => pause(clock, 250 + ms).then(act)
    void at(0, () => ben.do.deleteTime({ at: 8, length: 4 }))
    void at(drawsMs, () => draw(ben, VOLUME, [[beat, 0.5]]))
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points, [[18, 0.5]], `${drawsMs} ms`)
  }
})

test('automation moves with the time of two people though one of them draws in it all the while', async (t) => {
  // The other one's app may just be waiting to move it again.
  for (const insertsMs of [100, 300]) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24, 32])
    const inLane = (): Point[] => laneOf(ann, VOLUME)?.points ?? []
    const add = (...points: Point[]): Promise<unknown> =>
      draw(
        ann,
        VOLUME,
        [...inLane(), ...points].sort(([a], [b]) => a! - b!),
      )
    await add([10, 0.1], [18, 0.2], [26, 0.3], [34, 0.4])
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [300, 300]
    await add([17, 1])
    await clock.runAsync(100)
    await ben.do.insertTime({ at: 8, length: 4 })
    for (const beat of [21, 22.5, 23, 24, 25, 27, 29]) {
      await clock.runAsync(200)
      await add([beat, 1])
    }
    await clock.runAsync(insertsMs)
    await ann.do.insertTime({ at: 24, length: 8 })
    await settle()
    assertSameSets(ann, ben)
    const before = inLane().filter(([, value]) => value! < 1)
    const expected = [14, 22, 38, 46].map((beat, i) => [beat, (i + 1) / 10])
    assert.deepEqual(before, expected, `inserted after ${insertsMs} ms`)
  }
})

test('who takes deleted time back at once leaves automation where it was, though others have just drawn there', async (t) => {
  // Before the session has refused to move the lane, and just as the app moves it again.
  for (const undoMs of [100, 1040]) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
    const points = [2, 11, 17, 30].map((beat) => [beat, 0.5])
    await draw(ann, VOLUME, points)
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [500, 500]
    const all = [...points.slice(0, 3), [25, 1], [30, 0.5]]
    await draw(ben, VOLUME, all)
    await clock.runAsync(300)
    await ann.do.deleteTime({ at: 8, length: 4 })
    await clock.runAsync(undoMs)
    for (const [take, beats] of [
      ['undoStep', [2, 11, 17, 25, 30]],
      ['redoStep', [2, 13, 21, 26]],
    ] as const) {
      await clock.finish(ann.session.undo[take]())
      await settle()
      assertSameSets(ann, ben)
      const there = laneOf(ann, VOLUME)?.points.map(([beat]) => beat)
      assert.deepEqual(there, beats, `${take} after ${undoMs} ms`)
    }
  }
})

test('what others draw in bars that somebody is just deleting is there again after the Undo of that', async (t) => {
  // Ben's app takes it out after the bars, or Ann's, also as it moves the lane again that Ben has just kept her off.
  for (const [first, drawsMs] of [
    [17, 50],
    [17, -200],
    [9, -200],
  ] as const) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
    const points = [first, 18].map((beat) => [beat, 0.5])
    await draw(ann, VOLUME, points)
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [200, 200]
    const all = [...points, [10, 1]].sort(([a], [b]) => a! - b!)
    const at = (ms: number, act: () => Promise<unknown>) => pause(clock, 300 + ms).then(act)
    void at(0, () => ann.do.deleteTime({ at: 8, length: 4 }))
    void at(drawsMs, () => draw(ben, VOLUME, all))
    await settle()
    assert.equal(laneOf(ann, VOLUME)?.points.at(-1)![0], 14)
    await clock.finish(ann.session.undo.undoStep())
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points, all, `${first}, ${drawsMs} ms`)
  }
})

test('what is drawn just as others delete bars and take that back is in its clip', async (t) => {
  for (const [latency, lanesDelayMs, drawsMs, undoMs, beat, there = beat, first = 11] of [
    // It reaches the session after the Undo, or its app has just taken it out there.
    [500, 0, -50, 100, 10],
    [500, 0, 300, 2000, 10],
    // The bars are gone before its app has shared it.
    [10, 0, 100, 1000, 10],
    // It was there first: the lane follows the bars later.
    [200, 0, -400, 100, 18],
    [200, 80, -200, 400, 18],
    [10, 80, -200, 1000, 10],
    // Its person has seen that the bars are gone.
    [10, 0, 300, 400, 10, 14],
    // The session has refused it, as the lane has just moved there.
    [200, 0, 100, 1500, 10, 10, 9],
    // It has refused to move the lane, and refuses the Undo of that as well.
    [400, 0, -100, 900, 10, 10, 9],
    [200, 0, -100, 500, 10, 10, 9],
  ] as const) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24], { lanesDelayMs })
    ben.live.options.lanesDelayMs = lanesDelayMs
    const points = [2, first, 17, 30].map((one): Point => [one, 0.5])
    await draw(ann, VOLUME, points)
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [latency, latency]
    const inOrder = (all: Point[]): Point[] => all.sort(([a], [b]) => a! - b!)
    const at = (ms: number, act: () => Promise<unknown>) => pause(clock, 500 + ms).then(act)
    void at(0, () => ann.do.deleteTime({ at: 8, length: 4 }))
    void at(undoMs, () => ann.session.undo.undoStep())
    void at(drawsMs, () => draw(ben, VOLUME, inOrder([...laneOf(ben, VOLUME)!.points, [beat, 1]])))
    await clock.runAsync('4 s')
    await settle()
    assertSameSets(ann, ben)
    const all = inOrder([...points, [there, 1]])
    assert.deepEqual(laneOf(ann, VOLUME)?.points, all, `${latency} ms, ${drawsMs}, ${undoMs}`)
  }
})

test('all goes back with inserted time though others had just put a clip behind that and drawn since', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
  for (const { computer } of [ann, ben]) computer.network.latency = [80, 80]
  const props = { view: 'arrangement', start: 40, length: 8 }
  void ben.do.addClips({ track: trackOf(ben), props })
  await clock.runAsync(50)
  await ann.do.insertTime({ at: 8, length: 4 })
  // Live tells then which of its steps had moved the time.
  await ann.do.set({ id: 'master', props: { pan: 0.5 } })
  await settle()
  await draw(ben, VOLUME, [[22, 0.5]])
  await settle()
  for (let step = 0; step < 2; step++) await clock.finish(ann.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[18, 0.5]])
  const clips = ann.live.set.tree.children(trackOf(ann), 'clip')
  assert.deepEqual(new Set(clips.map((clip) => clip.props.start)), new Set([0, 8, 16, 40]))
})

test('automation stays under its clips where two insert the same time at once, and the Live of one is busy', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
  await draw(ann, VOLUME, [[18, 0.5]])
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
  ben.live.options.slowApplyTicks = 20
  await ann.do.set({ id: clipOf(ann, 'arrangement'), props: { color: 3 } })
  await clock.runAsync(100)
  for (const { do: hand } of [ann, ben]) {
    await hand.insertTime({ at: 8, length: 4 })
    await clock.runAsync(250)
  }
  await settle()
  assertSameSets(ann, ben)
  assert.equal(ann.live.set.tree.children(trackOf(ann), 'clip').at(-1)?.props.start, 20)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[22, 0.5]])
})

test('what went with deleted bars stays gone though others insert as many there, or before', async (t) => {
  for (const at of [8, 4]) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
    const points: Point[] = [[2, 0.5]]
    await draw(ann, VOLUME, points)
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [200, 200]
    void ann.do.deleteTime({ at: 8, length: 4 })
    await draw(ben, VOLUME, [...points, [10, 1]])
    await clock.runAsync('5 s')
    await ann.do.insertTime({ at, length: 4 })
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points, points)
  }
})

test('a lane goes back with deleted time though somebody has drawn there since and taken that back at once', async (t) => {
  // Behind that, and in what has closed the gap: just then, beside automation that has moved there, or long after.
  for (const [beat, first, drawsMs] of [
    [27, 13, 1000],
    [10, 13, 1000],
    [10, 29, 9000],
  ] as const) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
    const points = [first, 30].map((one): Point => [one, 0.5])
    await draw(ann, VOLUME, points)
    await settle()
    await ann.do.deleteTime({ at: 8, length: 4 })
    await clock.runAsync(drawsMs)
    const moved = points.map(([one]): Point => [one! - 4, 0.5])
    const drawn = [...moved, [beat, 1]].sort(([a], [b]) => a! - b!)
    await draw(ben, VOLUME, drawn)
    await clock.runAsync(300)
    await draw(ben, VOLUME, moved)
    await settle()
    await clock.finish(ann.session.undo.undoStep())
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points, points, `${beat} with ${first}`)
  }
})

test('automation follows inserted time also if a new clip stayed behind that its person had yet to see', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const add = (start: number) => {
    const props = { view: 'arrangement', start, length: 8 }
    return ann.do.addClips({ track: trackOf(ann), props, notes: [{ pitch: 60 + start }] })
  }
  for (const start of [0, 8, 16]) await add(start)
  await settle()
  await add(40)
  await clock.runAsync(30)
  await ben.do.insertTime({ at: 8, length: 4 })
  await clock.runAsync(50)
  await draw(ann, 'mixer:pan', [[20, 0.5]])
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, 'mixer:pan')?.points, [[24, 0.5]])
})

test('automation moves once where two people insert as much time at once', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24, 32, 40])
  const beats = (...all: number[]): Point[] => all.map((beat) => [beat, beat > 20 ? 0.5 : 0.25])
  await draw(ann, VOLUME, beats(1, 22, 25, 34))
  await settle()
  await clock.runAsync('60 s')
  ann.computer.network.latency = [278, 278]
  ben.computer.network.latency = [11, 11]
  void ann.do.insertTime({ at: 4, length: 4 })
  await clock.runAsync(305)
  await ben.do.insertTime({ at: 20, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, beats(1, 26, 29, 38))
})

test('automation moves once where two people delete as much time at once, and Live tells of it after the clips', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  await draw(ann, VOLUME, [[27, 0.5]])
  await settle()
  for (const { computer, live } of [ann, ben]) {
    computer.network.latency = [200, 200]
    live.options.lanesDelayMs = 80
  }
  void ann.do.deleteTime({ at: 0, length: 4 })
  await clock.runAsync(100)
  await ben.do.deleteTime({ at: 16, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[23, 0.5]])
})

test('automation stays where somebody draws it as others drag clips in front of a new one', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 40])
  await clock.runAsync('2 s')
  await ben.do.moveTime({ at: 8, length: 16, by: 4 })
  await clock.runAsync(20)
  await draw(ann, VOLUME, [[30, 0.5]])
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[30, 0.5]])
})

test('automation stays where somebody draws it as a new clip leaves that place after time that had crossed it', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [150, 150]
  await ann.do.insertTime({ at: 20, length: 4 })
  await clock.runAsync(100)
  const props = { view: 'arrangement', start: 24, length: 4 }
  await ben.do.addClips({ track: trackOf(ben), props, notes: [{ pitch: 50 }] })
  await clock.runAsync(300)
  await draw(ann, VOLUME, [[25, 0.5]])
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[25, 0.5]])
})

test('automation stays with inserted time when another edit of a clip that moved is refused just after it', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
  await draw(ann, VOLUME, [[12, 0.5]])
  await settle()
  await ann.do.insertTime({ at: 8, length: 4 })
  await clock.runAsync(400)
  for (const who of [ben, ann]) {
    const clips = who.live.set.tree.children(trackOf(who), 'clip')
    const last = clips.find(({ props }) => props.start === 20)!
    await who.do.set({ id: last.id, props: { name: who.name } })
    await clock.runAsync(100)
  }
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[16, 0.5]])
})

test('automation follows time that somebody inserts as somebody else deletes a point there, and never again', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  const points = (...beats: number[]): Point[] => beats.map((beat) => [beat, 0.5])
  await draw(ann, VOLUME, points(9, 13, 17, 21))
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
  await draw(ann, VOLUME, points(9, 17, 21))
  await clock.runAsync(60)
  await ben.do.insertTime({ at: 8, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, points(13, 21, 25))

  await clock.runAsync('5 s')
  for (const who of [ann, ben]) {
    await draw(who, VOLUME, [
      [13, 0.5],
      [21, 0.25],
      [25, who === ann ? 0.75 : 1],
    ])
    await clock.runAsync(60)
  }
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [
    [13, 0.5],
    [21, 0.25],
    [25, 0.75],
  ])
})

test('a lane’s last points go with deleted time also where somebody has just drawn there', async (t) => {
  for (const others of [[[4, 0.25]], []] as Point[][]) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24, 32])
    await draw(ann, VOLUME, [...others, [17, 0.5], [19, 0.75]])
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
    await draw(ann, VOLUME, [...others, [17, 0.5], [19, 1]])
    await clock.runAsync(60)
    await ben.do.deleteTime({ at: 16, length: 4 })
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points ?? [], others)
  }
})

test('automation that somebody draws in inserted time stays there while who inserted it edits a clip that moved', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
  await settle()
  ann.computer.network.latency = [300, 300]
  await ann.do.insertTime({ at: 8, length: 4 })
  await clock.runAsync('1 s')
  await draw(ben, VOLUME, [[22, 0.5]])
  await clock.runAsync(100)
  const last = ann.live.set.tree.children(trackOf(ann), 'clip').at(-1)!
  await ann.do.set({ id: last.id, props: { color: 7 } })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[22, 0.5]])
})

test('automation goes with deleted time that one track of this Live shows only after a take', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const voice = await ann.do.addTracks({ kind: 'audio' })
  const path = ann.computer.writeFile('voice.wav', 'a voice')
  for (const start of [0, 8, 40]) {
    const props = { view: 'arrangement', start, length: 8 }
    await ann.do.addClips({ track: trackOf(ann), props })
    await ann.do.addClips({ track: voice, props, path })
  }
  await settle()
  await ben.do.play({ at: 24 })
  const clip = await ben.do.record({ track: voice })
  await clock.runAsync('1 s')
  await ann.do.deleteTime({ at: 16, length: 4 })
  await clock.runAsync('1 s')
  await draw(ben, 'mixer:pan', [[44, 0.5]], voice)
  await clock.runAsync('1 s')
  await ben.do.finishTake({ clip, seconds: 3 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, 'mixer:pan', voice)?.points, [[40, 0.5]])
})

test('automation stays where it is drawn when inserted time is refused, but for the take of its person', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const voice = await ann.do.addTracks({ kind: 'audio' })
  for (const start of [0, 8]) {
    const props = { view: 'arrangement', start, length: 8 }
    await ann.do.addClips({ track: trackOf(ann), props, notes: [{ pitch: 60 + start }] })
  }
  await settle()
  await ben.do.play({ at: 40 })
  const clip = await ben.do.record({ track: voice })
  await clock.runAsync('1 s')
  await ben.do.finishTake({ clip, seconds: 1 })
  await ann.do.split({ clip: ann.live.set.tree.children(trackOf(ann), 'clip')[1]!.id, at: 12 })
  ben.computer.network.latency = [300, 300]
  await ben.do.insertTime({ at: 4, length: 4 })
  await draw(ann, VOLUME, [[10, 0.5]])
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[10, 0.5]])
})

test('a lane stays of which all lay in bars that somebody deletes, when the session refuses that', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8])
  await draw(ann, VOLUME, [[13, 0.75]])
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [20, 20]
  ben.live.options.lanesDelayMs = 80
  const { id } = ann.live.set.tree.children(trackOf(ann), 'clip')[1]!
  for (const length of [7, 8]) await ann.do.set({ id, props: { length } })
  await clock.runAsync(50)
  await ben.do.deleteTime({ at: 8, length: 8 })
  await settle()
  assertSameSets(ann, ben)
  assert.equal(ann.live.set.tree.has(id), true)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[13, 0.75]])
})

test('automation that is dragged or duplicated with a clip goes back with it when the session refuses that', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8])
  const points = [
    [2, 0.25],
    [13, 0.75],
  ]
  await draw(ann, VOLUME, points)
  await settle()
  const { id } = ann.live.set.tree.children(trackOf(ann), 'clip')[1]!
  const trimFirst = (): Promise<unknown> => {
    const [clip] = ben.live.set.tree.children(trackOf(ben), 'clip')
    const [at, length] = [Number(clip!.props.start) + 0.5, Number(clip!.props.length) - 0.5]
    return ben.do.crop({ clip: clip!.id, at, length })
  }
  // The session hears of the automation before Ben hears that the clips were refused, or only after that.
  for (const [latency, slowApplyTicks] of [
    [100, 0],
    [10, 0],
    [50, 40],
  ] as const) {
    for (const { computer } of [ann, ben]) computer.network.latency = [latency, latency]
    ben.live.options.slowApplyTicks = slowApplyTicks
    for (const act of [
      () => ben.do.moveTime({ at: 8, length: 8, by: 32 }),
      () => ben.do.duplicateTime({ at: 12, length: 4 }),
      // Live makes the rest of the last clip anew.
      () => ben.do.deleteTime({ at: 6, length: 4 }),
      async () => {
        await ben.do.duplicateTime({ at: 12, length: 4 })
        // He has heard that the copies were refused, and of their automation not yet.
        await clock.runAsync(300)
        await trimFirst()
      },
      async () => {
        await ben.do.duplicateTime({ at: 12, length: 4 })
        await clock.runAsync(300)
        const props = { view: 'arrangement', start: 64, length: 8 }
        await ben.do.addClips({ track: trackOf(ben), props, notes: [{ pitch: 60 }] })
      },
    ]) {
      for (const length of [7, 8]) await ann.do.set({ id, props: { length } })
      await clock.runAsync(50)
      await act()
      await settle()
      assertSameSets(ann, ben)
      assert.deepEqual(
        laneOf(ann, VOLUME)?.points.filter(([beat]) => beat! >= 0),
        points,
        `${latency} ${slowApplyTicks} ${String(act)}`,
      )
    }
  }
  // What he does to it himself meanwhile stands.
  await ann.do.set({ id, props: { length: 7 } })
  await clock.runAsync(50)
  await ben.do.moveTime({ at: 8, length: 8, by: 32 })
  await clock.runAsync(300)
  await draw(ben, VOLUME, points.slice(1))
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, points.slice(1))
})

test('what lay in bars stays that somebody deletes while one track is yet to follow others, when the session refuses that', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [16, 24])
  const track = await ann.do.addTracks({})
  for (const start of [16, 24])
    await ann.do.addClips({ track, props: { view: 'arrangement', start, length: 8 } })
  await draw(ann, VOLUME, [
    [18, 0.25],
    [26, 0.75],
  ])
  await settle()
  ann.computer.network.latency = [230, 230]
  ben.computer.network.latency = [140, 140]
  await ben.do.deleteTime({ at: 20, length: 4 })
  await clock.runAsync(120)
  const [clip] = ann.live.set.tree.children(trackOf(ann), 'clip')
  await ann.do.crop({ clip: clip!.id, at: 18, length: 6 })
  await clock.runAsync(410)
  await ann.do.deleteTime({ at: 20, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points.at(-1), [22, 0.75])
})

test('automation moves once with time that somebody inserts as the session refuses what they have just duplicated', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  const points = (...beats: number[]): Point[] => beats.map((beat, i) => [beat, i / 4])
  await draw(ann, VOLUME, points(2, 10, 18, 26))
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [150, 150]
  ben.live.options.lanesDelayMs = 80
  const { id } = ann.live.set.tree.children(trackOf(ann), 'clip')[1]!
  for (const length of [7, 8]) await ann.do.set({ id, props: { length } })
  await clock.runAsync(50)
  await ben.do.duplicateTime({ at: 12, length: 8 })
  await clock.runAsync(420)
  await ben.do.insertTime({ at: 12, length: 8 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, points(2, 10, 26, 34))
})

test('automation goes along with deleted time, though the session has just refused as much that was deleted behind that', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  await draw(ann, VOLUME, [
    [10, 0.25],
    [26, 0.75],
  ])
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [150, 150]
  // His Live is busy with what others did, and tells of the second time only after that.
  ben.live.options.slowApplyTicks = 40
  const { id } = ann.live.set.tree.children(trackOf(ann), 'clip')[2]!
  for (const length of [7, 8]) await ann.do.set({ id, props: { length } })
  await ann.do.set({ id: trackOf(ann), props: { mute: true } })
  await clock.runAsync(50)
  await ben.do.deleteTime({ at: 20, length: 4 })
  await clock.runAsync(280)
  await ben.do.deleteTime({ at: 0, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [
    [6, 0.25],
    [22, 0.75],
  ])
})

test('duplicated time has its automation twice, though Live is yet to show a clip that others have just cut', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  const voice = await ann.do.addTracks({ kind: 'audio' })
  for (const start of [0, 8, 16, 24]) {
    const path = ann.computer.writeFile(`${start}.wav`, `voice ${start}`)
    await ann.do.addClips({ track: voice, props: { view: 'arrangement', start, length: 8 }, path })
  }
  await draw(ann, VOLUME, [[2, 0.25]], voice)
  await settle()
  ben.computer.network.latency = [150, 150]
  await ann.do.deleteTime({ at: 16, length: 4 })
  await clock.runAsync(320)
  await ben.do.duplicateTime({ at: 0, length: 8 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME, voice)?.points, [
    [2, 0.25],
    [10, 0.25],
  ])
})

test('automation goes back with clips that the session refuses though its person has moved them on since', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  const points: Point[] = [
    [10, 0.75],
    [18, 0.25],
    [26, 0.5],
  ]
  await draw(ann, VOLUME, points)
  await settle()
  ann.computer.network.latency = [280, 280]
  ben.computer.network.latency = [80, 80]
  await ann.do.moveTime({ at: 12, length: 16, by: -4 })
  await clock.runAsync(150)
  await ben.do.duplicateTime({ at: 12, length: 8 })
  await clock.runAsync(250)
  await ann.do.insertTime({ at: 0, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [
    [10, 0.75],
    [18, 0.25],
    [26, 0.25],
    [34, 0.5],
  ])
})

test('automation follows what is dragged or duplicated though others have just changed it elsewhere', async (t) => {
  const drag = ({ do: hand }: Musician) => hand.moveTime({ at: 8, length: 8, by: 32 })
  const duplicate = ({ do: hand }: Musician) => hand.duplicateTime({ at: 12, length: 8 })
  for (const [first, second, latency, beats] of [
    [({ do: hand }: Musician) => hand.deleteTime({ at: 16, length: 8 }), drag, 50, [2, 45]],
    // The session refuses the second one, which moves nothing of the first one's.
    [duplicate, duplicate, 50, [2, 13, 21, 29]],
    [
      ({ do: hand }: Musician) => hand.moveTime({ at: 8, length: 16, by: 4 }),
      duplicate,
      250,
      [2, 17, 25],
    ],
  ] as const) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
    const track = await ann.do.addTracks({})
    const props = { view: 'arrangement', start: 16, length: 8 }
    await ann.do.addClips({ track, props, notes: [{ pitch: 60 }] })
    await draw(
      ann,
      VOLUME,
      [2, 13, 21].map((beat) => [beat, beat / 100]),
    )
    await settle()
    ann.computer.network.latency = [latency, latency]
    ben.computer.network.latency = [250, 250]
    await first(ann)
    await clock.runAsync(100)
    await second(ben)
    await settle()
    assertSameSets(ann, ben)
    const points = laneOf(ann, VOLUME)!.points.filter(([beat]) => beat! >= 0)
    assert.deepEqual(
      points.map(([beat]) => beat),
      beats,
    )
  }
})

test('what somebody draws after they have deleted time goes back with its clip when the session refuses that', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24, 32])
  await draw(ann, VOLUME, [
    [2, 0.25],
    [26, 0.75],
  ])
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [150, 150]
  // That also keeps others off the automation for a moment.
  await ann.do.insertTime({ at: 32, length: 4 })
  await clock.runAsync(100)
  await ben.do.deleteTime({ at: 8, length: 8 })
  await clock.runAsync(100)
  await draw(ben, VOLUME, [
    [2, 0.25],
    [10, 0.5],
    [18, 0.75],
  ])
  await settle()
  assertSameSets(ann, ben)
  const points = laneOf(ann, VOLUME)?.points.filter(([beat]) => beat! >= 0)
  assert.deepEqual(points, [
    [2, 0.25],
    [18, 0.5],
    [26, 0.75],
  ])
})

test('of two who delete time at once, the refused one keeps what they draw in its clip', async (t) => {
  // Both have moved the clips behind, or only the refused one those where they draw.
  for (const [others, lanesDelayMs, drawsMs, beat, there, slowApplyTicks = 0] of [
    [8, 0, 100, 26, 26],
    [8, 0, 300, 26, 26],
    [40, 0, 100, 26, 34],
    [8, 80, -120, 34, 26],
    // Ben's Live is busy, and tells only then that he has moved them.
    [40, 0, 300, 26, 34, 25],
  ] as const) {
    const starts = [0, 8, 16, 24, 32, 40, 48]
    const { ann, ben, clock, settle } = await bandWithClips(t, starts, { lanesDelayMs })
    ben.live.options.lanesDelayMs = lanesDelayMs
    await draw(ann, VOLUME, [[33, 0.25]])
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [150, 150]
    ben.live.options.slowApplyTicks = slowApplyTicks
    const at = (ms: number, act: () => Promise<unknown>) => pause(clock, 400 + ms).then(act)
    void at(-400, () => ann.do.set({ id: trackOf(ann), props: { volume: 0.5 } }))
    void at(-100, () => ann.do.deleteTime({ at: others, length: 8 }))
    void at(0, () => ben.do.deleteTime({ at: 24, length: 8 }))
    void at(drawsMs, () => draw(ben, VOLUME, [...laneOf(ben, VOLUME)!.points, [beat, 0.5]]))
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points.at(-1), [there, 0.5], `${others} ${drawsMs}`)
  }
})

test('who inserts time just after two drew the same new lane takes the other one along', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
  await settle()
  ann.computer.network.latency = [250, 250]
  await draw(ben, VOLUME, [[10, 0.75]])
  await clock.runAsync(50)
  await draw(ann, VOLUME, [[20, 0.25]])
  await ann.do.insertTime({ at: 8, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  assert.ok(laneOf(ann, VOLUME)?.points.some(([beat]) => beat === 14))
})

test('what somebody draws just before they insert time stands, though others have just drawn there', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  const add = (who: Musician, point: Point) =>
    draw(
      who,
      VOLUME,
      [...(laneOf(who, VOLUME)?.points ?? []), point].toSorted(([a], [b]) => a! - b!),
    )
  await draw(ann, VOLUME, [[31, 0.5]])
  await settle()
  await add(ann, [28, 0.25])
  await clock.runAsync(150)
  await add(ben, [20, 0.75])
  await ben.do.insertTime({ at: 8, length: 4 })
  await settle()
  assertSameSets(ann, ben)
  const points = [
    [24, 0.75],
    [32, 0.25],
    [35, 0.5],
  ]
  assert.deepEqual(laneOf(ann, VOLUME)?.points, points)
})

test('what others draw just before time is inserted moves once, though Live tells of automation after the clips', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16], { lanesDelayMs: 80 })
  await draw(ann, VOLUME, [[20, 0.5]])
  await settle()
  let beat = 20
  // Their point reaches the session after the clips, or before them.
  for (const ms of [20, 60, 100, 150]) {
    await draw(ben, VOLUME, [
      [beat, 0.5],
      [beat + 1, ms / 1000],
    ])
    await clock.runAsync(ms)
    await ann.do.insertTime({ at: 8, length: 4 })
    await settle()
    beat += 4
    assertSameSets(ann, ben)
    assert.deepEqual(
      laneOf(ann, VOLUME)?.points,
      [
        [beat, 0.5],
        [beat + 1, ms / 1000],
      ],
      `${ms} ms`,
    )
  }
})

test('what somebody draws and erases just as others insert time stays in its clip, also in a busy Live', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  const clips = () => ann.live.set.tree.children(trackOf(ann), 'clip')
  const lastStart = (): number => Math.max(...clips().map(({ props }) => Number(props.start)))
  // Inserted time moves the rest of the lane, which nobody has to leave alone for a moment.
  await draw(ann, VOLUME, [
    [10, 0.25],
    [25, 0.5],
    [31, 0.75],
  ])
  await settle()
  // Who draws within a tenth of a second after a clip has moved has aimed at where it was before.
  for (const [slowApplyTicks, ms, aimsMs = 0] of [
    [0, 0],
    [0, 50],
    [0, 30, 50],
    [0, 50, 60],
    [0, 160],
    [0, 200],
    [40, 400],
    [40, 900],
  ] as const) {
    ann.live.options.slowApplyTicks = slowApplyTicks
    await ben.do.insertTime({ at: 8, length: 4 })
    await clock.runAsync(ms)
    const drawn: Point = [lastStart() + 3, ms / 1000]
    await clock.runAsync(aimsMs)
    const others = laneOf(ann, VOLUME)!.points.filter(([, value]) => [0.25, 0.75].includes(value!))
    await draw(ann, VOLUME, [others[0]!, drawn, others[1]!])
    await settle()
    assertSameSets(ann, ben)
    const start = lastStart()
    const expected = [
      [start - 14, 0.25],
      [start + 3, ms / 1000],
      [start + 7, 0.75],
    ]
    assert.deepEqual(laneOf(ben, VOLUME)?.points, expected, `${ms} ms`)
  }
})

test('a point that is dragged before its lane has followed inserted time stays in its clip', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  await draw(ann, VOLUME, [[26, 0.5]])
  await settle()
  let beat = 26
  for (const ms of [120, 160, 200]) {
    await ben.do.insertTime({ at: 8, length: 4 })
    await clock.runAsync(ms)
    await draw(ann, VOLUME, [[laneOf(ann, VOLUME)!.points[0]![0]! + 1, 0.5]])
    await settle()
    assertSameSets(ann, ben)
    beat += 5
    assert.deepEqual(laneOf(ben, VOLUME)?.points, [[beat, 0.5]], `${ms} ms`)
  }
})

test('what is drawn under a clip that Live moves later than others stays under it', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  await draw(ann, VOLUME, [[2, 0.5]])
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [150, 150]
  const starts = () =>
    ann.live.set.tree.children(trackOf(ann), 'clip').map(({ props }) => Number(props.start))
  await ben.do.insertTime({ at: 8, length: 8 })
  await clock.runAsync(100)
  // Its end keeps the clips before it where they are until the session has refused it.
  const last = ann.live.set.tree.children(trackOf(ann), 'clip').at(-1)!.id
  await ann.do.split({ clip: last, at: 25 })
  while (!starts().includes(32)) await clock.runAsync(5)
  await clock.runAsync(120)
  assert.ok(starts().includes(8))
  await draw(ann, VOLUME, [...laneOf(ann, VOLUME)!.points, [10, 0.25]])
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(
    laneOf(ben, VOLUME)?.points.map(([beat]) => beat),
    [2, 18],
  )
})

test('whoever draws in a clip just before Live deletes it for others is told, though Live tells of that later', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0], { lanesDelayMs: 80 })
  await settle()
  await ben.do.erase({ id: clipOf(ben, 'arrangement') })
  await clock.runAsync(20)
  await draw(ann, 'mixer:pan', [[1, 0.5]], clipOf(ann, 'arrangement'))
  await settle()
  assert.deepEqual(
    ann.problems.map(({ code }) => code),
    ['change_undone'],
  )
})

test('what is drawn under a clip that Live has yet to move goes with it when its person deletes time then', async (t) => {
  const lanes: Point[][] = [[], [[2, 0.5]]]
  for (const before of lanes) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16], { slowApplyTicks: 40 })
    if (before.length > 0) await draw(ann, VOLUME, before)
    await settle()
    await ben.do.insertTime({ at: 8, length: 8 })
    await clock.runAsync(80)
    void draw(ann, VOLUME, [...before, [18, 0.25]])
    await clock.runAsync(300)
    void ann.do.deleteTime({ at: 4, length: 4 })
    await settle()
    assertSameSets(ann, ben)
    const last = laneOf(ben, VOLUME)?.points.at(-1)
    assert.deepEqual(last, [22, 0.25], `${before.length} points before`)
  }
})

test('copied automation is in its clip though a busy Live has just shown time that others inserted', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
  const beatsOf = (who: Musician) => laneOf(who, VOLUME)?.points.map(([beat]) => beat)
  await draw(
    ann,
    VOLUME,
    [10, 18].map((beat) => [beat, beat / 100]),
  )
  await settle()
  ann.live.options.slowApplyTicks = 40
  await ben.do.insertTime({ at: 8, length: 4 })
  while (beatsOf(ann)![0] !== 14) await clock.runAsync(5)
  await ann.do.duplicateTime({ at: 12, length: 8 })
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(beatsOf(ben), [14, 22, 30])
})

test('what somebody draws before and after their busy Live shows inserted time stays in its clips', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  await draw(ann, VOLUME, [[2, 0.5]])
  await settle()
  ann.live.options.slowApplyTicks = 40
  const add = (point: Point) => draw(ann, VOLUME, [...laneOf(ann, VOLUME)!.points, point])
  await ben.do.insertTime({ at: 8, length: 4 })
  await clock.runAsync(40)
  await add([18, 0.25])
  await clock.runAsync(300)
  await add([30, 0.75])
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ben, VOLUME)?.points, [
    [2, 0.5],
    [22, 0.25],
    [30, 0.75],
  ])
})

test('what is deleted just as somebody else inserts time comes back where the time has moved it', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24], { lanesDelayMs: 80 })
  await draw(ann, VOLUME, [[20, 0.5]])
  await settle()
  const last = ben.live.set.tree.children(trackOf(ben), 'clip').at(-1)!.id
  await ann.do.insertTime({ at: 8, length: 4 })
  await ben.do.erase({ id: last })
  await draw(ben, VOLUME, [])
  await settle()
  await ann.do.insertTime({ at: 8, length: 4 })
  await settle()
  for (let step = 0; step < 2; step++) await clock.finish(ben.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, [[28, 0.5]])
  const clips = ann.live.set.tree.children(trackOf(ann), 'clip')
  assert.deepEqual(new Set(clips.map(({ props }) => props.start)), new Set([0, 16, 24, 32]))
})

test('two people who insert time one after the other take it back, and the automation is as it was', async (t) => {
  // The session refuses at first what the second one moves in the lane.
  for (const delay of [400, -350]) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24, 32])
    for (const { live } of [ann, ben]) live.options.lanesDelayMs = 80
    const points = [10, 26, 34].map((beat) => [beat, beat / 100])
    await draw(ann, VOLUME, points)
    await settle()
    const insertTime = async (who: Musician, at: number, wait: number): Promise<void> => {
      await pause(clock, Math.max(0, wait))
      await who.do.insertTime({ at, length: 4 })
    }
    await clock.finish(Promise.all([insertTime(ann, 8, -delay), insertTime(ben, 24, delay)]))
    for (const { session } of [ann, ben]) {
      await clock.runAsync('1 s')
      await clock.finish(session.undo.undoStep())
    }
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points, points, `${delay} ms`)
  }
})

test('what somebody draws just before others take inserted time back goes with that, and with its Redo', async (t) => {
  for (const delay of [30, 40]) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24, 32])
    for (const { live } of [ann, ben]) live.options.lanesDelayMs = 80
    const pointsAfter = (by: number): Point[] => [10, 26, 34].map((beat) => [beat + by, beat / 100])
    const [first, drawn, last] = pointsAfter(4) as [Point, Point, Point]
    await draw(ann, VOLUME, [
      [10, first[1]!],
      [34, last[1]!],
    ])
    await settle()
    await ann.do.insertTime({ at: 8, length: 4 })
    await settle()
    const undo = async (): Promise<void> => {
      await pause(clock, 200)
      await ann.session.undo.undoStep()
    }
    const drawSoon = async (): Promise<void> => {
      await pause(clock, delay)
      await draw(ben, VOLUME, [first, drawn, last])
    }
    await clock.finish(Promise.all([undo(), drawSoon()]))
    await settle()
    assert.deepEqual(laneOf(ben, VOLUME)?.points, pointsAfter(0), `${delay} ms`)
    await clock.finish(ann.session.undo.redoStep())
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ben, VOLUME)?.points, pointsAfter(4), `${delay} ms, redone`)
  }
})

test('moved automation is undone with its clips, though its person does something else at once', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16], { lanesDelayMs: 80 })
  await draw(ann, VOLUME, [[18, 0.5]])
  await settle()
  await ann.do.insertTime({ at: 8, length: 4 })
  await clock.runAsync('400 ms')
  await ann.do.set({ id: clipOf(ann, 'arrangement'), props: { color: 7 } })
  await settle()
  // So Live's own Undo would take back what somebody else did.
  await ben.do.set({ id: trackOf(ben), props: { color: 9 } })
  await settle()
  for (const beat of [22, 18]) {
    await clock.finish(ann.session.undo.undoStep())
    await settle()
    assert.deepEqual(laneOf(ann, VOLUME)?.points, [[beat, 0.5]])
  }
})

test('a track whose deletion is undone at once has its automation, also in a busy Live', async (t) => {
  for (const slowApplyTicks of [0, 40]) {
    const { ann, ben, clock, settle, close } = await band(t, {
      people: { ann: { live: { tracks: 2 } }, ben: {} },
    })
    const device = await ann.do.load({ track: trackOf(ann), device: 'Reverb' })
    const props = { view: 'arrangement', start: 0, length: 8 }
    const clip = await ann.do.addClips({ track: trackOf(ann), props })
    await draw(ann, VOLUME, [[1, 0.25]])
    await draw(ann, `${device}:1`, [[1, 0.25]], clip)
    await settle()
    const before = automationOf(ann.live)
    ben.live.options.slowApplyTicks = slowApplyTicks
    await ann.do.erase({ id: trackOf(ann) })
    await clock.runAsync(50)
    await clock.finish(ann.session.undo.undoStep())
    await settle()
    assert.equal(automationOf(ann.live).size, before.size)
    assertSameSets(ann, ben)
    await close()
  }
})

test("a track that somebody else deleted has its automation when Live's own Undo brings it back", async (t) => {
  const { ann, ben, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: {} },
  })
  await draw(ann, VOLUME, [[1, 0.25]])
  await settle()
  await ben.do.erase({ id: trackOf(ben) })
  await settle()
  ann.live.set.takeBack('undo')
  await settle()
  assert.equal(automationOf(ann.live).size, 1)
  assertSameSets(ann, ben)
})

test('an Undo after a return leaves the automation of what was made before', async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 2 } }, ben: {} },
  })
  await draw(ann, VOLUME, [[1, 0.25]])
  await clock.finish(ben.leave())
  const track = await ben.do.addTracks({ name: 'Made at home' })
  await draw(ben, VOLUME, [[1, 0.5]], track)
  await clock.finish(ben.join())
  await settle()
  await ann.do.erase({ id: trackOf(ann) })
  await clock.runAsync('1 s')
  await clock.finish(ann.session.undo.undoStep())
  // Before the session has it.
  await clock.finish(ann.kill())
  await clock.finish(ann.join())
  await settle()
  for (const { session } of [ann, ben])
    assert.equal((await clock.finish(session.undo.undoStep())).done, false)
  await settle()
  assertSameSets(ann, ben)
  assert.equal(automationOf(ann.live).size, 2)
})

test('a track that is deleted as somebody else moves time comes back with its automation below its clips', async (t) => {
  for (const [lanesDelayMs, gesture, delay, moved] of [
    // Live is yet to show that time.
    [80, 'insertTime', -250, [4, 30]],
    [0, 'insertTime', 50, [4, 30]],
    // Who deletes time has yet to see that the track is gone.
    [0, 'deleteTime', 50, [4, 22]],
  ] as const) {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24], {
      tracks: 2,
      lanesDelayMs,
    })
    await draw(ann, VOLUME, [
      [4, 0.25],
      [26, 0.75],
    ])
    await settle()
    const deleteTrack = async (): Promise<void> => {
      await pause(clock, Math.max(0, -delay))
      await ben.do.erase({ id: trackOf(ben) })
      await pause(clock, 1200)
      await ben.session.undo.undoStep()
    }
    const moveTime = async (): Promise<void> => {
      await pause(clock, Math.max(0, delay))
      await ann.do[gesture]({ at: gesture === 'insertTime' ? 8 : 12, length: 4 })
    }
    await clock.finish(Promise.all([deleteTrack(), moveTime()]))
    await settle()
    assertSameSets(ann, ben)
    const beats = laneOf(ann, VOLUME)?.points.map(([beat]) => beat)
    assert.deepEqual(beats, moved, `${gesture} ${delay}`)
  }
})

test('what somebody draws under a clip that is dragged just then goes along, and what they erase stays gone', async (t) => {
  const [first, under, last]: Point[] = [
    [2, 0.1],
    [10, 0.25],
    [20, 0.5],
  ]
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
  for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
  for (const [what, drawn, moved] of [
    ['a new point', [under!, [12, 0.75]], [2, 20, 42, 44]],
    ['a point to the side', [[11, 0.25]], [2, 20, 43]],
    ['a point upwards', [[10, 0.75]], [2, 20, 42]],
    ['no point', [], [2, 20]],
  ] as [string, Point[], number[]][])
    for (const delay of [-100, 150]) {
      await draw(ann, VOLUME, [first!, under!, last!])
      await settle()
      const drag = async (): Promise<void> => {
        await pause(clock, Math.max(0, delay))
        await ben.do.moveTime({ at: 8, length: 8, by: 32 })
      }
      const change = async (): Promise<void> => {
        await pause(clock, Math.max(0, -delay))
        await draw(ann, VOLUME, [first!, ...drawn, last!])
      }
      await clock.finish(Promise.all([drag(), change()]))
      await settle()
      assertSameSets(ann, ben)
      const beats = laneOf(ann, VOLUME)?.points.map(([beat]) => beat)
      assert.deepEqual(beats, moved, `${what}, ${delay} ms`)
      await ben.do.moveTime({ at: 40, length: 8, by: -32 })
      await settle()
    }
})

test('duplicated time has its automation twice, though somebody else has just drawn in the lane', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
  const points: Point[] = [
    [10, 0.25],
    [20, 0.5],
  ]
  await draw(ann, VOLUME, points)
  await settle()
  for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
  await draw(ann, VOLUME, [...points, [22, 0.75]])
  await clock.runAsync('200 ms')
  await ben.do.duplicateTime({ at: 8, length: 8 })
  await settle()
  assertSameSets(ann, ben)
  const beats = laneOf(ann, VOLUME)?.points.map(([beat]) => beat)
  assert.deepEqual(beats, [10, 18, 28, 30])
})

test('a track that is copied as somebody else moves time goes on in step with it', async (t) => {
  // Live shows that time in the clips only, or just after, or the copy or its automation crosses it.
  for (const delay of [-360, -240, 60, 180]) {
    const lanesDelayMs = delay === -360 ? 80 : 0
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24], { lanesDelayMs })
    await draw(ann, VOLUME, [
      [4, 0.25],
      [26, 0.75],
    ])
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [100, 100]
    const copyTrack = async (): Promise<void> => {
      await pause(clock, Math.max(0, -delay))
      await ben.do.duplicate({ id: trackOf(ben) })
    }
    const insertTime = async (): Promise<void> => {
      await pause(clock, Math.max(0, delay))
      await ann.do.insertTime({ at: 8, length: 4 })
    }
    await clock.finish(Promise.all([copyTrack(), insertTime()]))
    await settle()
    assertSameSets(ann, ben)
    const { tree } = ann.live.set
    for (const track of tree.order('tracks')) {
      const starts = tree.children(track, 'clip').map(({ props }) => props.start)
      assert.deepEqual(new Set(starts), new Set([0, 12, 20, 28]), `${delay} ms`)
      const beats = tree.lane(track, VOLUME)?.points.map(([beat]) => beat)
      assert.deepEqual(beats?.slice(-2), [4, 30], `${delay} ms`)
    }
  }
})

test('a dragged point is a step of its own, though its person had dragged a clip before', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  const points = [
    [4, 0.25],
    [26, 0.75],
  ]
  await draw(ann, VOLUME, points)
  await settle()
  const clip = ann.live.set.tree.children(trackOf(ann), 'clip').at(-1)!
  await ann.do.move({ id: clip.id, start: 40 })
  await settle()
  await draw(ann, VOLUME, [points[0]!, [28, 0.75]])
  await settle()
  // So that Live's own Undo can't take it back.
  await ben.do.set({ id: 'master', props: { pan: 0.5 } })
  await settle()
  const { done, message } = await clock.finish(ann.session.undo.undoStep())
  assert.ok(done, message)
  await settle()
  assert.deepEqual(laneOf(ben, VOLUME)?.points, points)
})

test('points that somebody removed and took back at once stand, also as others have just moved time', async (t) => {
  const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
  const own = [4, 0.25]
  await draw(ann, VOLUME, [own, [26, 0.75]])
  await settle()
  const removed = pause(clock, 60).then(() => draw(ann, VOLUME, [own]))
  const undone = removed.then(() => pause(clock, 300)).then(() => ann.session.undo.undoStep())
  await clock.finish(Promise.all([ben.do.insertTime({ at: 8, length: 4 }), undone]))
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ben, VOLUME)?.points, [own, [30, 0.75]])
})

for (const view of ['arrangement', 'session']) {
  for (const [gesture, by] of [
    ['insertTime', 8],
    ['deleteTime', -8],
  ] as const)
    test(`what others draw behind the time of an ${gesture} goes back with it, and again with a Redo`, async (t) => {
      const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16, 24])
      const own = [4, 0.25]
      await draw(ann, VOLUME, [own, [20, 0.75]])
      await settle()
      await ann.do[gesture]({ at: 8, length: 8 })
      await settle()
      const points = [own, [20 + by, 0.75], [26 + by, 0.5]]
      await draw(ben, VOLUME, points)
      await settle()
      const last = ben.live.set.tree.children(trackOf(ben), 'clip').at(-1)!.id
      await ben.do.split({ clip: last, at: 28 + by })
      await settle()
      await clock.finish(ann.session.undo.undoStep())
      await settle()
      assertSameSets(ann, ben)
      assert.deepEqual(laneOf(ben, VOLUME)?.points, [own, [20, 0.75], [26, 0.5]])
      await clock.finish(ann.session.undo.redoStep())
      await settle()
      assertSameSets(ann, ben)
      assert.deepEqual(laneOf(ben, VOLUME)?.points, points)
    })

  test('automation moves with the clips also when somebody draws as time is inserted, and once when two delete the same time', async (t) => {
    const { ann, ben, clock, settle } = await bandWithClips(t, [0, 8, 16])
    await draw(ann, VOLUME, [
      [4, 0.25],
      [20, 0.75],
    ])
    await settle()
    const points = [
      [4, 0.25],
      [20, 0.5],
    ]
    await draw(ann, VOLUME, points)
    await clock.runAsync(100)
    await ben.do.insertTime({ at: 8, length: 4 })
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points, [points[0], [24, 0.5]])
    assert.doesNotMatch(JSON.stringify(ben.live.record), /your change was undone/)

    for (const who of [ann, ben]) await who.do.deleteTime({ at: 8, length: 4 })
    await settle()
    assertSameSets(ann, ben)
    assert.deepEqual(laneOf(ann, VOLUME)?.points, points)
  })

  test(`an envelope of a clip in the ${view} view arrives with its loop`, async (t) => {
    const { ann, ben, inStepAfter } = await begin(t)
    const knobOf = (who: Musician): string =>
      `${who.live.set.tree.order(`devices:${trackOf(who)}`)[0]}:1`
    await draw(ann, knobOf(ann), ramp(3), clipOf(ann, view))
    await ann.do.loopEnvelope({ id: clipOf(ann, view), target: knobOf(ann), loop: LOOP })
    await inStepAfter('1 s')
    assert.deepEqual(
      [...automationOf(ben.live).values()].flatMap(({ loop }) => loop ?? []),
      LOOP,
    )
  })
}

test('a clip that is made anew for its new file keeps its envelopes', async (t) => {
  const { ann, inStepAfter } = await begin(t)
  const id = await ann.do.addClips({
    track: await ann.do.addTracks({ kind: 'audio' }),
    props: { view: 'arrangement', start: 0, length: 4 },
    path: ann.computer.writeFile('kick.wav', 'kick'),
  })
  await draw(ann, VOLUME, ramp(3), id)
  await inStepAfter('15 s')
  await ann.do.sample({ id, path: ann.computer.writeFile('snare.wav', 'snare') })
  await inStepAfter('15 s')
  assert.deepEqual(laneOf(ann, VOLUME, id)?.points, ramp(3))
})

test('clips that change places keep their envelopes, though Live covers one of them on the way', async (t) => {
  const { ann, ben, clock, inStepAfter } = await begin(t)
  const track = await ann.do.addTracks({})
  const clips: string[] = []
  for (const start of [0, 4]) {
    const id = await ann.do.addClips({ track, props: { view: 'arrangement', start, length: 4 } })
    await draw(ann, VOLUME, ramp(3), id)
    clips.push(id)
  }
  await inStepAfter('5 s')
  const places: DocOp[] = clips.map((id, i) => ({ op: 'set', id, props: { start: 4 - 4 * i } }))
  ann.session.client.submit(places)
  await clock.runAsync('5 s')
  assert.deepEqual(
    clips.map((id) => [ben.live.set.get(id).props.start, laneOf(ben, VOLUME, id)?.points]),
    [
      [4, ramp(3)],
      [0, ramp(3)],
    ],
  )
})

test("a deleted lane goes everywhere; the tempo's is only cleared", async (t) => {
  const { ann, ben, inStepAfter } = await begin(t)
  await draw(ann, 'mixer:Tempo', [[8, 90]], 'master')
  await inStepAfter('1 s')
  await draw(ann, VOLUME, null)
  await draw(ann, 'mixer:Tempo', null, 'master')
  await inStepAfter('1 s')
  assert.equal(ben.live.set.tree.lane(trackOf(ben), VOLUME), undefined)
  assert.deepEqual(ben.live.set.tree.lane('master', 'mixer:Tempo')?.points, [[-63_072_000, 120]])
})

test('moving an automated fader overrides it for everyone, until it is enabled again', async (t) => {
  const { ann, ben, inStepAfter } = await begin(t)
  const fader = () =>
    ['volume', 'ov:volume'].map((key) => ben.live.set.get(trackOf(ben)).props[key])
  await ann.do.set({ id: trackOf(ann), props: { volume: 0.25 } })
  await inStepAfter('5 s')
  assert.deepEqual(fader(), [0.25, true])
  await ann.do.reenable()
  await inStepAfter('5 s')
  assert.equal(fader()[1], false)
})

test('an automated fader that is set to what it was in this Live alone is so for everyone', async (t) => {
  const { ann, ben, inStepAfter } = await begin(t)
  const pan = (who: Musician) => who.live.set.get(trackOf(who)).props.pan
  const was = pan(ben)!
  ben.computer.network.freeze()
  await draw(ben, 'mixer:pan', ramp(5))
  await ann.do.set({ id: trackOf(ann), props: { pan: 0.5 } })
  ben.computer.network.restore()
  await inStepAfter('1 min')
  await ben.do.set({ id: trackOf(ben), props: { pan: was } })
  await inStepAfter('5 s')
  assert.equal(pan(ann), was)
})

test("a device's lane that Live drops when contents are loaded over it is written again", async (t) => {
  const { ann, ben, settle } = await begin(t, { habits: { swapLoses: true } })
  const rackOf = ({ live }: Musician): string => live.set.tree.order('devices:master')[0]!
  await draw(ann, `${rackOf(ann)}:1`, ramp(3), 'master')
  await settle()
  const written = ben.live.set.tree.lane('master', `${rackOf(ben)}:1`)
  await ann.do.addChain({ id: rackOf(ann), chain: { name: 'Third', devices: [] } })
  await settle(40)
  assertSameSets(ann, ben)
  assert.notEqual(ben.live.set.tree.lane('master', `${rackOf(ben)}:1`), written)
  assert.deepEqual(laneOf(ben, `${rackOf(ben)}:1`, 'master')?.points, ramp(3))
})

test('a silent helper is reported once, and nothing drawn meanwhile is lost', async (t) => {
  const { clock, ann, ben, inStepAfter } = await begin(t)
  await ben.do.service({ name: 'automation', state: 'lost' })
  await draw(ann, VOLUME, ramp(5))
  await draw(ben, 'mixer:pan', ramp(7))
  await clock.runAsync('19 s')
  assert.deepEqual(messages(ben), [])
  await clock.runAsync('2 s')
  await draw(ann, VOLUME, ramp(6))
  await clock.runAsync('1 min')
  assert.deepEqual(messages(ben), [
    "Arrangement automation not synced: Vantoro in Live stopped answering about the Arrangement's automation",
  ])
  await ben.do.service({ name: 'automation', state: 'ready' })
  await inStepAfter('1 s')
  assert.deepEqual(
    [laneOf(ben, VOLUME)?.points, laneOf(ann, 'mixer:pan')?.points],
    [ramp(6), ramp(7)],
  )
})

interface Arrival {
  helper?: boolean
  prepare?: (who: Musician) => unknown
  afterSave?: (who: Musician) => unknown
}

/** People arrive with the same saved song, in a Live without the helper unless it is asked for. */
async function throughFiles(t: TestContext) {
  const { clock, add, settle } = await band(t, { people: {} })
  const arrive = async (
    name: string,
    role: 'host' | 'editor',
    { helper = false, prepare, afterSave }: Arrival = {},
  ): Promise<[Musician, string]> => {
    const who = await add(name, {
      role,
      live: {
        demo: true,
        plugins: ['Glass'],
        habits: { swapLoses: true },
        ...(!helper && { services: { automation: 'unsupported' } }),
      },
    })
    await prepare?.(who)
    const path = join(who.computer.homeDir, 'Song.als')
    who.live.save(path)
    await afterSave?.(who)
    await clock.finish(
      who.join({ automation: { openInLive: async (file) => who.live.openFor(file) } }),
    )
    await settle()
    return [who, path]
  }
  /** Their next evening: without the helper they save for the return, and in the session. */
  const comeBack = async (who: Musician): Promise<void> => {
    const joined = who.join({ automation: { openInLive: async (file) => who.live.openFor(file) } })
    await clock.runAsync('5 s')
    await who.do.save()
    await clock.finish(joined)
    await settle()
    await who.do.save()
    await settle(40)
  }
  return { clock, arrive, comeBack, settle }
}

test('a join whose file is read only after a save gives way then, but for what was drawn since', async (t) => {
  const { arrive, settle } = await throughFiles(t)
  const [ann] = await arrive('ann', 'host', { prepare: (who) => who.do.addTracks({}) })
  const session = laneOf(ann, VOLUME)?.points
  const [ben] = await arrive('ben', 'editor', {
    prepare: async (who) => {
      for (const target of [VOLUME, 'mixer:pan']) await draw(who, target, [[1, 0.25]])
    },
    afterSave: (who) => who.do.addTracks({}),
  })
  assert.match(messages(ben).join(), /save again/)
  await draw(ben, 'mixer:panL', ramp(3))
  for (const who of [ben, ann]) {
    await who.do.save()
    await settle()
  }
  assertSameSets(ann, ben)
  assert.deepEqual(
    [VOLUME, 'mixer:pan', 'mixer:panL'].map((target) => laneOf(ann, target)?.points),
    [session, undefined, ramp(3)],
  )
})

for (const helper of [true, false]) {
  test(`a joiner ${helper ? 'with' : 'without'} the helper keeps the lanes that the session names the other way`, async (t) => {
    const { clock, arrive, comeBack, settle } = await throughFiles(t)
    const knobOf = (who: Musician): string =>
      `${who.live.set.tree.order(`devices:${trackOf(who)}`)[0]}:1`
    const prepare = (who: Musician) =>
      Promise.all([
        draw(who, knobOf(who), ramp(3)),
        draw(who, 'mixer:crossfade', ramp(5), 'master'),
      ])
    const [ann] = await arrive('ann', 'host', { helper: !helper, prepare })
    const [ben] = await arrive('ben', 'editor', {
      helper,
      prepare: async (who) => [await prepare(who), await draw(who, 'mixer:pan', ramp(2))],
    })
    await ben.do.save()
    await settle()
    const lengths = () => [
      ...[VOLUME, knobOf(ben), 'mixer:pan'].map((target) => laneOf(ben, target)?.points.length),
      laneOf(ben, 'mixer:crossfade', 'master')?.points.length,
    ]
    assert.deepEqual(lengths(), [2, 3, undefined, 5])
    await clock.finish(ben.leave())
    await draw(ann, 'mixer:pan', ramp(4))
    await ann.do.save()
    await comeBack(ben)
    assert.deepEqual(lengths(), [2, 3, 4, 5])
  })
}

test('a return that is read from the file deletes no lane for its other name', async (t) => {
  const { clock, arrive, settle } = await throughFiles(t)
  const [ann] = await arrive('ann', 'host', { helper: true })
  const [ben] = await arrive('ben', 'editor', { helper: true })
  await draw(ann, 'mixer:pan', ramp(3))
  await settle()
  await clock.finish(ben.leave())
  await draw(ben, 'mixer:pan', null)
  await ben.do.save()
  const joined = ben.join({ automation: { live: false } })
  await clock.runAsync('5 s')
  await ben.do.save()
  await clock.finish(joined)
  await settle()
  assert.deepEqual(
    [VOLUME, 'mixer:pan'].map((target) => laneOf(ann, target)?.points.length),
    [2, undefined],
  )
})

test('without the helper, a lane reaches Live through the Set file after a save', async (t) => {
  const { arrive, settle } = await throughFiles(t)
  const [ann] = await arrive('ann', 'host')
  const [ben, path] = await arrive('ben', 'editor')
  await draw(ann, 'mixer:pan', ramp(4))
  await draw(ann, 'mixer:Tempo', [[8, 90]], 'master')
  await ann.do.save()
  await settle()
  assert.equal(laneOf(ben, 'mixer:pan'), undefined)

  await ben.do.save()
  const saved = readFileSync(path)
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ben, 'mixer:pan')?.points, ramp(4))
  const backups = setBackupDir(path, backupRoot(ben.computer), ben.computer)
  assert.deepEqual(
    readdirSync(backups).map((name) => readFileSync(join(backups, name))),
    [saved],
  )
  assert.deepEqual([ben.session.automation?.lanes.current?.savesSeen, messages(ben)], [1, []])
})

test('automation of mixers, sends, macros, plug-ins and the tempo crosses between a Live with the helper and one without', async (t) => {
  const { clock, arrive, comeBack, settle } = await throughFiles(t)
  const glassOf = (who: Musician) => who.live.set.tree.order(`devices:${trackOf(who)}`).at(-1)!
  const prepare = async (who: Musician) => {
    await who.do.load({ track: trackOf(who), device: 'Glass', plugin: true })
    await who.do.turnKnob({ id: glassOf(who), knob: 7, value: 0.25, configure: true })
  }
  const [ann] = await arrive('ann', 'host', { helper: true, prepare })
  const [ben] = await arrive('ben', 'editor', { prepare })
  const places = (who: Musician): [target: string, id: string][] => {
    const { tree } = who.live.set
    return [
      [VOLUME, trackOf(who)],
      ['mixer:Tempo', 'master'],
      [`mixer:send:${tree.order('returns')[0]}`, trackOf(who)],
      [`${tree.order('devices:master')[0]}:3`, 'master'],
      [`${glassOf(who)}:1`, trackOf(who)],
    ]
  }
  const drawAt = (who: Musician, place: number, points: Point[] | null) =>
    draw(who, places(who)[place]![0], points, places(who)[place]![1])
  const lengths = (who: Musician) =>
    places(who).map(([target, id]) => laneOf(who, target, id)?.points.length)
  for (const place of [0, 1, 2, 3, 4]) await drawAt(place % 2 ? ann : ben, place, ramp(3 + place))
  await ben.do.save()
  await settle(40)
  assertSameSets(ann, ben)
  assert.deepEqual(lengths(ben), [3, 4, 5, 6, 7])

  // Each goes on with what the other one drew, and takes one away.
  await clock.finish(ben.leave())
  for (const [who, edited, deleted] of [
    [ann, 0, 2],
    [ben, 1, 4],
  ] as const) {
    await drawAt(who, edited, ramp(9))
    await drawAt(who, deleted, null)
  }
  await ben.do.save()
  await comeBack(ben)
  assertSameSets(ann, ben)
  assert.deepEqual(lengths(ann), [9, 9, undefined, 6, undefined])
})

test('without the helper, people are told to save for what a save brings them, also after a return', async (t) => {
  const { clock, arrive, comeBack, settle } = await throughFiles(t)
  const [ann] = await arrive('ann', 'host', { helper: true })
  const [ben] = await arrive('ben', 'editor')
  const told = () =>
    ben.computer.texts.all.filter(({ text }) => text.endsWith('to merge it')).length
  await draw(ann, `${ann.live.set.tree.order(`devices:${trackOf(ann)}`)[0]}:1`, ramp(3))
  await draw(ann, VOLUME, ramp(3), clipOf(ann, 'arrangement'))
  await settle()
  assert.equal(told(), 0)
  await draw(ann, 'mixer:pan', ramp(3))
  await settle()
  assert.equal(told(), 1)
  await ben.do.save()
  await settle(40)
  await clock.finish(ben.leave())
  await draw(ann, 'mixer:pan', ramp(4))
  await comeBack(ben)
  assert.equal(told(), 2)
})

for (const helper of [true, false]) {
  test(`bars that are moved without the helper take along what somebody ${helper ? 'with' : 'without'} it has drawn since the last save`, async (t) => {
    const moves: [act: (who: Musician) => Promise<unknown>, beats: number[]][] = [
      [(who) => who.do.insertTime({ at: 8, length: 4 }), [2, 14, 15, 22, 30]],
      [(who) => who.do.deleteTime({ at: 8, length: 4 }), [2, 14, 22]],
      [(who) => who.do.duplicateTime({ at: 8, length: 4 }), [2, 10, 11, 14, 15, 22, 30]],
      [(who) => who.do.moveTime({ at: 16, length: 8, by: 16 }), [2, 10, 11, 26, 34]],
    ]
    for (const [act, beats] of helper ? moves : moves.slice(0, 1)) {
      const { clock, arrive, comeBack, settle } = await throughFiles(t)
      const save = async (who: Musician) => [await who.do.save(), await settle(40)]
      const prepare = async (who: Musician) => {
        for (const start of [4, 12, 20, 28]) {
          const props = { view: 'arrangement', start, length: 4 }
          await who.do.addClips({ track: trackOf(who), props })
        }
      }
      const [ann] = await arrive('ann', 'host', { helper, prepare })
      const [ben] = await arrive('ben', 'editor')
      const beatsOf = (who: Musician) => laneOf(who, 'mixer:pan')?.points.map(([beat]) => beat)
      const annDraws = async (drawn: readonly number[]) => {
        const points = drawn.map((beat): Point => [beat, beat / 100])
        await draw(ann, 'mixer:pan', points)
        await settle()
        if (!helper) await save(ann)
      }
      await annDraws([2, 10, 18])
      await save(ben)
      assert.deepEqual(beatsOf(ben), [2, 10, 18])
      await annDraws([2, 10, 11, 18, 26])

      // He has just saved, which the app is yet to read.
      void ben.do.save()
      await clock.runAsync(100)
      await act(ben)
      await settle()
      if (!helper) await save(ann)
      assert.deepEqual(beatsOf(ann), beats)
      ben.live.set.takeBack('undo')
      await settle()
      if (!helper) await save(ann)
      assert.deepEqual(beatsOf(ann), [2, 10, 11, 18, 26])
      ben.live.set.takeBack('redo')
      await settle()
      if (!helper) await save(ann)
      await annDraws([...beats, 50])
      await save(ben)
      for (const who of [ann, ben]) assert.deepEqual(beatsOf(who), [...beats, 50])

      await act(ben)
      await clock.finish(ben.leave())
      await comeBack(ben)
      if (!helper) await save(ann)
      assert.deepEqual(beatsOf(ben), beatsOf(ann))
      assert.ok(!ben.computer.texts.all.some(({ text }) => text.includes('collided')))
    }
  })
}

test('bars that are deleted without the helper within repeated loops take along just the automation behind them', async (t) => {
  const { arrive, settle } = await throughFiles(t)
  const prepare = async (who: Musician) => {
    for (const track of [trackOf(who), await who.do.addTracks({})])
      for (const [start, length] of [
        [4, 16],
        [20, 4],
        [24, 16],
        [40, 16],
        [56, 16],
      ] as const) {
        const props = { view: 'arrangement', start, length }
        await who.do.addClips({ track, props, notes: [{ pitch: 36 }] })
      }
  }
  const [ann] = await arrive('ann', 'host', { helper: true, prepare })
  const [ben] = await arrive('ben', 'editor')
  const points = [13, 18, 22, 25, 34, 42, 49].map((beat): Point => [beat, beat / 100])
  await draw(ann, 'mixer:pan', points)
  await settle()
  for (const [at, length, beats] of [
    [16, 8, [13, 17, 26, 34, 41]],
    [24, 16, [13, 17, 25]],
  ] as const) {
    await ben.do.deleteTime({ at, length })
    await settle()
    assert.deepEqual(
      laneOf(ann, 'mixer:pan')?.points.map(([beat]) => beat),
      beats,
    )
  }
})

test('without the helper, one save both shares a point that was dragged and merges what others drew', async (t) => {
  const { arrive, settle } = await throughFiles(t)
  const [ann] = await arrive('ann', 'host', { helper: true })
  const [ben] = await arrive('ben', 'editor')
  await draw(ann, 'mixer:pan', ramp(4))
  const points: Point[] = [
    [0, 1],
    [12, 0.5],
  ]
  await draw(ben, VOLUME, points)
  await ben.do.save()
  await settle(40)
  assertSameSets(ann, ben)
  assert.deepEqual(
    [laneOf(ann, VOLUME)?.points, laneOf(ben, 'mixer:pan')?.points],
    [points, ramp(4)],
  )
})

test("without the helper, a rack's automation outlasts the loads, merges and returns of one Live", async (t) => {
  const { clock, arrive, settle } = await throughFiles(t)
  const rackOf = (who: Musician): string => who.live.set.tree.order('devices:master')[0]!
  const prepare = (who: Musician) => draw(who, `${rackOf(who)}:1`, ramp(3), 'master')
  const [ann] = await arrive('ann', 'host', { prepare })
  const [ben] = await arrive('ben', 'editor', { prepare })
  for (const target of ['mixer:pan', 'mixer:panL']) {
    await draw(ann, target, ramp(4))
    for (const who of [ann, ben]) {
      await who.do.save()
      await settle(40)
    }
  }
  const inSession = () => ann.session.client.doc.children('master', 'lane').length
  const inBensLive = () => laneOf(ben, `${rackOf(ben)}:1`, 'master')?.points
  assert.deepEqual([inSession(), inBensLive()], [1, ramp(3)])

  // Live drops it with the new contents, and the app is closed before the next save could tell.
  await ann.do.addChain({ id: rackOf(ann), chain: { name: 'Third', devices: [] } })
  await settle(40)
  assert.equal(inBensLive(), undefined)
  await clock.finish(ben.leave())
  await ben.do.save()
  const joined = ben.join({ automation: { openInLive: async (file) => ben.live.openFor(file) } })
  await clock.runAsync('5 s')
  await ben.do.save()
  await clock.finish(joined)
  await settle()
  assert.equal(inSession(), 1)
})

test('a Set that the app itself has Live open again is not told as replaced', async (t) => {
  const { arrive, settle } = await throughFiles(t)
  const [ann] = await arrive('ann', 'host')
  const [ben] = await arrive('ben', 'editor')
  await draw(ann, VOLUME, ramp(3))
  for (const who of [ann, ben]) {
    await who.do.save()
    await settle()
  }
  assert.deepEqual([laneOf(ben, VOLUME)?.points, ben.keptCopies.length], [ramp(3), 0])
})

test('what the session has refused stays in Live as automation is merged through the Set', async (t) => {
  const { arrive, settle } = await throughFiles(t)
  const [ann] = await arrive('ann', 'host')
  const [ben] = await arrive('ben', 'editor')
  const track = await ann.do.addTracks({ name: 'Lead' })
  const add = (start: number) =>
    ann.do.addClips({ track, props: { view: 'arrangement', start }, notes: [{ pitch: 60 }] })
  await add(0)
  await settle()
  await ben.do.freeze({ id: track })
  await add(8)
  await ben.do.flatten({ id: track })
  await draw(ann, VOLUME, ramp(3))
  for (const who of [ann, ben]) {
    await who.do.save()
    await settle()
  }
  const clips = ben.live.set.tree.children(track, 'clip').map(({ props }) => props.kind)
  assert.deepEqual([laneOf(ben, VOLUME)?.points, clips], [ramp(3), ['audio']])
})

test('without the helper, what was drawn before the Set is saved under another name is shared', async (t) => {
  const { arrive, settle } = await throughFiles(t)
  const [ann] = await arrive('ann', 'host')
  const [ben] = await arrive('ben', 'editor')
  await draw(ben, VOLUME, ramp(5))
  await ben.do.save({ path: join(ben.computer.homeDir, 'Other.als') })
  await settle()
  await ann.do.save()
  await settle()
  assertSameSets(ann, ben)
  assert.deepEqual(laneOf(ann, VOLUME)?.points, ramp(5))
})

for (let seed = 1; seed <= Number(process.env.SEEDS ?? 2); seed++) {
  test(`whatever two people draw while their helpers fail, their Lives end equal (seed ${seed})`, async (t) => {
    const { clock, random, ann, ben, inStepAfter } = await begin(t, {}, seed)
    const troubles: ((who: Musician) => unknown)[] = [
      ({ live }) => live.set.history.top('undo')?.text === 'Draw Automation' && live.do.undo(),
      ({ live }) =>
        live.do.refuse({ kind: random.pick(['automation create', 'automation splice']) }),
      (who) => who.live.do.skipVersion({ id: trackOf(who), target: VOLUME }),
      // Nobody can draw in a Live that hangs.
      ({ live }) => Promise.all([live.do.hang({ ms: 2500 }), pause(clock, 2500)]),
      async ({ live }) => {
        await live.do.service({ name: 'automation', state: 'lost' })
        await randomAutomation(live, random)
        await live.do.service({ name: 'automation', state: 'ready' })
      },
    ]
    const work = async (who: Musician): Promise<void> => {
      for (let i = 0; i < 100; i++) {
        await pause(clock, random.int(100))
        await (random.chance(0.1) ? random.pick(troubles)(who) : randomAutomation(who.live, random))
      }
    }
    await clock.finish(Promise.all([work(ann), work(ben)]))
    await inStepAfter('1 min')
    assert.ok(automationOf(ann.live).size > 10)
  })
}

test('a helper that is still starting is asked three more times before the Set file has to do', async (t) => {
  const { add, clock } = await begin(t)
  for (const [times, isRealTime] of [
    [3, true],
    [4, false],
  ] as const) {
    const cat = await add(`cat${times}`)
    await cat.do.refuse({ kind: 'automation', times })
    await clock.finish(cat.join())
    await clock.runAsync('23 s')
    assert.deepEqual([cat.session.automation?.isRealTime, messages(cat)], [false, []])
    await clock.runAsync('3 s')
    assert.equal(cat.session.automation?.isRealTime, isRealTime)
    assert.equal(/has never been saved/.test(messages(cat).join()), !isRealTime)
  }
})

test("the app's undo takes a lane out of its own person's Live too", async (t) => {
  const { ann, ben, clock, settle } = await band(t, {
    people: { ann: { live: { tracks: 1 } }, ben: {} },
  })
  const id = ann.live.set.tree.order('tracks')[0]!
  await ann.do.draw({ id, target: 'mixer:pan', points: [[4, 0.5]] })
  await settle()
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  assert.deepEqual(ann.live.set.tree.lanesOf(id), [])
  assertSameSets(ann, ben)
})

for (const pause of [300, 5000]) {
  test(`automation that was taken back stays so when an edit ${pause} ms later is taken back too`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, {
      people: { ann: { live: { tracks: 1 } }, ben: {} },
    })
    await draw(ann, 'mixer:pan', [[4, 0.5]])
    await settle()
    await clock.finish(ann.session.undo.undoStep())
    await clock.runAsync(pause)
    await ann.do.rename({ id: trackOf(ann), name: 'Bass' })
    // Live's own Undo would take this back first.
    await ben.do.set({ id: 'master', props: { pan: 0.5 } })
    await settle()
    const { message } = await clock.finish(ann.session.undo.undoStep())
    await settle()
    assert.match(message, /^Undid: renamed [^.]*\.$/)
    assert.equal(automationOf(ann.live).size, 0)
    assertSameSets(ann, ben)
  })
}

test("three points at one time, as files have them, are nobody's edit when a guest returns", async (t) => {
  const { add, clock, settle } = await band(t, { people: {} })
  const ann = await add('ann', { role: 'host' })
  await draw(ann, VOLUME, [
    [4, 0.2],
    [4, 0.5],
  ])
  // Only a Set's file brings a point between the two.
  const { tree } = ann.live.set
  const lane = tree.lane(trackOf(ann), VOLUME)!
  const points = lane.points.toSpliced(2, 0, [4, 0.9])
  tree.putLane({ ...lane, points })
  await clock.finish(ann.join())
  const ben = await add('ben')
  await clock.finish(ben.join())
  await settle()
  assertSameSets(ann, ben)

  await clock.finish(ben.leave())
  await clock.finish(ben.join())
  await settle()
  assert.deepEqual(ben.session.sync.conflicts.list(), [])
  assert.deepEqual(tree.lane(trackOf(ann), VOLUME)!.points, points)
})
