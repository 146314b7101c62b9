import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import type { BatchMessage } from '@vantoro/core'
import { EMPTY_BLOB_SIG } from '../../context/index.ts'
import { captureRig, fileRef } from '../capture.testing.ts'
import type { CaptureRig } from '../capture.testing.ts'
import { PresetError } from '../contents/index.ts'

const RACK = { className: 'AudioEffectGroupDevice', name: 'Rack' }
const KNOWN = 'core~00000001~m0:r00000001:b00000001'
const preset = (n: number) => ({ preset: fileRef(n), files: [], left: [], key: `key ${n}` })

/** A rack that holds the session's preset, number 1. */
function rack(t: TestContext) {
  const rig = captureRig(t)
  rig.both(
    'rack',
    'device',
    'midi',
    { ...RACK, preset: fileRef(1) },
    { _digest: KNOWN, _nmax: true },
  )
  rig.capture.watchContents()
  rig.presets.records.noteKnown('rack', { key: 'key 1' })
  rig.presets.records.noteLoaded('rack', fileRef(1).sha256)
  return { ...rig, change: (_digest: string) => rig.report('rack', { _digest }) }
}

test('changes in a row are one share, and a digest that moved alone submits nothing', async (t) => {
  const { change, clock, exports, sets } = rack(t)
  for (const digest of ['one', 'two', 'three']) {
    change(digest)
    clock.run(500)
  }
  clock.run('5 s')
  assert.deepEqual(
    exports.map(({ at }) => at),
    [2500],
  )
  change('four')
  await exports[0]!.end(preset(2))
  clock.run('5 s')
  await exports[1]!.end({ ...preset(3), key: 'key 2' })
  assert.deepEqual(sets(), [{ preset: fileRef(2), presetFiles: [] }])
})

const loaded = ({ presets, clock }: CaptureRig): void =>
  presets.records.noteLoadSettling('rack', clock.monotonic() + 6000)

// oxfmt-ignore
const LIVES_OWN: [name: string, digest: string, because: (rig: CaptureRig) => void][] = [
  ['a load is under way', 'other', (rig) => rig.presets.records.noteLoadSent('rack')],
  ['a load settles', KNOWN.replace('~00000001', '~00000002'), loaded],
  ['routings settle while nobody is there', KNOWN.replace('r00000001', 'r00000002'), (rig) => (rig.fromSession('rack'), rig.away())],
  ['Max patches take their knobs', KNOWN.replace('~m0', '~m1'), loaded],
  ['a Max patch writes its data', KNOWN.replace('b00000001', 'b00000002'), (rig) => (loaded(rig), rig.away())],
  ['a Set that was just opened settles', 'other', (rig) => ((rig.world.takes = true), rig.away())],
]

for (const [name, digest, because] of LIVES_OWN) {
  test(`contents are not shared when ${name}, and else they are`, (t) => {
    const exported = [true, false].map((livesOwn) => {
      const rig = rack(t)
      if (livesOwn) because(rig)
      rig.change(digest)
      rig.clock.run('1 min')
      return rig.exports.length
    })
    assert.deepEqual(exported, [0, 1])
  })
}

for (const loadedFirst of [false, true]) {
  test(`a change that crosses a collaborator's gives way ${loadedFirst ? 'to their load' : 'at its end'}, told once`, async (t) => {
    const { change, clock, exports, sets, notices, doc, presets, capture } = rack(t)
    change('mine')
    clock.run('2 s')
    const op = { op: 'set', id: 'rack', props: { preset: fileRef(2) } } as const
    const result = doc.apply(op)
    assert.equal(result.status, 'applied')
    const batch = { actor: { name: 'Ben' }, ops: [op] } as unknown as BatchMessage
    presets.onDocChange({
      origin: 'remote',
      changes: result.changes,
      committed: result.changes,
      batch,
    })
    const load = () => capture.contentsLoadedOver('rack', 'rack', fileRef(2).sha256)
    if (loadedFirst) load()
    await exports[0]!.end(preset(3))
    // The session may go back to what this device held before the change: that must be loaded as well.
    if (!loadedFirst) assert.equal(presets.records.loadedOf('rack'), null)
    load()
    assert.deepEqual([sets(), notices.length], [[], 1])
    assert.match(notices[0]!, /^Vantoro: Ben changed .* just before you/)
  })
}

test("a load over a device whose first digest has just come undoes nothing of the person's", (t) => {
  const { both, report, presets, notices, capture } = captureRig(t)
  both('rack', 'device', 'midi', { ...RACK, preset: fileRef(2) })
  t.mock.method(presets.records, 'changedBy', () => 'Ben')
  report('rack', { _digest: KNOWN })
  assert.equal(capture.sharing('rack'), true)
  capture.contentsLoadedOver('rack', 'rack', fileRef(2).sha256)
  assert.deepEqual([capture.sharing('rack'), notices], [false, []])
})

test("the first digest after the session's contents were loaded is the load's, unless somebody is at work", (t) => {
  for (const isAtWork of [false, true]) {
    const rig = captureRig(t)
    rig.both('rack', 'device', 'midi', { ...RACK, preset: fileRef(1) })
    rig.presets.records.noteKnown('rack', { key: 'key 1' })
    loaded(rig)
    if (!isAtWork) rig.away()
    rig.report('rack', { _digest: KNOWN })
    rig.clock.run('5 s')
    assert.equal(rig.exports.length, isAtWork ? 1 : 0)
    if (isAtWork) continue
    rig.report('rack', { _digest: 'mine' })
    rig.clock.run('5 s')
    assert.equal(rig.exports.length, 1)
  }
})

test('a first digest whose contents cannot be saved is no change that was lost', async (t) => {
  const { both, report, clock, exports, problems } = captureRig(t)
  both('rack', 'device', 'midi', { ...RACK, preset: fileRef(1) })
  for (const digest of [KNOWN, 'mine']) {
    report('rack', { _digest: digest })
    clock.run('5 s')
    await exports.at(-1)!.end(new Error('the drive is away'))
    assert.equal(problems.length, digest === KNOWN ? 0 : 1)
  }
})

test('a share waits until the conflict about what its preset carries is decided', (t) => {
  const { change, clock, exports, world, capture } = rack(t)
  world.recordCarried = true
  change('mine')
  clock.run('1 min')
  assert.deepEqual([exports.length, capture.sharing('rack')], [0, true])
  world.recordCarried = false
  clock.run('2 s')
  assert.equal(exports.length, 1)
})

test('a new rack that Live is too busy to save comes empty, and is tried until Live saves it', async (t) => {
  const { add, report, clock, exports, doc, problems, sets } = captureRig(t)
  add('rack', 'device', 'midi', { ...RACK, _digest: KNOWN })
  assert.equal(doc.has('rack'), false)
  for (const seconds of [30, 60, 120, 240, 240]) {
    await exports.at(-1)!.end(new PresetError('busy', 'Live is busy'))
    clock.run(seconds * 1000)
  }
  assert.deepEqual(
    exports.map(({ at }) => at / 1000),
    [0, 30, 90, 210, 450, 690],
  )
  assert.equal(problems.length, 1)
  assert.match(problems[0]!.message, /is shared as an empty Audio Effect Rack.*Live is busy/)
  await exports.at(-1)!.end(new PresetError('busy', 'Live is busy'))
  report('rack', { _digest: KNOWN })
  clock.run('4 min')
  await exports.at(-1)!.end({ preset: fileRef(1), files: [], left: [], key: 'whole' })
  clock.run('1 h')
  assert.deepEqual([sets().length, exports.length], [1, 7])
})

test("what is in a new rack isn't forgotten, though Live tells its first digest late", async (t) => {
  const failures: unknown[] = []
  const shareFailed = (_: unknown, error: unknown) => failures.push(error)
  const { add, report, clock, exports } = captureRig(t, { shareFailed })
  add('rack', 'device', 'midi', RACK)
  report('rack', { _digest: KNOWN })
  const errors = [new PresetError('busy', 'Live is busy'), new Error('the drive is away')]
  for (const [at, error] of errors.entries()) {
    await exports[at]!.end(error)
    clock.run('30 s')
  }
  assert.deepEqual(failures, errors)
})

test('a pairing shares a rack whose contents the session lacks, unless it is empty', async (t) => {
  for (const shape of [['[0', 'OriginalSimpler', ']'], []]) {
    const { both, capture, clock, exports, sets } = captureRig(t)
    both('rack', 'device', 'midi', RACK, { _digest: KNOWN, _nshape: shape })
    capture.watchContents()
    clock.run('5 s')
    assert.equal(exports.length, shape.length > 0 ? 1 : 0)
    await exports[0]?.end(preset(1))
    assert.deepEqual(
      sets(),
      exports.map(() => ({ preset: fileRef(1), presetFiles: [] })),
    )
  }
})

test('a new groove comes with its file, or else by its name', async (t) => {
  const { add, exports, doc, problems } = captureRig(t)
  for (const id of ['swing', 'shuffle']) add(id, 'groove', 'song', { name: id })
  await exports[0]!.end({ ref: fileRef(1) })
  await exports[1]!.end(new Error('no room'))
  assert.deepEqual(
    [doc.get('swing')?.props.file, doc.get('shuffle')?.props],
    [fileRef(1), { name: 'shuffle' }],
  )
  assert.deepEqual(
    problems.map(({ nodeId, code }) => [nodeId, code]),
    [['shuffle', 'groove_file']],
  )
})

const sig = (n: number): string => `0000000${n}:9`

/** A Max device that holds the session's blob, number 1. */
function maxDevice(t: TestContext) {
  const rig = captureRig(t)
  const props = { className: 'MxDeviceAudioEffect', blob: fileRef(1), blobSig: sig(1) }
  rig.both('shaper', 'device', 'midi', props, { _blobsig: sig(1) })
  rig.capture.watchSounds()
  rig.blobs.noteApplied('shaper', fileRef(1).sha256, sig(1))
  return { ...rig, write: (_blobsig: string) => rig.report('shaper', { _blobsig }) }
}

test('Max data is exported one at a time, and the newest is shared even after a failure', async (t) => {
  const { write, exports, sets, problems } = maxDevice(t)
  for (const n of [2, 3, 4]) write(sig(n))
  await exports[0]!.end(new Error('Live is busy'))
  await exports[1]!.end({ ref: fileRef(4), sig: sig(4), blobSig: sig(4) })
  assert.deepEqual([exports.length, sets()], [2, [{ blob: fileRef(4), blobSig: sig(4) }]])
  write(sig(5))
  await exports[2]!.end(new Error('Live is busy'))
  assert.match(problems.at(-1)!.message, /the change couldn't be shared \(Live is busy\)/)
})

const EMPTIED: [name: string, after: string, away: boolean, isShared: boolean][] = [
  ['while its patch loads', '29 s', false, false],
  ['with nobody at work', '31 s', true, false],
  ['by the person', '31 s', false, true],
]

for (const [name, after, away, isShared] of EMPTIED) {
  test(`Max data emptied ${name} is ${isShared ? 'shared' : 'given back'}`, (t) => {
    const rig = maxDevice(t)
    rig.clock.run(after)
    if (away) rig.away()
    rig.dirty.length = 0
    rig.write(EMPTY_BLOB_SIG)
    rig.clock.run(2500)
    assert.deepEqual(rig.sets(), isShared ? [{ blob: null, blobSig: EMPTY_BLOB_SIG }] : [])
    assert.equal(rig.dirty.length, isShared ? 0 : 1)
  })
}

test("a loading patch that writes data of its own is given the session's again, twice", async (t) => {
  const { write, exports, blobs, clock, fromSession, away, sets } = maxDevice(t)
  fromSession('shaper')
  away()
  const givenAt: number[] = []
  t.mock.method(blobs, 'giveAgain', () => givenAt.push(clock.monotonic()))
  for (const [n, apart] of [
    [2, 4],
    [3, 5],
    [4, 5],
    [5, 5],
  ] as const) {
    write(sig(n))
    await exports.at(-1)!.end({ load: apart, sig: sig(n) })
    clock.run('10 s')
  }
  assert.deepEqual([givenAt, sets()], [[13_000, 30_000], []])
})

test("a Looper's recording and its clearing are shared; a loop that was put in is not", async (t) => {
  const { add, report, clock, exports, sets, ctx, capture } = captureRig(t)
  add('looper', 'device', 'audio', { className: 'Looper', _loop: '0:0' })
  report('looper', { _loop: '0:1' })
  clock.run('1 s')
  report('looper', { _loop: '1:1' })
  clock.run(100)
  report('looper', { _loop: '2:1' })
  clock.run('1 s')
  assert.deepEqual(
    exports.map(({ at }) => at),
    [1150],
  )
  await exports[0]!.end({ ref: fileRef(1), sig: sig(1) })

  report('looper', { _loop: '3:0' })
  ctx.status.ready = false
  clock.run('1 s')
  ctx.status.ready = true
  capture.shareWaiting()
  clock.run('1 s')
  await exports[1]!.end({ empty: true })
  assert.deepEqual(sets(), [
    { loop: fileRef(1), loopSig: sig(1) },
    { loop: null, loopSig: 'empty' },
  ])
})
