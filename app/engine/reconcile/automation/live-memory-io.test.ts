/*
 * Runs LiveMemoryIO against a FakeHelper in place of the one inside Live, on a ManualClock, so
 * that timeouts, waits and retries come about only as a test runs the clock. setUp joins the
 * three, and begin also draws the first lanes and awaits the start. From there a test writes
 * through the io, or lets the helper draw, push, refuse or fall silent by way of its intercept.
 * What counts is the outcome, the kinds of request in helper.asked, the lanes the helper then
 * holds and how often the io gave notice.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checkPointList } from '@vantoro/core'
import type { Point } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { BridgeError } from '../../live/index.ts'
import type { AutomationSnapshot, LaneRecord } from '../../sets/index.ts'
import { FIRST, FakeHelper } from './fake-helper.testing.ts'
import { laneKey } from './lane-ids.ts'
import { LiveMemoryIO } from './live-memory-io.ts'

const VOLUME = 'mixer:volume'
/**
 * All points have the same value: ramp(3) is [[0, 1], [1, 1], [2, 1]].
 */
const ramp = (length: number, step = 1, value = 1): Point[] =>
  Array.from({ length }, (_, i) => [i * step, value])

function setUp() {
  const clock = new ManualClock()
  const helper = new FakeHelper()
  const io = new LiveMemoryIO(helper, { computer: { clock }, clips: true, loops: true })
  // The clock's time at each call of the callback given to start, so its length is the number of
  // notices.
  const notices: number[] = []
  /** Writes these lanes of the one track; null for a lane that is to go. */
  const write = (wanted: Record<string, Point[] | null>) => {
    // The cast lets null through as points, which a LaneRecord doesn't have.
    const all = Object.entries(wanted).map(
      ([target, points]) => ({ parent: 't001', target, kind: 'float', points }) as LaneRecord,
    )
    // A lane that is to go is named only among the changed keys, not among the wanted lanes. An
    // empty list of points is truthy, so such a lane would still be wanted.
    return io.write(
      new Map([['t001', all.filter(({ points }) => points)]]),
      new Set(all.map(laneKey)),
    )
  }
  const start = () => io.start(() => notices.push(clock.monotonic()))
  return { clock, helper, io, notices, write, start }
}

async function begin(lanes: Record<string, Point[]> = {}) {
  const parts = setUp()
  // Drawn before the start, so that the io finds these lanes there and doesn't hear of them as a
  // change.
  for (const [target, points] of Object.entries(lanes)) parts.helper.draw(target, points)
  await parts.start()
  return parts
}

test('a start that is refused, late or stopped fails and tells the helper to stop', async () => {
  // Each of these happens once start has been called but before its promise settles, so the answer
  // may still be replaced and the time limit is already running.
  const cases: [(parts: ReturnType<typeof setUp>) => void, RegExp][] = [
    [({ helper }) => (helper.startAnswer = { reason: 'busy' }), /couldn't start .*: busy$/],
    [({ clock }) => clock.run('10 s'), /didn't start real-time arrangement automation within 10 s/],
    [({ io }) => io.stop(), /was stopped while it started/],
  ]
  for (const [happen, message] of cases) {
    const parts = setUp()
    const started = parts.start()
    happen(parts)
    await assert.rejects(started, message)
    // There is one stop even where the test itself calls io.stop(): the session is null by then,
    // so the failing start doesn't stop it again. No timer may be left on the clock.
    assert.deepEqual([parts.helper.asked, parts.clock.pending], [['start', 'stop'], 0])
  }
})

test("a track made while the start was answered keeps its place among the lanes' owners", async () => {
  const { helper, io, start } = setUp()
  // The answer names only the master. The owners it lacks have to come behind it, as the order of
  // the list is compared too.
  Object.assign(helper.startAnswer, { owners: ['master'], clipOwners: [] })
  await start()
  const { owners } = (await io.read()) as AutomationSnapshot
  assert.deepEqual([...owners], ['master', 't001', 'c001'])
})

test('lanes that Live did not answer for in time are due again', async () => {
  const { helper, clock, notices, write } = await begin({ [VOLUME]: ramp(1) })
  // Notices that the start brings are to come before the count is taken.
  clock.run('1 s')
  const before = notices.length
  helper.intercept = () => {
    throw new BridgeError('timeout', 'too late')
  }
  const outcome = await write({ [VOLUME]: ramp(3) })
  assert.deepEqual(outcome, { ok: false, reason: 'too late', retried: true })
  // The lanes are due again between two and four seconds after the failed write, and with one
  // notice only.
  clock.run('2 s')
  assert.equal(notices.length, before)
  clock.run('2 s')
  assert.equal(notices.length, before + 1)
  // With undefined the helper carries out the op by itself.
  helper.intercept = () => undefined
  assert.equal((await write({ [VOLUME]: ramp(3) })).ok, true)
  assert.deepEqual(helper.pointsOf(VOLUME), ramp(3))
})

test('a change that does not fit the mirror asks for all lanes again, once', async () => {
  const splice = { k: 'splice', parent: 't001', target: VOLUME, kind: 'float', ver0: 1, ver: 2 }
  // This fits a lane of [FIRST, [0, 1]]: from index 1 one point goes and [0, 2] comes, which
  // leaves two in total.
  const fitting = { ...splice, i0: 1, del: 1, total: 2, points: [[0, 2]] }
  // Each of these spoils one thing: a version the lane isn't at, two points to delete where only
  // one is left, a total of three where two result, a lane that isn't known, a point without a
  // value, and a loop that is null.
  const faults = [
    { ver0: 7 },
    { del: 2 },
    { total: 3 },
    { target: 'mixer:pan' },
    { points: [[1]] },
    { k: 'loop', loop: null },
  ]
  // The empty object changes nothing, so the first round shows that the splice itself is taken.
  for (const fault of [{}, ...faults]) {
    const { helper, io, clock, write } = await begin({ [VOLUME]: ramp(1) })
    helper.push({ ...fitting, ...fault })
    if (!faults.includes(fault as never)) {
      assert.deepEqual(((await io.read()) as AutomationSnapshot).lanes[0]?.points, [FIRST, [0, 2]])
      continue
    }
    // A second misfit while the lanes are being asked for must not ask again.
    helper.push({ ...fitting, ...fault })
    // Both begin before the lanes are back: the read has nothing to give, and the write sends no
    // request, as helper.asked shows below.
    const [read, written] = [io.read(), write({ [VOLUME]: ramp(1) })]
    assert.equal(await read, null)
    await written
    await clock.runAsync(20)
    assert.deepEqual(helper.asked, ['start', 'resync'])
    // The lane is as the helper holds it, with 1 at beat 0, and not as the pushed change had it,
    // with 2.
    assert.deepEqual(((await io.read()) as AutomationSnapshot).lanes[0]?.points, [FIRST, [0, 1]])
  }
})

test('a helper that stopped answering is reported once, after 20 s', async () => {
  const { helper, io, clock, notices, write } = await begin()
  helper.emit('automation', { event: 'state', state: 'lost' })
  // Just short of the 20 s: reads give null and writes fail, but nothing is reported yet.
  clock.run(19_990)
  assert.equal(await io.read(), null)
  assert.equal((await write({ [VOLUME]: ramp(1) })).ok, false)
  clock.run('1 s')
  assert.deepEqual(notices, [15, 20_065])
  // The message comes with one read only; the next gives null again until the helper is ready.
  assert.equal(
    await io.read(),
    "Vantoro in Live stopped answering about the Arrangement's automation",
  )
  assert.equal(await io.read(), null)
  helper.emit('automation', { event: 'state', state: 'ready' })
  assert.notEqual(await io.read(), null)
})

test('a request holds at most 64 ops and 8000 points, and Live never holds an unsorted lane', async () => {
  const many = (value: number) =>
    Object.fromEntries(Array.from({ length: 65 }, (_, i) => [`dev1:${i}`, ramp(1, 1, value)]))
  // The old volume points lie a quarter beat apart up to beat 7499.75, among the beats of the new
  // ones, so a lane that is only partly written could easily be out of order.
  const { helper, write } = await begin({ ...many(0), [VOLUME]: ramp(30_000, 0.25, 0) })
  await write(many(1))
  // 65 lanes take one op each. Taking the requests out of the list lets the next count start from
  // nothing.
  assert.deepEqual(
    helper.writes.splice(0).map((ops) => ops.length),
    [64, 1],
  )

  const errors: unknown[] = []
  // Checks the lane each time the helper tells of a change, so also between the three requests;
  // null means that the points are in order.
  helper.on('lanes', () => errors.push(checkPointList(helper.pointsOf(VOLUME))))
  await write({ [VOLUME]: ramp(20_000) })
  assert.deepEqual(
    helper.writes.flat().map((op) => op.o === 'splice' && op.points.length),
    [8000, 8000, 4000],
  )
  assert.deepEqual(errors, [null, null, null])
  assert.deepEqual(helper.pointsOf(VOLUME), ramp(20_000))
})

test("lanes that the helper can't take away are cleared to their first point", async () => {
  const { helper, write } = await begin({ [VOLUME]: ramp(3), 'mixer:pan': ramp(3) })
  helper.intercept = ({ o }) => (o === 'remove' ? { ok: false, code: 'disabled' } : undefined)
  const outcome = await write({ [VOLUME]: null, 'mixer:pan': null })
  assert.deepEqual(outcome, { ok: true, lanes: [], unresolved: [], reloading: false })
  // pointsOf leaves out FIRST, so an empty list is a lane with its first point alone.
  assert.deepEqual([helper.pointsOf(VOLUME), helper.pointsOf('mixer:pan')], [[], []])
})

test('what the person draws during a write stays out of its outcome, and is noticed after it', async () => {
  const { helper, clock, notices, write } = await begin({ [VOLUME]: ramp(1) })
  await write({ [VOLUME]: ramp(2) })
  clock.run('1 s')
  // The app's own write gives no notice.
  assert.equal(notices.length, 0)
  // The op is carried out first and the drawing follows before the answer, so both fall within the
  // one write.
  helper.intercept = (op) => {
    const result = helper.carryOut(op)
    helper.draw(VOLUME, ramp(9))
    return result
  }
  const outcome = await write({ [VOLUME]: ramp(3) })
  assert.deepEqual(outcome.ok && outcome.lanes[0]?.points, [FIRST, ...ramp(3)])
  clock.run('1 s')
  assert.equal(notices.length, 1)
})

test("what the person draws in a lane as the app makes it is left for the next cycle, unlike Live's own points", async () => {
  // Points drawn with the value of FIRST pass for Live's own: the write replaces them with ramp(3)
  // and gives no notice. Points with another value stay as they are and bring one notice.
  for (const [points, left, count] of [
    [ramp(2), ramp(2), 1],
    [ramp(2, 1, FIRST[1]), ramp(3), 0],
  ] as const) {
    const { helper, clock, notices, write } = await begin()
    helper.intercept = ({ o }) =>
      o === 'create' ? { ok: true, ver: helper.draw(VOLUME, [...points]).ver } : undefined
    await write({ [VOLUME]: ramp(3) })
    assert.deepEqual(helper.pointsOf(VOLUME), left)
    clock.run('1 s')
    assert.equal(notices.length, count)
  }
})

test('a write of a lane that the person has just changed waits until Live tells of that', async () => {
  const { helper, clock, notices, write } = await begin({ [VOLUME]: ramp(1) })
  helper.intercept = () => {
    // The refusal comes first and the person's change 80 ms later, so the write has to wait for
    // it.
    clock.after(80, () => helper.draw(VOLUME, ramp(9)))
    return { ok: false, code: 'stale' }
  }
  const written = write({ [VOLUME]: ramp(2) })
  await clock.runAsync('3 s')
  await written
  // The late change settles it: there is no second write and no resync, just one notice to read
  // the lane.
  assert.deepEqual([helper.asked, notices.length], [['start', 'write'], 1])
})

test('a write whose change never arrives loses track; a stop ends the wait', async () => {
  const { helper, io, clock, write } = await begin({ [VOLUME]: ramp(1) })
  // The answer promises version 7, but the lane isn't touched, so no change with that version
  // follows.
  helper.intercept = () => ({ ok: true, ver: 7 })
  const lost = write({ [VOLUME]: ramp(2) })
  await clock.runAsync(2000)
  await lost
  assert.deepEqual(helper.asked, ['start', 'write', 'resync'])

  const stopped = write({ [VOLUME]: ramp(2) })
  // Long enough to be waiting for the change, and well short of the time after which the io would
  // ask for all lanes.
  await clock.runAsync(100)
  io.stop()
  assert.deepEqual(await stopped, { ok: false, reason: 'arrangement automation was stopped' })
  assert.equal(clock.pending, 0)
})
