/*
 * Checks what a plan does to objects that the document and Live both have, but with different
 * props. A test builds a Sketch, mostly through `differing`, and plans it; `written` then reduces
 * the plan to the props of its one set command, so that an empty object means nothing was written.
 * Where waiting, notices, files or the order of commands matter, the test reads the plan or its
 * steps directly. Several tests change a sketch and plan it again, so their later assertions build
 * on the earlier changes.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { envelopeId, laneId } from '@vantoro/core'
import type { NodeType, Props } from '@vantoro/core'
import type { PlanDeps } from './plan-deps.ts'
import { Sketch, fileRef } from './sketch.testing.ts'

/**
 * Laid under the props of both sides, so these are equal unless a test overrides them. They can
 * still turn up in what is written, as the clip's length of 4 does when warp markers change.
 */
const BASE: Partial<Record<NodeType, Props>> = {
  track: { kind: 'midi' },
  clip: { kind: 'midi', view: 'arrangement', start: 0, length: 4 },
  device: { className: 'PluginDevice', kind: 'audio_effect', name: 'Synth' },
}
/**
 * The index becomes `max`: On, Drive and Tone get 0, 1 and 2. Two lists that differ in one name,
 * such as On, Cutoff and On, Noise, thus have equal ranges, and only the name tells them apart.
 */
const params = (...names: string[]): Props[] => names.map((n, max) => ({ n, min: 0, max }))

/** One node, "node", with these props in the document and those in Live. */
function differing(type: NodeType, inDoc: Props, inLive: Props): Sketch {
  // The host is on both sides and comes before the node. It holds the node if that is a clip or a
  // device, and otherwise serves as the other track that a routing can name.
  const sketch = new Sketch().both('track', 'host', 'song', { kind: 'midi' })
  const parent = type === 'clip' || type === 'device' ? 'host' : 'song'
  sketch.add(type, 'node', parent, { ...BASE[type], ...inDoc })
  return sketch.inLive(type, 'node', parent, { ...BASE[type], ...inLive })
}

function written(sketch: Sketch, deps?: Partial<PlanDeps>): Props {
  // A second set command fails the test, so keys that belong together can't be spread over two.
  // Commands of other kinds are ignored here.
  const [first, ...more] = sketch.plan(deps).commands.filter(({ kind }) => kind === 'set')
  assert.deepEqual(more, [])
  return first?.cmd.c === 'set' ? first.cmd.props : {}
}

/**
 * The table below writes this key only when Live's `_nsig`, or the list in `_nwas`, has the same
 * abc123.
 */
const KNOB = 'n:abc123:0.0:Eq8:1'
const VP = 'vp:0123abcd.1'
const ROUTE = 'x:audio_inputs.0.routing_'

test('a key that Live can’t take stays out, and goes in once it can', () => {
  // A row sets one document state against two states of Live. With `cannot` nothing may be
  // written; with `can` exactly the document's props must be. In the first row 0.500001 is near
  // enough to 0.5 to count as equal, while 0.6 is not.
  const cases: [NodeType, inDoc: Props, cannot: Props, can: Props][] = [
    ['track', { volume: 0.5 }, { volume: 0.500001 }, { volume: 0.6 }],
    ['track', { volume: 0.5 }, { volume: 0.6, _automated: ['volume'] }, { _automated: ['pan'] }],
    ['track', { name: 'Bass ' }, { name: 'Bass' }, { name: 'Drums' }],
    ['track', { delay: 3 }, {}, { delay: 0 }],
    ['track', { frozen: false }, {}, { frozen: true }],
    ['track', { outType: 'main' }, { outType: 'none', _audioOut: false }, { outType: 'none' }],
    ['track', { monitor: 0 }, { inType: 'ext', monitor: 1 }, { inType: 'none', monitor: 1 }],
    ['return', { name: 'A-Hall' }, { name: 'B-Hall' }, { name: 'A-Room' }],
    ['clip', { 'ws:hiq': true }, {}, { 'ws:hiq': false }],
    ['device', { [VP]: 0.5 }, {}, { _knobs: true }],
    ['device', { 'c:1:name': 'B' }, { 'c:0:name': 'A' }, { 'c:0:name': 'A', 'c:1:name': 'C' }],
    ['device', { 'c:1:pan': 0 }, { 'c:0:name': 'A', 'c:1:name': null }, { 'c:1:name': 'C' }],
    ['device', { 'x:configure': '1' }, {}, { _pcfg: true }],
    ['device', { [KNOB]: 1 }, {}, { _nsig: 'abc123' }],
    ['device', { [KNOB]: 1 }, { _nsig: 'def456' }, { _nsig: 'def456', _nwas: '111111,abc123' }],
    ['device', { 'x:mode': 1 }, { _xread: false }, {}],
    ['device', { 'x:zone.0123abcd.0.root': 60 }, { _zsig: '99999999' }, { _zsig: '0123abcd' }],
    ['device', { 'x:variations': 2 }, {}, { _mvread: 1 }],
    [
      'device',
      { 'c:r1:name': 'b Hall' },
      { 'c:r1:name': 'b b Hall' },
      { 'c:r1:name': 'b Hall', _rnamefix: ['r1'] },
    ],
    ['device', { 'c:r0:name': 'a Hall' }, { 'c:r0:name': 'A A Hall' }, { 'c:r0:name': 'B Hall' }],
    ['device', { [`${ROUTE}type`]: 'Bass' }, {}, { [`${ROUTE}type`]: 'No Input' }],
  ]
  for (const [type, inDoc, cannot, can] of cases) {
    // The message is Live's side of the row, which shows the case that failed.
    assert.deepEqual(written(differing(type, inDoc, cannot)), {}, JSON.stringify(cannot))
    assert.deepEqual(written(differing(type, inDoc, can)), inDoc, JSON.stringify(can))
  }
})

test('values that Live resets along with another are written with it', () => {
  const warps = [
    [0, 0],
    [4, 2],
  ]
  // Only the warp markers differ. `loopEnd` is equal on both sides and `length` comes from BASE,
  // yet both are written again. The other keys that Live moves aren't in the document and so stay
  // out.
  const clip = differing('clip', { warps, loopEnd: 4 }, { loopEnd: 4 })
  assert.deepEqual(written(clip), { warps, loopEnd: 4, length: 4 })

  // The channel is the same on both sides, but the source goes from Keys to Bass, so it must be
  // written again.
  const route = { [`${ROUTE}type`]: 'Bass', [`${ROUTE}channel`]: 'Post FX' }
  assert.deepEqual(
    written(differing('device', route, { ...route, [`${ROUTE}type`]: 'Keys' })),
    route,
  )
})

test('an override is written over automation, and one that the session ended is re-enabled', () => {
  const inLive = { volume: 0.5, pan: 0, 'ov:pan': true, _automated: ['volume', 'pan'] }
  // The volume is 0.5 on both sides and is still sent, because the override needs its value. The
  // pan differs, 1 against 0, but is automated: only the end of its override is sent.
  const sketch = differing('track', { volume: 0.5, 'ov:volume': true, pan: 1 }, inLive)
  assert.deepEqual(written(sketch), { volume: 0.5, 'ov:volume': true, 'ov:pan': false })
  // Written again, it would wake what waits for a quiet Live, which plans the track again, without end.
  assert.deepEqual(written(differing('track', { pan: 0, 'ov:pan': true }, inLive)), {})
})

test('a key is left to its lane, to the person who kept it, and to the switch that holds it', () => {
  const props = { mute: true, solo: true, outType: 'main' }
  const sketch = differing('track', props, { outType: 'none' })
  const target = 'mixer:speaker'
  sketch.add('lane', laneId('node', target), 'node', {
    target,
    kind: 'bool',
    points: [[0, 1]],
  })
  // Without `lanesLive` the lane holds nothing back, and all three keys are written. With the
  // rules below, each of the three is left out for a reason of its own.
  assert.deepEqual(written(sketch), props)
  const rules = new Map<string, string>()
  const left = written(sketch, {
    lanesLive: () => true,
    held: (_, key) => key === 'solo',
    kept: (_, key) => key === 'outType',
    leftOut: (_, key, rule) => void rules.set(key, rule),
  })
  assert.deepEqual([left, rules.get('mute')], [{}, 'driven by a lane'])
})

test('ids inside keys and values are Live’s', () => {
  // The return is `hall` in the document and `liveHall` in Live. The id is inside a key for the
  // send and inside a value for the output, and both must be translated.
  const sketch = differing('track', {}, { outType: 'main' })
  sketch.add('return', 'hall').inLive('return', 'liveHall', 'song', {}).ids.bind('liveHall', 'hall')
  sketch.set('node', { 'send:hall': 1, outType: 't:hall' })
  assert.deepEqual(written(sketch), { 'send:liveHall': 1, outType: 't:liveHall' })
})

test('knobs go through the parameter map, and one that Live lacks is told once', () => {
  // Drive is at 1 in the document but at 2 in Live's list, so `p:1` is written as `p:2`. Air, at
  // 3, has no counterpart in Live: its value isn't written, and the notice names it.
  const [on, drive, tone, air] = params('On', 'Drive', 'Tone', 'Air') as [
    Props,
    Props,
    Props,
    Props,
  ]
  const inDoc = { className: 'Roar', params: [on, drive, tone, air], 'p:1': 1, 'p:3': 1 }
  const sketch = differing('device', inDoc, { className: 'Roar', params: [on, tone, drive] })
  // This Live's own version is among the others too, and the notice must name only 12.4.
  const lives = { liveVersion: '12.1', otherLives: ['12.4', '12.1'] }
  assert.deepEqual(written(sketch), { 'p:2': 1 })
  assert.deepEqual(sketch.plan(lives).notices, [
    {
      docId: '',
      code: 'param_mismatch',
      keys: ['params:Roar'],
      message:
        "Roar differs between your Live 12.1 and Live 12.4: “Air” isn't in your Live's Roar, so it isn't changed here. It stays in the session for everyone, as the others set it.",
    },
  ])
  // No notice comes if it was told before, if nobody else is there, or if the others have the same
  // version.
  for (const quiet of [
    { paramTold: new Set(['params:Roar']) },
    { alone: true },
    { otherLives: ['12.1'] },
  ]) {
    assert.deepEqual(sketch.plan({ ...lives, ...quiet }).notices, [])
  }
})

test('a plug-in’s knob with another name in Live is told, unless its list is about to change', () => {
  // Both lists have two parameters, and the second differs only in name. The values differ, 1
  // against 0, but writing would turn Noise instead of Cutoff.
  const inDoc = { params: params('On', 'Cutoff'), 'p:1': 1 }
  const inLive = { params: params('On', 'Noise'), 'p:1': 0 }
  const { commands, notices } = differing('device', inDoc, inLive).plan()
  assert.deepEqual(commands, [])
  assert.match(notices[0]!.message, /^Synth: “Cutoff” isn't synced, as this Live has “Noise”/)
  const configuring = differing('device', { ...inDoc, 'x:configure': '7' }, inLive).plan()
  assert.deepEqual([configuring.commands, configuring.notices], [[], []])
})

test('contents load before the knobs, and equal knobs are then written too', () => {
  // The knob is 1 on both sides, so it is in the expected set command only because contents are
  // loaded first.
  const props = { 'p:1': 1, preset: fileRef('a') }
  const sketch = differing('device', props, { 'p:1': 1 })
  const state = { kind: 'apply', path: '/s', sha: 'sound', uid: '', backup: '/b' } as const
  // The hashes are made up and all different, so the list of `loads` shows the order in which the
  // contents come. The inner state needs file b, which is asked for without holding up the rest.
  const deps: Partial<PlanDeps> = {
    presets: () => ({ kind: 'path', path: '/preset' }),
    heldPreset: () => ({ behind: 'wholly', isKnown: true }),
    pluginState: () => state,
    pluginStateInner: () => [{ path: '0.1', plan: { kind: 'need', ref: fileRef('b') } }],
    blob: () => ({ kind: 'apply', path: '/blob', sha: 'no blob' }),
    loop: () => ({ kind: 'apply', path: null, sha: 'no loop' }),
  }
  const { commands, needFiles } = sketch.plan(deps)
  assert.deepEqual(
    commands.map(({ loads }) => loads),
    ['sound', 'no blob', 'no loop', 'a'.repeat(64)],
  )
  const set = {
    c: 'set',
    id: 'node',
    props: { name: 'Synth', 'p:1': 1 },
    preset: '/preset',
    sounded: true,
  }
  assert.deepEqual(commands.at(-1)!.cmd, set)
  assert.deepEqual(needFiles, [{ docId: 'node', ref: fileRef('b'), cache: true }])

  assert.deepEqual(sketch.steps({ ...deps, pause: true }), [])
  assert.deepEqual(sketch.steps({ ...deps, kept: () => true }), [])
  // A device that this run never loaded keeps what it holds, unless it is healed.
  const unknown = { behind: false, isKnown: false } as const
  const own = { presets: deps.presets!, heldPreset: () => unknown }
  assert.deepEqual(sketch.steps(own), [])
  assert.deepEqual(sketch.steps({ ...own, presetHold: () => 'heal' }), ['set node'])
})

test('a derived name waits for Live, and is then handed to the session or written as typed', () => {
  // The node is the second track, after the host, so `##Bass` reads 02Bass there. That name is
  // Live's own doing and goes to the session, while 01Bass doesn't fit the place and is
  // overwritten.
  const named = (name: string): Sketch =>
    differing('track', { name: '07Bass', nameOwn: '##Bass' }, { name, nameOwn: '##Bass' })
  const waiting = named('02Bass').plan({ nameSettles: () => true })
  assert.deepEqual([waiting.commands, [...waiting.deferred]], [[], ['node']])
  const handed: string[] = []
  assert.deepEqual(named('02Bass').steps({ nameBehind: (_, name) => void handed.push(name) }), [])
  assert.deepEqual(handed, ['02Bass'])
  assert.deepEqual(written(named('01Bass')), { name: '07Bass', nameOwn: '##Bass' })
  // Once the name has been tried it isn't written again, though Live still shows another.
  assert.deepEqual(named('01Bass').steps({ nameTried: () => true }), [])
})

test('a groove is written once Live has it', () => {
  const deps = { groovePool: true, grooveIds: true }
  const props = { groove: 'Swing', grooveId: 'swing' }
  const sketch = differing('clip', {}, {}).add('groove', 'swing', 'song', { name: 'Swing' })
  // The groove is in the document but not yet in Live, so the clip waits. The same sketch then
  // gets the groove in Live, and both keys go out.
  assert.deepEqual([...sketch.set('node', props).plan(deps).deferred], ['node'])
  assert.deepEqual(
    written(sketch.inLive('groove', 'swing', 'song', { name: 'Swing' }), deps),
    props,
  )
})

test('envelopes: points that Live drops make no difference; those beyond its interface are told', () => {
  const clip = { kind: 'midi', view: 'session', scene: 'part', length: 4 }
  const [target, id] = ['mixer:pan', envelopeId('clip', 'mixer:pan')]
  const sketch = new Sketch().both('scene', 'part').both('track', 'host', 'song', { kind: 'midi' })
  sketch.both('clip', 'clip', 'host', clip)
  // Two points at time 1 make a jump from 0 to 1. A third between them at the same time changes
  // nothing that can be heard, so no step may follow.
  sketch.both('envelope', id, 'clip', {
    target,
    points: [
      [1, 0],
      [1, 1],
    ],
  })
  assert.deepEqual(
    sketch
      .set(id, {
        points: [
          [1, 0],
          [1, 0.5],
          [1, 1],
        ],
      })
      .steps(),
    [],
  )
  // The envelope is gone from the document but not from Live, and null points clear it.
  assert.deepEqual(sketch.delete(id).commands(), [
    { c: 'envelope', clip: 'clip', target, points: null },
  ])

  sketch.add('envelope', envelopeId('clip', 'midi:1'), 'clip', { target: 'midi:1', points: [] })
  assert.deepEqual(
    sketch.plan().notices.map(({ code }) => code),
    ['clipenv_native'],
  )
  assert.deepEqual(sketch.plan({ clipEnvelopes: true }).notices, [])
})

test('a routing to a track that was deleted puts Live at its default, whatever it had', () => {
  // `usual` is exactly what gets written. The third row is at the defaults already and needs
  // nothing; in the last, a track without audio output gets `none` in place of `main`.
  const cases: [inLive: Props, usual: Props][] = [
    [
      { inType: 't:host', outType: 't:host' },
      { inType: 'ext', outType: 'main' },
    ],
    [
      { inType: 'none', outType: 'none' },
      { inType: 'ext', outType: 'main' },
    ],
    [{ inType: 'ext', outType: 'main' }, {}],
    [{ outType: 'ext', _audioOut: false }, { outType: 'none' }],
  ]
  const gone = { inType: 't:gone', outType: 't:gone' }
  for (const [inLive, usual] of cases)
    assert.deepEqual(written(differing('track', gone, inLive)), usual)
  // Where the session has no routing, only one to a track can't be Live's default.
  assert.deepEqual(written(differing('track', {}, { outType: 't:host' })), { outType: 'main' })
  assert.deepEqual(written(differing('track', {}, { outType: 'ext' })), {})

  // Inside a group the default output is the group, not the main one.
  const sketch = new Sketch().both('track', 'band', 'song', { kind: 'group' })
  const inside = { kind: 'audio', group: 'band' }
  sketch.both('track', 'node', 'song', { ...inside, outType: 't:gone' }, { outType: 'main' })
  assert.deepEqual(written(sketch.touch('node')), { outType: 'group' })
  // Somebody deleted its group as it was put there.
  assert.deepEqual(written(differing('track', { outType: 'group' }, { outType: 'main' })), {})
})

test('a track that has no sound for its audio output yet stops sending its notes to another', () => {
  // Live can't take `main` here, but leaving the output alone would keep the notes going to the
  // host. Once it is `none`, nothing more is written, as the first table shows.
  const sketch = differing('track', { outType: 'main' }, { outType: 't:host', _audioOut: false })
  assert.deepEqual(written(sketch), { outType: 'none' })
})
