import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import type { Props } from '@vantoro/core'
import type { FolderLedgerPort } from '../../context/index.ts'
import { captureRig, fileRef, knobs } from '../capture.testing.ts'
import { PluginStateShareError } from '../contents/index.ts'
import { unsaidTurn } from './inner-sound-shares.ts'

const KNOB = 'vp:0123abcd.7'
const word = (n: number): string => `id:0000000${n}:9`
const sound = (n: number, file = n) => ({ state: fileRef(file), uid: 'id', value: word(n) })

/** A plug-in at the session's sound, number 1. */
function plugin(t: TestContext, folder?: Partial<FolderLedgerPort>) {
  const rig = captureRig(t, folder)
  const props = { className: 'PluginDevice', name: 'Synth', params: knobs('Device On', 'Cutoff') }
  rig.both('synth', 'device', 'midi', props, { _pstate: word(1) })
  rig.edit('synth', { pluginState: fileRef(1), pluginSig: word(1) })
  rig.capture.watchSounds()
  rig.plugins.noteApplied('synth', fileRef(1).sha256, word(1))
  rig.clock.run('1 s')
  const pick = (n: number, more: Props = {}): void =>
    rig.report('synth', { _pstate: word(n), ...more })
  const exportTimes = (): number[] => rig.exports.map(({ at }) => at - 1000)
  return { ...rig, pick, exportTimes }
}

test('a burst of changes is one export, and shares of one plug-in are four seconds apart', async (t) => {
  const { pick, clock, exports, exportTimes, sets, plugins, report } = plugin(t)
  report('synth', { [KNOB]: 0.5 })
  sets()
  for (const n of [2, 3, 4]) {
    pick(n)
    clock.run(200)
  }
  clock.run(1300)
  pick(5)
  await exports[0]!.end(sound(4))
  const shared = { pluginState: fileRef(4), pluginId: 'id', pluginSig: word(4), pluginBase: null }
  assert.deepEqual(sets(), [{ ...shared, [KNOB]: null }])
  assert.equal(plugins.appliedOf('synth'), fileRef(4).sha256)
  clock.run('10 s')
  assert.deepEqual(exportTimes(), [1900, 5900])
})

test('a sound made by listed knobs alone names the state that it came from', async (t) => {
  const { pick, clock, exports, sets } = plugin(t)
  pick(2, { 'p:1': 0.5 })
  clock.run('2 s')
  await exports[0]!.end(sound(2))
  assert.equal(sets()[1]?.pluginBase, `${fileRef(2).sha256}:${fileRef(1).sha256}`)
})

const WHILE_PLAYING: [name: string, more: Props, exportedAt: number[]][] = [
  ['by itself: ten seconds after the stop', {}, [35_000]],
  ['with its window open: at once', { _pedit: true }, [1500]],
  ['with a knob turned: at once', { 'p:1': 1 }, [1500]],
  ["with a preset from Live's browser: at once", { name: 'Lead' }, [1500]],
  ['by automation: never', { _automated: ['p:1'] }, []],
]

for (const [name, more, exportedAt] of WHILE_PLAYING) {
  test(`a sound that changes while the song plays, ${name}`, (t) => {
    const { pick, batch, clock, exportTimes, away } = plugin(t)
    away()
    batch({ focus: { playing: true } })
    pick(2, more)
    clock.run('25 s')
    batch({ focus: { playing: false } })
    clock.run('1 min')
    assert.deepEqual(exportTimes(), exportedAt)
  })
}

for (const lacks of [false, true]) {
  test(`other bytes for the session's sound ${lacks ? 'replace a file that the relay lacks' : 'are not shared'}`, async (t) => {
    const { pick, clock, exports, sets } = plugin(t, { lacks: () => lacks })
    pick(2)
    clock.run('2 s')
    await exports[0]!.end(sound(1, 7))
    assert.deepEqual(
      sets().map(({ pluginState }) => pluginState),
      lacks ? [fileRef(7)] : [],
    )
    clock.run('1 min')
    assert.equal(exports.length, lacks ? 2 : 1)
  })
}

test("what the person picks during an export that finds the session's sound is still shared", async (t) => {
  const { pick, clock, exports } = plugin(t)
  pick(2, { _pedit: true })
  clock.run('2 s')
  pick(3)
  await exports[0]!.end(sound(1))
  clock.run('5 s')
  assert.equal(exports.length, 2)
})

test('a failed export is told and not repeated; a cancelled one leaves the change to be shared', async (t) => {
  const { pick, clock, exports, problems, capture } = plugin(t)
  pick(2)
  clock.run('2 s')
  await exports[0]!.end(new PluginStateShareError('cancelled', 'the device is gone'))
  capture.watchSounds()
  clock.run('2 s')
  await exports[1]!.end(new PluginStateShareError('too_big', 'it is 20 MB'))
  capture.watchSounds()
  clock.run('1 min')
  assert.equal(exports.length, 2)
  assert.deepEqual(
    problems.map(({ code }) => code),
    ['plugin_state'],
  )
  assert.match(problems[0]!.message, /couldn't be shared \(it is 20 MB\)/)
})

test('a sound that meets a full disk is shared once there is room, unless a collaborator picks one', async (t) => {
  const full = (): Error => Object.assign(new Error('no room'), { code: 'ENOSPC' })
  for (const isReplaced of [false, true]) {
    const { pick, clock, exports, problems, sets, edit } = plugin(t)
    pick(2)
    clock.run('2 s')
    await exports[0]!.end(new PluginStateShareError('unreadable', 'no copy', full()))
    clock.run('30 s')
    assert.equal(problems.length, 0)
    await exports[1]!.end(new PluginStateShareError('unreadable', 'no copy', full()))
    assert.match(problems.map(({ message }) => message).join(), /\(this computer's disk is full\)/)
    if (isReplaced) edit('synth', { pluginState: fileRef(7), pluginSig: word(7) })
    clock.run('1 min')
    await exports[2]?.end(sound(2))
    clock.run('1 h')
    assert.deepEqual([exports.length, sets().length], isReplaced ? [2, 0] : [3, 1])
  }
})

test("a first sound that is still being exported as the session's is loaded isn't shared over that", async (t) => {
  const onTrack = plugin(t)
  onTrack.pick(2)
  onTrack.clock.run('2 s')
  onTrack.plugins.noteSet('synth')
  const inRack = rack(t)
  inRack.clock.run('10 s')
  inRack.edit('rack', { ...SAID, 'np:aaaaaa:0.0:v': word(3) })
  inRack.plugins.noteSet('rack#0.0')
  for (const { exports, clock, sets } of [onTrack, inRack]) {
    clock.run('1 s')
    await exports[0]!.end(sound(4))
    assert.deepEqual(sets(), [])
  }
})

test('a sound whose upload fails is shared again three times', async (t) => {
  const { pick, clock, exports, capture } = plugin(t)
  pick(2)
  const retrying: boolean[] = []
  for (let round = 0; round < 4; round++) {
    clock.run('10 s')
    await exports[round]!.end(sound(2))
    exports[round]!.upload.uploadFailed?.()
    retrying.push(capture.soundRetrying('synth'))
  }
  assert.deepEqual(retrying, [true, true, true, false])
})

test('a plug-in that is deleted while it settles or exports shares nothing', async (t) => {
  const { pick, clock, exports, batch, submitted } = plugin(t)
  pick(2)
  clock.run('2 s')
  pick(3)
  batch({ deletes: ['synth'] })
  await exports[0]!.end(sound(2))
  assert.deepEqual([submitted.map(({ op }) => op.op), clock.pending], [['delete'], 0])
})

test('the ledger gets a failed share, starts it again, and can take an owed one back', async (t) => {
  const shareFailed = t.mock.fn<FolderLedgerPort['shareFailed']>()
  const reshareEnded = t.mock.fn<FolderLedgerPort['reshareEnded']>()
  const { pick, clock, exports, capture, edit, welcome } = plugin(t, { shareFailed, reshareEnded })
  pick(2)
  clock.run('2 s')
  await exports[0]!.end(new Error('the drive is gone'))
  const [entry] = shareFailed.mock.calls[0]!.arguments
  const base = fileRef(1).sha256
  assert.deepEqual(entry, { kind: 'sound', docId: 'synth', liveId: 'synth', base, sig: word(2) })
  assert.equal(capture.folderValueOf(entry), base)
  assert.equal(capture.folderValueOf({ ...entry, slot: '0.0' }), undefined)

  const found = () => capture.folderFound({ ...entry, instance: 'run-1' }).found
  assert.equal(found(), 'same')
  welcome.instance = 'run-2'
  const afterRestart = [2, 1, 3].map((n) => (pick(n), found()))
  assert.deepEqual(afterRestart, ['mine', 'session', 'other'])
  pick(2)
  clock.run('1 min')
  await exports.at(-1)!.end(new Error('still gone'))

  edit('synth', { [KNOB]: 0.5, [`${KNOB}1`]: 0.5 })
  assert.deepEqual([capture.folderReshare(entry), capture.folderReshare(entry)], [true, false])
  const before = capture.folderAnnounced(entry, fileRef(2).sha256)!
  await exports.at(-1)!.end(sound(2))
  assert.equal(reshareEnded.mock.callCount(), 1)
  edit('synth', { [KNOB]: 0.9 })
  assert.deepEqual(capture.folderWithdrawal(entry, before.prev!, before.also), {
    pluginState: fileRef(1),
    pluginSig: word(1),
    pluginBase: null,
    [`${KNOB}1`]: 0.5,
  })
})

/** A rack that was loaded from the session, with one plug-in inside. */
function rack(t: TestContext, inner: Props = { v: word(1) }, said: Props = {}) {
  const rig = captureRig(t)
  const props = { className: 'InstrumentGroupDevice', preset: fileRef(1), ...said }
  rig.both('rack', 'device', 'midi', props)
  rig.fromSession('rack')
  rig.presets.records.noteLoaded('rack', fileRef(1).sha256)
  rig.presets.records.noteKnown('rack', { digest: 'first', key: 'first' })
  const layout = (_nsig: string, path: string, more: Props = {}): void =>
    rig.report('rack', {
      _nsig,
      _np: { [path]: { name: 'Synth', i: 'object', ...inner } },
      ...more,
    })
  layout('aaaaaa', '0.0', { _digest: 'first' })
  return { ...rig, layout }
}

const SAID = {
  'np:aaaaaa:0.0:s': fileRef(2),
  'np:aaaaaa:0.0:v': word(1),
  'np:aaaaaa:0.0:n': 'Synth',
}
const MOVED = Object.fromEntries(
  Object.entries(SAID).flatMap(([key, value]) => [
    [key, null],
    [key.replace('aaaaaa:0.0', 'bbbbbb:1.0'), value],
  ]),
)

test('an inner sound that the session says nothing of is shared by the peer whose turn comes first', async (t) => {
  const [first, second] = [rack(t), rack(t)]
  first.clock.run('10 s')
  assert.equal(first.exports[0]?.at, 4000 + unsaidTurn('client-1'))
  await first.exports[0].end(sound(1, 2))
  // The build into Live has written nothing over it.
  assert.equal(first.submitted[0]?.theirs, true)
  assert.deepEqual(first.sets(), [SAID])
  second.edit('rack', SAID)
  second.clock.run('10 s')
  assert.deepEqual(second.exports, [])
})

test("an inner sound that was just picked is shared although the session's is cleared meanwhile", (t) => {
  const { report, edit, clock, exports } = rack(t, undefined, SAID)
  clock.run('10 s')
  for (const e of [true, false]) {
    report('rack', { _np: { '0.0': { i: 'object', v: word(2), e } } })
    edit('rack', Object.fromEntries(Object.keys(SAID).map((key) => [key, null])))
  }
  clock.run('3 s')
  assert.equal(exports.length, 1)
})

test("an inner sound of one's own version of a conflict isn't shared before that is decided", (t) => {
  const { world, clock, exports } = rack(t)
  world.previewed = true
  clock.run('1 min')
  assert.deepEqual(exports, [])
  world.previewed = false
  clock.run('5 s')
  assert.equal(exports.length, 1)
})

test('an inner sound that is picked during the build is shared although its window is closed again', (t) => {
  const { report, layout, edit, world, clock, exports } = rack(t)
  edit('rack', SAID)
  layout('aaaaaa', '0.0')
  clock.run('10 s')
  world.building = true
  for (const e of [true, false]) report('rack', { _np: { '0.0': { i: 'object', v: word(2), e } } })
  clock.run('2 s')
  assert.equal(exports.length, 1)
})

test('the sound of a plug-in that is moved inside its rack goes along with the new contents', async (t) => {
  const { layout, edit, clock, exports, sets, capture } = rack(t)
  edit('rack', SAID)
  clock.run('10 s')
  layout('bbbbbb', '1.0', { _digest: 'second' })
  assert.equal(capture.innerFilePlace('rack', 'object'), '0.0')
  clock.run('2 s')
  await exports[0]!.end({ preset: fileRef(3), files: [], left: [], key: 'second' })
  assert.deepEqual(sets(), [{ preset: fileRef(3), presetFiles: [], ...MOVED }])

  // Somebody picked a sound just then, so the relay refused to clear it.
  edit('rack', SAID)
  clock.run('5 min')
  assert.deepEqual(sets(), [MOVED])
  assert.equal(exports.length, 1)
})

for (const sinceLoad of ['5 s', '1 min'])
  test(`two plug-ins that change places ${sinceLoad} after the app loaded their rack keep their sounds`, async (t) => {
    const { report, edit, clock, exports, sets, plugins } = rack(t)
    const order = (...numbers: number[]): Props => {
      const inner = numbers.map((n) => ({ name: `Synth ${n}`, i: `${n}`, v: word(n) }))
      return { _nsig: 'bbbbbb', _np: { '0.0': inner[0]!, '0.1': inner[1]! } }
    }
    const keys = (...numbers: number[]): Props =>
      Object.assign(
        {},
        ...numbers.map((n, at) => ({
          [`np:bbbbbb:0.${at}:s`]: fileRef(n),
          [`np:bbbbbb:0.${at}:v`]: word(n),
          [`np:bbbbbb:0.${at}:n`]: `Synth ${n}`,
        })),
      )
    edit('rack', keys(1, 2))
    plugins.inner.noteInnerLoaded('rack')
    report('rack', order(1, 2))
    clock.run(sinceLoad)
    report('rack', { ...order(2, 1), _digest: 'second' })
    clock.run('2 s')
    await exports[0]!.end({ preset: fileRef(3), files: [], left: [], key: 'second' })
    clock.run('5 min')
    assert.deepEqual(sets(), [{ preset: fileRef(3), presetFiles: [], ...keys(2, 1) }])
    assert.equal(exports.length, 1)
  })

test('the sound of a plug-in in a rearranged rack whose contents are not shared goes along after a minute', (t) => {
  const { layout, edit, clock, exports, sets } = rack(t)
  edit('rack', SAID)
  layout('bbbbbb', '1.0')
  clock.run('1 min')
  assert.deepEqual([sets(), exports], [[], []])
  clock.run('10 s')
  assert.deepEqual([sets(), exports], [[MOVED], []])
})

test('a synth that is loaded anew in a layer that was just moved keeps its sound, though Live tells it late', (t) => {
  const { report, edit, clock, exports, sets } = rack(t)
  const inners = (...two: Props[]): void =>
    report('rack', { _np: { '0.0': two[0]!, '1.0': two[1]! } })
  const [first, second] = [1, 2].map((n) => ({ name: 'Synth', i: `${n}`, v: word(n) }))
  const keys = (n: number, path: string): Props =>
    Object.fromEntries([
      [`np:aaaaaa:${path}:s`, fileRef(n)],
      [`np:aaaaaa:${path}:v`, word(n)],
      [`np:aaaaaa:${path}:n`, 'Synth'],
    ])
  edit('rack', { ...keys(1, '0.0'), ...keys(2, '1.0') })
  inners(first!, second!)
  clock.run('2 min')
  inners(second!, first!)
  inners({ name: 'Synth', i: '3' }, first!)
  clock.run('15 s')
  assert.deepEqual(sets().at(-1), { ...keys(1, '0.0'), ...keys(1, '1.0') })
  inners({ name: 'Synth', i: '3', v: word(3) }, first!)
  clock.run('5 s')
  assert.equal(exports.length, 1)
})

const OTHER_CONTENTS: [why: string, hold: (rig: ReturnType<typeof rack>) => void][] = [
  ['are still on their way', ({ edit }) => edit('rack', { preset: fileRef(5) })],
  [
    'were loaded without a Max device',
    ({ presets }) => presets.records.notePartial('rack', fileRef(1).sha256, ['Shaper']),
  ],
]

for (const [why, hold] of OTHER_CONTENTS) {
  test(`a rearranged rack leaves the session its sounds while the session's contents ${why}`, (t) => {
    const rig = rack(t)
    rig.edit('rack', SAID)
    hold(rig)
    rig.layout('bbbbbb', '1.0')
    rig.clock.run('5 min')
    assert.deepEqual([rig.sets(), rig.exports], [[], []])
  })
}

test('what an inner plug-in played while it was held off gives way to the session, unshared', (t) => {
  const { report, edit, clock, exports, plugins } = rack(t)
  edit('rack', SAID)
  plugins.noteApplied('rack#0.0', fileRef(2).sha256, word(1))
  const tell = (n: number, more: Props = {}): void =>
    report('rack', { _np: { '0.0': { i: 'object', v: word(n), ...more } } })
  tell(2, { h: true, e: true })
  clock.run('1 min')
  tell(2)
  clock.run('1 min')
  assert.deepEqual([exports, plugins.appliedOf('rack#0.0')], [[], undefined])
})

test('an inner sound that meets a full disk is shared although the rack was rearranged there and back meanwhile', async (t) => {
  const { report, edit, clock, exports, sets, plugins } = rack(t)
  edit('rack', SAID)
  plugins.noteApplied('rack#0.0', fileRef(2).sha256, word(1))
  clock.run('1 min')
  report('rack', { _np: { '0.0': { i: 'object', v: word(3), e: true } } })
  clock.run('2 s')
  edit('rack', { 'np:aaaaaa:0.0:s': null, 'np:aaaaaa:0.0:v': null })
  await exports[0]!.end(Object.assign(new Error('no room'), { code: 'ENOSPC' }))
  edit('rack', SAID)
  clock.run('1 min')
  await exports[1]?.end(sound(3))
  assert.deepEqual(sets().at(-1)?.['np:aaaaaa:0.0:s'], fileRef(3))
})

test('a missing inner plug-in is told once, by the name that the session brings in time', (t) => {
  const { layout, edit, clock, problems } = rack(t, { m: true })
  clock.run('3 s')
  edit('rack', SAID)
  clock.run('4 s')
  layout('aaaaaa', '0.0')
  assert.equal(problems.length, 1)
  assert.match(problems[0]!.message, /: Synth, inside this rack, isn't installed/)
})
