// Judgements that depend on time: holds, Live's analysis, loading patches, moving knobs, the first
// build.
import assert from 'node:assert/strict'
import { utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { captureRig, knobs } from '../capture.testing.ts'
import type { CaptureRig } from '../capture.testing.ts'

const dirtyAt = ({ dirty }: CaptureRig): number[] => dirty.splice(0).map(({ at }) => at)

test('a derived name is shared as "sync" once it stands; a typed one at once', (t) => {
  const rig = captureRig(t)
  rig.report('midi', { name: '2-MIDI' })
  rig.clock.run(500)
  rig.report('midi', { name: '3-MIDI' })
  rig.clock.run(799)
  assert.equal(rig.submitted.length, 0)
  rig.clock.run(1)
  assert.equal(rig.submitted[0]?.kind, 'sync')
  assert.deepEqual(rig.sets(), [{ name: '3-MIDI' }])

  rig.report('midi', { name: 'Bass' })
  rig.report('midi', { nameOwn: 'Bass' })
  rig.clock.run('1 s')
  assert.equal(rig.submitted[0]?.kind, 'edit')
  assert.deepEqual(rig.sets(), [{ nameOwn: 'Bass', name: 'Bass' }])
})

test('a freeze is shared after two seconds, unless it was taken back, and that of a copy at once', (t) => {
  const rig = captureRig(t)
  for (const id of ['midi', 'audio']) {
    rig.edit(id, { frozen: false })
    rig.report(id, { frozen: false })
    rig.report(id, { frozen: true })
  }
  rig.both('copy', 'track', 'song', { kind: 'midi' })
  rig.report('copy', { frozen: true })
  assert.deepEqual(rig.sets(), [{ frozen: true }])
  rig.clock.run(1999)
  rig.report('audio', { frozen: false })
  assert.deepEqual(rig.sets(), [])
  rig.clock.run(1)
  assert.deepEqual(
    rig.submitted.map(({ op }) => op),
    [{ op: 'set', id: 'midi', props: { frozen: true } }],
  )
})

test("a value that Live doesn't take is written again once, and after a change of structure", (t) => {
  const rig = captureRig(t)
  for (let round = 0; round < 3; round++) {
    rig.report('midi', { volume: 0.1, _took: ['volume'] })
    rig.clock.run('5 s')
  }
  assert.deepEqual(dirtyAt(rig), [2000])
  rig.capture.structureApplied()
  rig.capture.structureApplied()
  assert.deepEqual(dirtyAt(rig), [15_000])
})

const WARPS = [
  [0, 0],
  [4, 2],
]
const MOVED = {
  warps: [
    [0, 0],
    [3, 2],
  ],
  length: 3,
}

/** When the clip's analysis file, or that of another sample beside it, was written: ms before now. */
const ANALYSES: [name: string, files: Record<string, number>, livesOwn: boolean][] = [
  ['analysed just now', { 'take.wav.asd': 5000 }, true],
  ['dated a moment ahead', { 'take.wav.asd': -1500 }, true],
  ['dated far ahead', { 'take.wav.asd': -2500 }, false],
  ['first analysed a while ago', { 'take.wav.asd': 90_000 }, true],
  ['analysed long ago', { 'take.wav.asd': 130_000 }, false],
  ['not analysed yet, where Live writes analyses', { 'other.wav.ASD': 0 }, true],
  ['not analysed, where Live writes none', {}, false],
]

for (const [name, files, livesOwn] of ANALYSES) {
  test(`new warp markers while the person works, ${name}: ${livesOwn ? 'undone' : 'shared'}`, (t) => {
    const rig = captureRig(t)
    const props = { view: 'arrangement', kind: 'audio', start: 0, length: 4, warps: WARPS }
    rig.both('clip', 'clip', 'audio', props, { _path: join(rig.dir, 'take.wav') })
    rig.fromSession('clip')
    rig.clock.run('4 min')
    for (const [file, ago] of Object.entries(files)) {
      const date = new Date(rig.clock.now() - ago)
      writeFileSync(join(rig.dir, file), '')
      utimesSync(join(rig.dir, file), date, date)
    }
    rig.report('clip', MOVED)
    rig.clock.run('4 s')
    assert.deepEqual(rig.sets(), livesOwn ? [] : [MOVED])
    assert.equal(rig.dirty.length > 0, livesOwn)
    // What follows Live's own markers is Live's own for as long as they stand.
    rig.clock.run('1 h')
    rig.report('clip', { loopEnd: 3 })
    assert.deepEqual(rig.sets(), livesOwn ? [] : [{ loopEnd: 3 }])
  })
}

test('new warp markers take no length along that others have changed and Live is yet to show', (t) => {
  const rig = captureRig(t)
  const props = { view: 'arrangement', kind: 'audio', start: 0, length: 4, warps: WARPS }
  rig.both('clip', 'clip', 'audio', props, { _path: join(rig.dir, 'take.wav') })
  rig.fromSession('clip')
  rig.clock.run('4 min')
  rig.edit('clip', { length: 8 })
  const { warps } = MOVED
  rig.report('clip', { warps })
  rig.clock.run('4 s')
  assert.deepEqual(rig.sets(), [{ warps }])
})

function loadingPatch(rig: CaptureRig): void {
  const props = {
    params: knobs('Device On', 'Rate'),
    'p:1': 0,
    'x:audio_inputs.0.routing_type': 'A',
  }
  rig.both('lfo1', 'device', 'midi', { className: 'MxDeviceAudioEffect', ...props })
  rig.fromSession('lfo1')
  rig.away()
}

test("a loading patch's knob is given back four times, and is the person's afterwards", (t) => {
  const rig = captureRig(t)
  loadingPatch(rig)
  rig.report('lfo1', { 'p:1': 0.5 })
  rig.clock.run('1 s')
  rig.report('lfo1', { 'p:1': 0.6 })
  rig.clock.run('40 s')
  assert.deepEqual(dirtyAt(rig), [1500, 5500, 15_500, 35_500])
  rig.report('lfo1', { 'p:1': 0.6 })
  rig.report('lfo1', { 'p:1': 0.7 })
  assert.deepEqual(rig.sets(), [{ 'p:1': 0.7 }])
})

test('a patch that keeps routing itself is answered three times a burst', (t) => {
  const rig = captureRig(t)
  loadingPatch(rig)
  const answered = [0, 100, 100, 100, 100, 11_000].map((ms) => {
    rig.clock.run(ms)
    dirtyAt(rig)
    rig.report('lfo1', { 'x:audio_inputs.0.routing_type': 'B' })
    return rig.dirty.length
  })
  assert.deepEqual(answered, [1, 1, 1, 0, 0, 1])
})

test('"nobody is at work" outlasts Live\'s silence about input by five seconds', (t) => {
  const rig = captureRig(t)
  loadingPatch(rig)
  rig.capture.heardInput()
  rig.world.input.says = false
  rig.capture.heardInput()
  rig.clock.run(5000)
  rig.report('lfo1', { 'p:1': 0.5 })
  rig.clock.run(1)
  rig.report('lfo1', { 'p:1': 0.6 })
  assert.deepEqual(rig.sets(), [{ 'p:1': 0.6 }])
})

/** For fifteen seconds, of which eight are shared. */
function movingKnob(rig: CaptureRig): void {
  const props = { className: 'PluginDevice', params: knobs('Device On', 'Cutoff'), 'p:1': 0 }
  rig.both('synth', 'device', 'midi', props, { _pstate: 'id:00000001:9' })
  for (let step = 1; step <= 30; step++) {
    rig.report('synth', { 'p:1': step / 32 })
    rig.clock.run(500)
  }
  assert.equal(rig.sets().length, 16)
}

test('a knob that moves by itself is shared for eight seconds, and then only where it stops', (t) => {
  const rig = captureRig(t)
  movingKnob(rig)
  rig.clock.run('2 s')
  assert.deepEqual(rig.sets(), [])
  rig.clock.run('2 s')
  assert.deepEqual(rig.sets(), [{ 'p:1': 30 / 32 }])
  assert.equal(rig.clock.pending, 0)
})

test('a knob that moved by itself stays where it ended, under a hand or back at the value that the session has', (t) => {
  for (const [hand, end] of [
    [true, 0.125],
    [false, 0.5],
  ] as const) {
    const rig = captureRig(t)
    movingKnob(rig)
    rig.world.hand = hand
    rig.report('synth', { 'p:1': end })
    rig.clock.run('5 s')
    assert.equal(rig.doc.get('synth')?.props['p:1'], end)
  }
})

test("a newer Live's parameters join the session's list, or the person is told once", (t) => {
  const rig = captureRig(t)
  const session = { className: 'Reverb', params: knobs('Device On', 'Size') }
  rig.both('grows', 'device', 'midi', session, {
    params: knobs('Device On', 'New', 'Size'),
    'p:1': 0.25,
  })
  rig.capture.growParamsAll()
  assert.deepEqual(rig.sets(), [{ params: knobs('Device On', 'Size', 'New'), 'p:2': 0.25 }])

  const older = { className: 'Echo', params: [...session.params, { n: 'Gone', min: 0, max: 9 }] }
  for (const id of ['one1', 'two2']) {
    rig.both(id, 'device', 'midi', older, { params: knobs('Device On', 'Wobble', 'Size') })
    rig.report(id, { 'p:1': 1 })
    rig.report(id, { params: knobs('Device On', 'Wobble', 'Size') })
  }
  assert.deepEqual(rig.sets(), [])
  assert.deepEqual(
    rig.problems.map(({ message }) => message),
    [
      "Your Live 12.3 has settings of Echo that the session's Echo hasn't got (another version of Live made it): what you change of “Wobble” stays on this computer.",
    ],
  )
})

test('what a Simpler lists only once it has loaded is shared with its values', (t) => {
  const rig = captureRig(t)
  const props = { className: 'OriginalSimpler', params: knobs('Device On', 'Volume') }
  rig.both('kick1', 'device', 'midi', props)
  rig.report('kick1', { params: knobs('Device On', 'Volume', 'Pe Init'), 'p:2': 0.25 })
  assert.equal(rig.doc.get('kick1')?.props['p:2'], 0.25)
})

test("during the build a value counts as Live's own until it has once equalled the session's", (t) => {
  const rig = captureRig(t)
  rig.world.building = true
  rig.edit('midi', { volume: 0.9, pan: 0 })
  rig.shadow.get('midi')!.props.pan = 0
  const making = (props: Record<string, string | number>): readonly string[] | undefined => {
    rig.report('midi', props)
    rig.edit('midi', { volume: 0.9 })
    return rig.submitted.splice(0)[0]?.making
  }
  assert.deepEqual(making({ volume: 0.6, pan: 0.5, name: '7-MIDI' }), ['volume', 'name'])
  making({ volume: 0.9 })
  making({ volume: 0.1 })
  assert.equal(making({ volume: 0.2 }), undefined)
})
