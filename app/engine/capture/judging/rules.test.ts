// Each case is one report of Live, judged twice: with what makes it Live's own doing, and without.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NodeType, Props } from '@vantoro/core'
import { captureRig, fileRef, knobs } from '../capture.testing.ts'
import type { CaptureRig } from '../capture.testing.ts'

const ID = 'node'
const KNOB = 'vp:0123abcd.7'
const INNER = 'n:abc123:0.0:Reverb'
const WARPS = [
  [0, 0],
  [4, 2],
]
const OTHER_WARPS = [
  [0, 0],
  [4, 3],
]
const params = knobs('Device On', 'Rate', 'Depth')

const NODES = {
  track: ['track', 'song', { kind: 'midi', name: 'Bass', nameOwn: 'Bass', volume: 0.5 }],
  clip: [
    'clip',
    'audio',
    { view: 'arrangement', kind: 'audio', start: 0, length: 4, warps: WARPS },
  ],
  delay: ['device', 'midi', { className: 'Delay', params: knobs('Device On', 'L Time'), 'p:1': 0 }],
  rack: ['device', 'midi', { className: 'AudioEffectGroupDevice' }],
  max: ['device', 'midi', { className: 'MxDeviceAudioEffect', params, 'p:1': 0 }],
  plugin: [
    'device',
    'midi',
    { className: 'PluginDevice', params, 'p:1': 0 },
    { _pstate: 'id:00000001:9' },
  ],
} satisfies Record<string, [NodeType, string, Props, Props?]>

type Cause = (rig: CaptureRig) => void
type Outcome = 'omitted' | 'given back' | 'marked'

interface Case {
  on: keyof typeof NODES | 'song'
  /** What both sides hold, and what only the session holds. */
  has?: Props
  session?: Props
  reports: Props
  /** Why it isn't the person's: something that happened before, or words that come with the report. */
  because?: Cause
  words?: Props
  is: Outcome
}

const made: Cause = (rig) => rig.fromSession(ID)
const madeAndLeft: Cause = (rig) => {
  made(rig)
  rig.away()
}
const sessionHas =
  (props: Props, id = ID): Cause =>
  (rig) =>
    rig.edit(id, props)
const liveHas =
  (props: Props): Cause =>
  (rig) =>
    void Object.assign(rig.shadow.get(ID)!.props, props)
const soundSet =
  (slot = ID): Cause =>
  (rig) =>
    rig.plugins.noteSet(slot)
const knobsWritten: Cause = (rig) => {
  rig.plugins.knobs.noteKnobsSet(ID)
  rig.away()
}

// oxfmt-ignore
const CASES: Record<string, Case> = {
  'the value that the session has': { on: 'track', reports: { volume: 0.7 }, because: sessionHas({ volume: 0.700001 }), is: 'omitted' },
  'a configured knob under its own key': { on: 'plugin', reports: { [KNOB]: 1 }, because: liveHas({ 'x:configure': '7' }), is: 'omitted' },
  "Live's own parameter place": { on: 'plugin', has: { 'x:configure': '7' }, reports: { 'p:2': 1 }, because: liveHas({ _pcfg: true }), is: 'omitted' },
  'a name that Live changed as it was written': { on: 'track', reports: { nameOwn: 'B', name: 'B' }, words: { _took: ['nameOwn', 'name'] }, is: 'marked' },
  'a first typed name beside another shown one': { on: 'track', reports: { nameOwn: '' }, because: (rig) => {
    rig.shadow.get(ID)!.props = { name: '3-MIDI' }
  }, is: 'given back' },
  'a value that Live changed as it was written': { on: 'track', reports: { volume: 0.7 }, words: { _took: ['volume'] }, is: 'omitted' },
  "an older preset's chain setting": { on: 'rack', has: { preset: fileRef(1), 'c:0:volume': 0.1 }, reports: { 'c:0:volume': 0.1 }, session: { 'c:0:volume': 0.9 }, because: ({ presets, doc, clock }) => {
    const result = doc.apply({ op: 'set', id: ID, props: { preset: fileRef(2) } })
    assert.equal(result.status, 'applied')
    presets.onDocChange({ origin: 'resync', changes: [...result.changes, { kind: 'set', id: ID, key: 'c:0:volume', value: 0.9, prev: 0.1 }] })
    presets.records.noteLoaded(ID, fileRef(1).sha256)
    presets.records.noteLoadSettling(ID, clock.monotonic() + 6000)
  }, is: 'given back' },
  'a chain of a previewed rack that is loading': { on: 'rack', has: { 'c:0:volume': 0.1 }, reports: { 'c:0:volume': 0.5 }, because: (rig) => {
    rig.world.previewed = true
    rig.presets.records.noteLoadSent(ID)
  }, is: 'given back' },
  "a Delay's time in compatibility mode": { on: 'delay', reports: { 'p:1': 1 }, because: sessionHas({ 'x:compatibility_mode': true }), is: 'omitted' },
  "this computer's MIDI input": { on: 'track', has: { inType: 'none' }, reports: { inType: 'ext' }, because: (rig) => rig.doc.unset(ID, ['inType']), is: 'omitted' },
  "the default groove while the session's is missing": { on: 'song', has: { defaultGroove: null }, reports: { defaultGroove: 'Swing' }, because: sessionHas({ defaultGroove: 'Shuffle' }, 'song'), is: 'given back' },
  'a side chain that a reload cut': { on: 'delay', has: { 'x:input_routing_type': 'Bass' }, reports: { 'x:input_routing_type': 'No Input' }, because: (rig) => void (rig.world.reloadMoved = true), is: 'given back' },
  'a routing inside a rack just made': { on: 'rack', has: { [`${INNER}:e.routing_type`]: 'A' }, reports: { [`${INNER}:e.routing_type`]: 'B' }, because: made, is: 'given back' },
  'a macro default inside a rack just made': { on: 'rack', reports: { [`${INNER}:x.macro_default.0`]: 1 }, because: made, is: 'omitted' },
  'the first mappings inside a rack': { on: 'rack', session: { 'nm:abc123:0.0:MxDeviceAudioEffect:1': '4|midi/mixer' }, reports: { 'nm:abc123:0.0:MxDeviceAudioEffect:1': '4|' }, words: { _nmread: 1, _nmload: 1 }, is: 'given back' },
  "a chain's output after a reload": { on: 'rack', reports: { 'c:0:z.audio_to': 2 }, because: ({ ctx, clock }) => void ctx.reloadedDevices.set(ID, clock.monotonic() + 1), is: 'omitted' },
  'warp markers and times of a clip just made': { on: 'clip', reports: { warps: OTHER_WARPS, length: 3 }, because: madeAndLeft, is: 'given back' },
  'a clip that the analysis unmuted': { on: 'clip', has: { muted: true }, reports: { muted: false }, because: madeAndLeft, is: 'given back' },
  'a listed knob after a new sound': { on: 'plugin', reports: { 'p:1': 1 }, because: soundSet(), is: 'given back' },
  "a window's knob after a new sound": { on: 'plugin', reports: { [KNOB]: 1 }, because: soundSet(), is: 'omitted' },
  'a knob that the plug-in refused': { on: 'plugin', session: { 'p:1': 1 }, reports: { 'p:1': 0 }, because: (rig) => rig.plugins.knobs.noteKnobsWritten(ID, [['p:1', 1, 0]]), is: 'omitted' },
  'knobs that echo written knobs': { on: 'plugin', reports: { [KNOB]: 1, 'p:1': 1, _pedit: false }, because: knobsWritten, is: 'omitted' },
  "a knob inside a rack after its plug-in's new sound": { on: 'rack', has: { [`${INNER}:1`]: 0 }, reports: { [`${INNER}:1`]: 1 }, because: soundSet(`${ID}#0.0`), is: 'given back' },
  'first fades that the session lacks': { on: 'clip', reports: { fades: { in: 1 } }, because: made, is: 'omitted' },
  "first fades beside the session's": { on: 'clip', reports: { fades: { in: 1 } }, because: sessionHas({ fades: { in: 2 } }), is: 'given back' },
  'a Map target on a second reference': { on: 'max', has: { 'mx:1': '4|midi/mixer', 'mx:2': '4|' }, reports: { 'mx:2': '4|midi/mixer' }, because: made, is: 'given back' },
  "a device's first setting beside the session's": { on: 'delay', reports: { 'x:mode': 1 }, because: sessionHas({ 'x:mode': 2 }), is: 'given back' },
  "a device's first setting that the session lacks": { on: 'delay', reports: { 'x:mode': 1 }, because: made, is: 'omitted' },
  "a loading patch's knob": { on: 'max', reports: { 'p:1': 1 }, because: madeAndLeft, is: 'omitted' },
  "a loading patch's routing": { on: 'max', has: { 'x:audio_inputs.0.routing_type': 'A' }, reports: { 'x:audio_inputs.0.routing_type': 'B' }, because: madeAndLeft, is: 'given back' },
  "a loading patch's knob inside a rack": { on: 'rack', reports: { 'n:abc123:0.0:MxDeviceAudioEffect:1': 1 }, because: madeAndLeft, is: 'omitted' },
  'the beginning of a parameter list': { on: 'max', session: { params: knobs('Device On', 'Other', 'Depth') }, reports: { params: params.slice(0, 2) }, because: sessionHas({ params }), is: 'omitted' },
  'a mapping to a reloaded device': { on: 'max', has: { 'mx:1': '4|rack:1' }, reports: { 'mx:1': '4|' }, because: ({ ctx, clock }) => void ctx.reloadedDevices.set('rack', clock.monotonic() + 1), is: 'given back' },
  'an empty mapping': { on: 'max', has: { 'mx:1': '4|rack:1' }, reports: { 'mx:1': '4|' }, because: (rig) => rig.doc.unset(ID, ['mx:1']), is: 'omitted' },
  "a track's first setting beside the session's": { on: 'track', reports: { delay: 0 }, because: sessionHas({ delay: 5 }), is: 'given back' },
  "the send switch of the session's return": { on: 'track', reports: { 'sendOn:wet1': true }, because: (rig) => rig.fromSession('wet1'), is: 'omitted' },
  'a first note tool': { on: 'song', reports: { 'nt:arp.rate': 1 }, because: sessionHas({ 'nt:arp.rate': 2 }, 'song'), is: 'given back' },
  'a first song setting': { on: 'song', reports: { resetMidi: true }, because: sessionHas({ resetMidi: false }, 'song'), is: 'given back' },
  'first warp settings': { on: 'clip', reports: { 'ws:flux': 1 }, because: made, is: 'omitted' },
  'an inside key that a conflict keeps': { on: 'rack', reports: { [`${INNER}:x.mode`]: 1 }, because: (rig) => void (rig.world.keepInside = 'kept'), is: 'omitted' },
}

function prepare(rig: CaptureRig, { on, has = {}, session = {} }: Case): string {
  const id = on === 'song' ? on : ID
  if (on !== 'song') {
    const [type, parent, props, here] = NODES[on] as [NodeType, string, Props, Props?]
    rig.both(id, type, parent, props, here)
  }
  rig.edit(id, { ...has, ...session })
  Object.assign(rig.shadow.get(id)!.props, has)
  return id
}

for (const [name, one] of Object.entries(CASES)) {
  test(`${name}: ${one.is}, and else the person's`, (t) => {
    const own = captureRig(t)
    const id = prepare(own, one)
    one.because?.(own)
    own.report(id, { ...one.reports, ...one.words })
    assert.deepEqual(own.sets(), [])
    const outcome =
      own.dirty.length === 0 ? 'omitted' : own.runs.length === 0 ? 'marked' : 'given back'
    assert.equal(outcome, one.is)

    const persons = captureRig(t)
    const theirs = prepare(persons, one)
    Object.assign(persons.shadow.get(theirs)!.props, one.session)
    persons.report(theirs, one.reports)
    const values = Object.entries(one.reports).filter(([key]) => !key.startsWith('_'))
    assert.deepEqual(persons.sets(), [Object.fromEntries(values)])
  })
}

test("a knob turned on a MIDI controller a second after a collaborator's is the person's, but no refusal of theirs", (t) => {
  const rig = captureRig(t)
  prepare(rig, {
    on: 'plugin',
    has: { 'p:2': 0 },
    session: { 'p:1': 0.5 },
    reports: {},
    is: 'omitted',
  })
  const turned = (): void => {
    rig.plugins.knobs.noteKnobsWritten(ID, [['p:1', 0.5, 0]])
    knobsWritten(rig)
  }
  turned()
  rig.clock.run('0.9 s')
  // They turn it on.
  turned()
  rig.clock.run('0.1 s')
  rig.report(ID, { 'p:1': 0.4, 'p:2': 1, _pedit: false })
  assert.deepEqual(rig.sets(), [{ 'p:2': 1 }])
  rig.clock.run('1 s')
  for (const value of [0, 0.3]) rig.report(ID, { [KNOB]: 1, 'p:1': value, _pedit: false })
  assert.deepEqual(rig.sets(), [{ 'p:1': 0.3 }])
})

test('a value that the person changed before the first read is merged as theirs', (t) => {
  const rig = captureRig(t)
  prepare(rig, { on: 'delay', session: { 'x:mode': 2, 'x:other': 2 }, reports: {}, is: 'omitted' })
  made(rig)
  rig.report(ID, { 'x:mode': 1, 'x:other': 1, '_hands.settings': ['x:mode'] })
  assert.deepEqual([rig.mineFirst, rig.sets()], [[{ 'x:mode': 1 }], []])
})

test('a loading patch that moves a routing which the session lacks has the one before told', (t) => {
  const rig = captureRig(t)
  const [key, channel] = ['x:audio_inputs.0.routing_type', 'x:audio_inputs.0.routing_channel']
  prepare(rig, { on: 'max', has: { [key]: 'A', [channel]: '' }, reports: {}, is: 'omitted' })
  rig.doc.unset(ID, [key, channel])
  madeAndLeft(rig)
  rig.report(ID, { [key]: 'B', [channel]: 'Post FX' })
  // Also while the session is first written into Live.
  assert.equal(rig.submitted[0]?.theirs, true)
  assert.deepEqual(rig.sets(), [{ [key]: 'A' }])
})

test('an inside key is first seen once for each load, also when an earlier rule left it out', (t) => {
  const rig = captureRig(t)
  const key = `${INNER}:x.mode`
  prepare(rig, { on: 'rack', has: { [key]: 0 }, reports: {}, is: 'omitted' })
  Object.assign(rig.world, { keepInside: 'theirs', previewed: true })
  rig.report(ID, { [key]: 0 })
  rig.report(ID, { [key]: 1 })
  assert.deepEqual(rig.submitted[0]?.inside, [key])
  assert.deepEqual(rig.sets(), [{ [key]: 1 }])

  const load = (): void => {
    rig.presets.records.noteLoadSent(ID)
    rig.presets.records.noteLoadEnded(ID)
  }
  load()
  rig.report(ID, { [key]: 2, 'c:0:mute': true })
  assert.deepEqual(rig.sets(), [{ 'c:0:mute': true }])
  load()
  rig.capture.noteWroteInside([{ docId: ID, keys: [key], loads: false }])
  rig.report(ID, { [key]: 3 })
  assert.deepEqual(rig.sets(), [{ [key]: 3 }])
  const added = `${INNER}:x.other`
  rig.report(ID, { [added]: 4 })
  assert.deepEqual(rig.sets(), [{ [added]: 4 }])
})
