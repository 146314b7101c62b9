import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { envelopeId, laneId, pointsOf } from '@vantoro/core'
import type { Doc, DocOp, Point } from '@vantoro/core'
import { world } from '../../../../test/world/index.ts'
import { asChangedTime } from '../../context/index.ts'
import type { OwnTime, SongTimes } from '../../context/index.ts'
import { ownPoints } from '../../sets/index.ts'
import type { AutomationIo, DesiredLanes, LaneRecord } from '../../sets/index.ts'
import { ArrangementAutomation } from './arrangement-automation.ts'
import type { AutomationOptions, AutomationStart } from './arrangement-automation.ts'
import { createLane } from './doc-lanes.ts'
import { FIRST, FakeHelper } from './fake-helper.testing.ts'
import { LiveMemoryIO } from './live-memory-io.ts'

const [VOLUME, PAN, SPEAKER] = ['mixer:volume', 'mixer:pan', 'mixer:speaker']
const id = (target: string): string => laneId('t001', target)
const record = (target: string, points: Point[], parent = 't001'): LaneRecord => ({
  parent,
  target,
  kind: 'float',
  points: [FIRST, ...points],
})
const create = (target: string, points: Point[]): DocOp =>
  createLane(id(target), record(target, points))

function lanesIn(doc: Doc): Record<string, Point[]> {
  const lanes = doc.children('t001', 'lane')
  return Object.fromEntries(lanes.map((node) => [node.props.target, ownPoints(pointsOf(node))]))
}

/** Ann has a Live; Ben edits the document. */
function begin(t: TestContext, options: Partial<AutomationOptions> = {}, viewer = false) {
  const session = world({ people: ['ben'] })
  const { clock, ben } = session
  const ann = session.add('ann', viewer ? { role: 'viewer' } : {})
  ann.connect()
  const helper = new FakeHelper()
  const computer = { clock, platform: 'darwin' as const }
  const told: string[] = []
  const automation = new ArrangementAutomation(ann, {
    computer,
    notify: (text) => told.push(text),
    ...options,
  })
  for (const event of ['problem', 'unplaced'] as const)
    automation.on(event, (text) => told.push(text))
  t.after(() => (automation.stop(), session.close()))
  const live = new LiveMemoryIO(helper, { computer, clips: true, loops: true })
  // Longer than the relay keeps a lane for whoever edited it last.
  const settle = () => clock.runAsync('2500 ms')
  const start = async (mode: AutomationStart, io: AutomationIo = live) => {
    await settle()
    await automation.start(io, mode)
    await settle()
  }
  const inLive = () =>
    Object.fromEntries([...helper.lanes.keys()].map((key) => [key, helper.pointsOf(key)]))
  return { ann, ben, clock, helper, automation, told, settle, start, inLive }
}

const [MINE, THEIRS] = [[[0, 0.1]], [[0, 0.9]]]
const STARTS: [AutomationStart, viewer: boolean, Record<string, Point[]>][] = [
  ['host', false, { [VOLUME]: MINE, [PAN]: MINE, [SPEAKER]: THEIRS }],
  ['union', false, { [VOLUME]: THEIRS, [PAN]: MINE, [SPEAKER]: THEIRS }],
  ['join', false, { [VOLUME]: THEIRS, [SPEAKER]: THEIRS }],
  ['union', true, { [VOLUME]: THEIRS, [SPEAKER]: THEIRS }],
]
for (const [mode, viewer, expected] of STARTS) {
  test(`after a "${mode}" start ${viewer ? "a viewer's" : "an editor's"} Live and the session agree`, async (t) => {
    const { ben, helper, start, inLive } = begin(t, {}, viewer)
    ben.submit([create(VOLUME, THEIRS), create(SPEAKER, THEIRS)])
    helper.draw(VOLUME, MINE)
    helper.draw(PAN, MINE)
    await start(mode)
    assert.deepEqual([lanesIn(ben.doc), inLive()], [expected, expected])
  })
}

for (const fault of [{ points: 'garbled' }, { parent: 7 }]) {
  test(`a lane announced with ${JSON.stringify(fault)} is neither deleted nor written`, async (t) => {
    const { ben, helper, settle, start } = begin(t)
    helper.draw(VOLUME, MINE)
    await start('host')
    helper.garble = (items) => items.map((item) => ({ ...item, ...fault }))
    await helper.request({ op: 'resync' })
    await settle()
    ben.submit([
      { op: 'splice', id: id(VOLUME), from: 8, to: 8, points: [[8, 1]] },
      create(PAN, THEIRS),
    ])
    await settle()
    assert.deepEqual(lanesIn(ben.doc), { [VOLUME]: [...MINE, [8, 1]], [PAN]: THEIRS })
    assert.deepEqual(new Set(helper.writes.flat().map(({ target }) => target)), new Set([PAN]))

    // Once it can be read, it merges as if it had never been away.
    helper.draw(VOLUME, [[0, 0.2]])
    await settle()
    assert.deepEqual(helper.pointsOf(VOLUME), [
      [0, 0.2],
      [8, 1],
    ])
  })
}

test('a lane that Live dropped with a reloaded device is written again', async (t) => {
  const { ben, helper, settle, start, inLive } = begin(t, { reloadedDevices: () => ['rack'] })
  helper.draw('rack:1', MINE)
  helper.draw(PAN, MINE)
  await start('host')
  helper.draw('rack:1', null)
  helper.draw(PAN, null)
  await settle()
  assert.deepEqual([lanesIn(ben.doc), inLive()], [{ 'rack:1': MINE }, { 'rack:1': MINE }])
})

const TIMES: Omit<SongTimes, 'isWriting'> & { isWriting: boolean } = {
  isWriting: false,
  staysForTake: false,
  answeredAt: 0,
  own: null,
  inPlace: new Map(),
  inSight: new WeakMap(),
  inLive: new WeakMap(),
  goesBack: () => false,
  noteDeleted: () => {},
  underClip: () => undefined,
  unseen: () => [],
}

test('a new track’s automation gives way to what others have drawn there later, and replaces what is older', async (t) => {
  const ofLive: Point[] = [0, 4, 8].map((beat) => [beat, 0.1])
  const drawn: Point = [4, 0.9]
  for (const isLiveLater of [false, true]) {
    const { ben, clock, helper, settle, start, inLive } = begin(t)
    let isKnown = false
    const io = new LiveMemoryIO(helper, { computer: { clock }, knows: () => isKnown })
    await start('host', io)
    const steps = [
      () => void ben.submit([create(VOLUME, [drawn])]),
      () => void helper.draw(VOLUME, ofLive),
    ]
    for (const step of isLiveLater ? steps : steps.toReversed()) {
      step()
      await settle()
    }
    isKnown = true
    io.recheck()
    await settle()
    const expected = { [VOLUME]: isLiveLater ? ofLive : [ofLive[0], drawn, ofLive[2]] }
    assert.deepEqual([lanesIn(ben.doc), inLive()], [expected, expected])
  }
})

test('automation that moved with clips is shared once a busy Live can have told of those', async (t) => {
  const times = { ...TIMES }
  const { ben, clock, helper, settle, start } = begin(t, { times: () => times })
  const [before, moved]: Point[][] = [[[8, 0.5]], [[12, 0.5]]]
  helper.draw(VOLUME, before!)
  await start('host')
  helper.draw(VOLUME, moved!)
  await clock.runAsync('50 ms')
  times.isWriting = true
  await clock.runAsync('1 s')
  assert.deepEqual(lanesIn(ben.doc), { [VOLUME]: before })
  times.isWriting = false
  await settle()
  assert.deepEqual(lanesIn(ben.doc), { [VOLUME]: moved })
})

test('automation that moves just as an earlier change is to be shared waits for its own clips', async (t) => {
  const { ann, clock, helper, settle, start } = begin(t, { times: () => TIMES })
  const [before, drawn, moved]: Point[][] = [[[8, 0.5]], [[12, 0.5]], [[16, 0.5]]]
  helper.draw(VOLUME, before!)
  await start('host')
  helper.draw(VOLUME, drawn!)
  await clock.runAsync('205 ms')
  helper.draw(VOLUME, moved!)
  await clock.runAsync('50 ms')
  assert.deepEqual(lanesIn(ann.doc), { [VOLUME]: before })
  await settle()
  assert.deepEqual(lanesIn(ann.doc), { [VOLUME]: moved })
})

test('whoever moves time before Live shows what others moved and drew moves that as well', async (t) => {
  const [time, back] = [4, -4].map((by) => asChangedTime({ from: by > 0 ? 6 : 10, by, ids: [] }))
  const own: OwnTime = {
    live: time!,
    session: time!,
    back: back!,
    sessionBack: back!,
    tracks: new Set(['t001']),
    at: 0,
  }
  const times = { ...TIMES }
  const { ben, helper, settle, start, inLive } = begin(t, {
    times: () => times,
    writeDelayMs: 3000,
  })
  const beats = (...all: number[]): Point[] => all.map((beat) => [beat, 0.5])
  helper.draw(VOLUME, beats(0, 8, 12, 20))
  await start('host')
  ben.submit([{ op: 'splice', id: id(VOLUME), from: 6, to: 20, points: beats(6, 10, 14, 18) }])
  await settle()
  times.own = own
  helper.draw(VOLUME, beats(0, 12, 16, 24))
  await settle()
  await settle()
  const expected = { [VOLUME]: beats(0, 10, 14, 18, 22) }
  assert.deepEqual([lanesIn(ben.doc), inLive()], [expected, expected])
})

test('an envelope that the document refuses stays in Live and is shared once its device is there', async (t) => {
  const { ben, helper, settle, start } = begin(t)
  helper.draw('dev1:1:mod', MINE, { parent: 'c001', clip: true })
  await start('host')
  ben.submit([create(PAN, THEIRS)])
  await settle()
  assert.equal(ben.doc.children('c001', 'envelope').length, 0)
  const props = { className: 'Reverb', name: 'Reverb', kind: 'audio_effect' }
  ben.submit([{ op: 'create', id: 'dev1', type: 'device', parent: 't001', order: 'a0', props }])
  await settle()
  assert.ok(ben.doc.has(envelopeId('c001', 'dev1:1:mod')))
})

test('a lane that Live cannot place is retried ever more slowly and reported once', async (t) => {
  const { ben, clock, helper, automation, told, start, settle } = begin(t)
  await start('host')
  const tries: number[] = []
  helper.intercept = () => (tries.push(clock.monotonic()), { ok: false, code: 'no_param' })
  ben.submit([create('dev1:3', THEIRS)])
  await clock.runAsync('60 s')
  assert.deepEqual(
    tries.slice(1).map((at, i) => Math.floor((at - tries[i]!) / 1000)),
    [3, 6, 12, 30],
  )
  assert.deepEqual(told, [
    'Automation for dev1:3 could not be placed (that parameter does not exist in this Set)',
  ])
  helper.intercept = () => undefined
  assert.equal(automation.retryUnplaced(), true)
  await settle()
  assert.deepEqual(helper.pointsOf('dev1:3'), THEIRS)
})

test('through a file, a change waits for a save, and lanes of a track outside the session stay', async (t) => {
  const { ben, automation, told, settle, start } = begin(t)
  const local = record(PAN, MINE, 'onlyHere')
  const written: DesiredLanes[] = []
  await start('join', {
    mode: 'save',
    label: 'the file',
    start: async () => {},
    stop: () => {},
    read: async () => ({ owners: new Set(['t001', 'onlyHere']), lanes: [local] }),
    write: async (desired) => (
      written.push(desired),
      { ok: false, reason: 'later', retryOnSave: true }
    ),
  })
  ben.submit([create(VOLUME, THEIRS)])
  await settle()
  assert.equal(written.length, 0)
  automation.refresh()
  await settle()
  assert.deepEqual(written, [
    new Map([
      ['t001', [record(VOLUME, THEIRS)]],
      ['onlyHere', [local]],
    ]),
  ])
  assert.deepEqual(told, ['Vantoro: ben changed arrangement automation — press Cmd+S to merge it'])
})

test("a return merges Live's lanes against the agreed ones, and holds every cycle until then", async (t) => {
  const { ann, ben, helper, automation, settle, start, inLive } = begin(t)
  for (const target of [VOLUME, PAN, SPEAKER]) helper.draw(target, MINE)
  await start('host')
  const agreed = automation.agreedLanes()
  assert.equal(agreed.length, 3)
  assert.equal(automation.agreedLanes(), agreed)

  automation.stop()
  helper.draw(VOLUME, THEIRS)
  helper.draw(PAN, null)
  helper.garble = (items) =>
    items.map((item) => (item.target === SPEAKER ? { ...item, ver: -1 } : item))
  automation.setAgreed(agreed)
  await start('return')
  await start('union')
  helper.draw('mixer:panL', MINE)
  await settle()
  assert.deepEqual(lanesIn(ben.doc), { [VOLUME]: MINE, [PAN]: MINE, [SPEAKER]: MINE })
  assert.equal(await automation.returnReadAgain(), 1)

  const [base, mine] = [ann.doc.clone(), ann.doc.clone()]
  assert.equal(automation.putReturn(base, mine), true)
  ann.mergeOffline(base, mine)
  automation.returnMerged()
  await settle()
  const expected = { [VOLUME]: THEIRS, [SPEAKER]: MINE, 'mixer:panL': MINE }
  assert.deepEqual([lanesIn(ben.doc), inLive()], [expected, expected])
})

test('a lane that others deleted stays away, though the agreed ones of a return lack it', async (t) => {
  const { ann, ben, helper, automation, settle, start, inLive } = begin(t)
  helper.draw(VOLUME, MINE)
  await start('host')
  const point = ann.doc.clone()
  automation.stop()
  ben.submit([{ op: 'delete', id: id(VOLUME) }])
  automation.setAgreed([])
  await start('return')
  const [base, mine] = [point.clone(), point.clone()]
  automation.putReturn(base, mine, point)
  ann.mergeOffline(base, mine)
  automation.returnMerged()
  await settle()
  assert.deepEqual([lanesIn(ben.doc), inLive()], [{}, {}])
})

for (const fault of [{ ver: -1 }, { parent: 7 }]) {
  test(`a lane with ${JSON.stringify(fault)} at a return is merged against the agreed one later`, async (t) => {
    const { ann, ben, helper, automation, settle, start, inLive } = begin(t)
    helper.draw(VOLUME, MINE)
    helper.draw(PAN, MINE)
    await start('host')
    automation.setAgreed(automation.agreedLanes())
    automation.stop()
    helper.draw(PAN, [...MINE, [8, 1]])
    for (const target of [VOLUME, PAN])
      ben.submit([{ op: 'splice', id: id(target), from: 0, to: 0, points: THEIRS }])
    helper.garble = (items) => items.map((item) => ({ ...item, ...fault }))
    await start('return')
    const [base, mine] = [ann.doc.clone(), ann.doc.clone()]
    automation.putReturn(base, mine)
    ann.mergeOffline(base, mine)
    automation.returnMerged()
    await settle()

    helper.garble = (items) => items
    await helper.request({ op: 'resync' })
    await settle()
    const expected = { [VOLUME]: THEIRS, [PAN]: [...THEIRS, [8, 1]] }
    assert.deepEqual([lanesIn(ben.doc), inLive()], [expected, expected])
  })
}
