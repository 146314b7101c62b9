// Keys that are named by a prefix: which the types know, with which spec, and which kind each is.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import * as schema from './index.ts'
import type { NodeType, ValueSpec } from './index.ts'

const ID = 'abcd1234'

/** A spec in a word or two, with "?" when it takes null. */
function short(spec: ValueSpec | null): string {
  if (!spec) return 'unknown'
  const nullable = spec.nullable ? '?' : ''
  switch (spec.kind) {
    case 'number':
    case 'int':
      return `${spec.kind} ${spec.min}..${spec.max}${nullable}`
    case 'string':
      return `string ${spec.maxLength}${nullable}`
    case 'json':
      return `json ${spec.maxBytes}${nullable}`
    default:
      return spec.kind + nullable
  }
}

const words = (text: string): string[] => text.trim().split(/\s+/)

function judge(type: NodeType, cases: Record<string, string>): void {
  test(`keys of a ${type}`, () => {
    for (const [spec, keys] of Object.entries(cases)) {
      for (const key of words(keys)) assert.equal(short(schema.specFor(type, key)), spec, key)
    }
  })
}

judge('song', {
  'int 0..14': 'nt:arp.rate nt:connect.rate',
  'number 0.1..2': 'nt:arp.gate',
  'number 0..1': `nt:shape.level0 nt:shape.level20 nt:strum.bp1Control2Y nt:timewarp.bp2Time`,
  boolean: 'nt:pitchfilter.pc11 nt:timewarp.bp0Active ov:tempo',
  'json 8192': 'nt:stacks.chords',
  unknown: `volume nt: nt:shape.level21 nt:strum.bp2Time nt:timewarp.bp3Time nt:pitchfilter.pc12
    ov:swing ov: send:${ID} pas@${ID}.0`,
})

judge('master', {
  boolean: 'ov:volume ov:panL ov:crossfader',
  'json 262144?': `pas@${ID}.0 pas@${ID}.4095`,
  unknown: `ov:mute ov:send:${ID} send:${ID} pas@${ID}.4096`,
})

for (const type of ['track', 'return'] as const) {
  judge(type, {
    'number 0..1': `send:${ID}`,
    boolean: `sendOn:${ID} ov:mute ov:panR ov:send:${ID}`,
    'json 262144?': `pas@${ID}.12`,
    unknown: `send:abc sendOn: ov:solo ov:crossfader ov:send:abc ov:sendOn:${ID}
      pas@${ID}.012 pas@${ID}. pas@${ID} pas@.1 pas@a.bcd.1 render@${ID}`,
  })
}

judge('clip', {
  'number 2..263': 'ws:texture',
  'int 8..256': 'ws:cpenv',
  'json 262144?': `render@${ID} cap@${ID} pas@${ID}.0`,
  'string 64?': `renderSig@${ID} capSig@${ID}`,
  unknown: 'ws:grain ws: render@abc cap@ ov:gain',
})

judge('scene', { unknown: `pas@${ID}.0 ov:tempo` })

judge('device', {
  'number -1000000000..1000000000': `p:0 p:99999
    n:0a1b2c:0.1:Operator:12 n:0a1b2c:0.1:Operator:${'9'.repeat(15)}
    n:0a1b2c:007.1.r99.2.0.0.0.0.0.0:A_1:x.voices`,
  'string 4096?': 'x:macro_info.99 c:0:info c:999:info c:r99:info',
  'json 2204': 'x:configure',
  'json 2048': `x:sample.slices x:sample.slice_ranks x:sample.slice_energy x:wtmod.99 x:meldmod.0
    n:0a1b2c:0.1:Simpler:e.sample.slices n:0a1b2c:0.1:Meld:e.meldmod.7`,
  'json 200': `x:wtmod.100 x:wtmod.01 x:macro_info.100 x:sample.slices2 x:${'a'.repeat(64)}
    c:0:mute c:999:choke c:5:send99 c:5:z.vel_fade_min c:5:z.send_on.0 c:5:z.audio_to c:r99:volume
    c:0a1b2c:0.1.2:out c:0a1b2c:r1.001.2:send0
    n:0a1b2c:0.1:Simpler:e.voices n:0a1b2c:0.1:Simpler:e.wtmod.100`,
  'number 0..1?': 'vp:0a1b2c3d.0 vp:0a1b2c3d.4294967295',
  'json 400': `mx:Dial mx:1/é#x mx:${'a'.repeat(160)}#${'b'.repeat(160)}
    nm:0a1b2c:0.1:MxDeviceMidiEffect:Dial#2`,
  'json 262144?': 'np:0a1b2c:0.1:s',
  'string 64?': 'np:0a1b2c:0.1:v',
  'enum?': 'np:0a1b2c:0.1:k',
  'string 128?': 'np:0a1b2c:0.1.2.3:n',
  'json 32768?': 'np:0a1b2c:0.1:c',
  boolean: `ov:p:0 ov:p:99999 ov:c:0:mute ov:c:r3:pan ov:c:5:send99 ov:c:0a1b2c:0.1.2:volume`,
  unknown: `p:100000 p:01 p: x:Voices x: x:${'a'.repeat(65)} x:a-b
    c:1000:mute c:01:mute c:r99:choke c:r100:mute c:5:send100 c:5:z.key
    c:0a1b2c:0:mute c:0a1b2c:0.1.2:z.audio_to c:0a1b2c:0.1.2.3.4.5.6.7.8.9.10:mute
    n:0a1b2c:0.1:Operator:${'9'.repeat(16)} n:0A1B2C:0.1:Operator:1 n:0a1b2c:0:Operator:1
    n:0a1b2c:0.1.2.3.4.5.6.7.8.9.10.11:Operator:1 n:0a1b2c:0.1:1Op:1
    vp:0a1b2c3d.4294967296 vp:0a1b2c3d.01 vp:0a1b2c3d
    mx: mx:a|b mx:a#b#c mx:#a mx:a\u0001 mx:${'a'.repeat(161)} nm:0a1b2c:0.1:Operator:Dial
    np:0a1b2c:0.1:x np:0a1b2c:0.1
    ov:p:01 ov:c:0:solo ov:c:5:z.send_on.1 ov:c:r3:send1 ov:x:voices`,
})

test('each predicate matches its keys', () => {
  const zone = 'x:zone.0a1b2c3d'
  const cases: [is: (key: string) => boolean, yes: string[], no: string[]][] = [
    [schema.isOverrideKey, ['ov:tempo', 'ov:'], ['tempo']],
    [schema.isNoteToolKey, ['nt:arp.rate'], ['nt:stacks.chords', 'arp.rate', 'nt:toString']],
    [schema.isStacksChordsKey, ['nt:stacks.chords'], ['nt:arp.rate']],
    [
      schema.isRenderKey,
      ['render', 'renderSig', 'render@', 'renderSig@a', 'cap@a', 'capSig@a', 'pas@a'],
      ['rendered', 'renderSig2', 'cap', 'copy'],
    ],
    [schema.isClipCopyKey, ['copy', 'copySig'], ['copy2', 'render']],
    [schema.isPluginKnobKey, ['vp:0a1b2c3d.7'], ['vp:7', 'p:7']],
    [schema.isNestedChainKey, ['c:0a1b2c:0.1.2:mute'], ['c:0:mute']],
    [schema.isChainZoneKey, ['c:0:z.key_min', 'c:0:z.audio_to'], ['c:0:mute', 'c:r0:z.key_min']],
    [
      schema.isDeviceTextKey,
      ['info', 'x:macro_name.0', 'x:macro_info.99', 'x:custom_float_name.1', 'x:custom_bool_name'],
      ['name', 'x:macro_name.100', 'x:macro_name', 'c:0:name'],
    ],
    [schema.isDeviceTextKey, ['c:0:info', 'c:r9:info'], ['c:1000:info']],
    [
      schema.isDeviceTableKey,
      ['x:harmonics.3.63', 'x:harmonics.0.count', 'x:wtmod.51', 'x:meldmod.49', 'x:region.0'],
      ['x:harmonics.4.0', 'x:harmonics.3.64', 'x:wtmod.52', 'x:meldmod.50', 'x:region.1'],
    ],
    [schema.isDeviceTableKey, ['x:sample.slice_ranks'], ['x:sample.slices']],
    [schema.isDeviceSlotKey, ['x:lfo2.0.target', 'x:auxenv.1.amount'], ['x:lfo1.0.target']],
    [schema.isDeviceSlotKey, [], ['x:lfo3.2.target', 'x:lfo3.0.rate']],
    [schema.isDeviceZoneKey, [`${zone}.0.on`, `${zone}.127.root`], [`${zone}.128.on`]],
    [schema.isDeviceZoneKey, [], [`${zone}.0.colour`, `${zone}.00.on`, 'x:zone.0a.0.on']],
    [schema.isMacroVariationKey, ['x:variation.0.15'], ['x:variation.0.16', 'x:variations.0']],
    [
      schema.isDeviceIoKey,
      ['x:audio_inputs.0.routing_type', 'x:midi_outputs.99.routing_channel'],
      ['x:audio_inputs.100.routing_type', 'x:cv_inputs.0.routing_type'],
    ],
    [schema.isDeviceConfigureKey, ['x:configure'], ['x:configure2']],
    [schema.isMaxMapKey, ['mx:Dial'], ['nm:Dial', 'mx:a|b']],
    [schema.isNestedMaxMapKey, ['nm:0a1b2c:0.1:MxDeviceAudioEffect:Dial'], ['mx:Dial']],
    [schema.isNestedSoundKey, ['np:0a1b2c:0.1:s'], ['np:0a1b2c:0.1:x']],
  ]
  for (const [is, yes, no] of cases) {
    for (const key of yes) assert.ok(is(key), `${is.name} ${key}`)
    for (const key of no) assert.ok(!is(key), `${is.name} ${key}`)
  }
})

test('the parts of a key are parsed and formatted', () => {
  const sig = '0a1b2c3d'
  assert.equal(schema.deviceZoneKeySig(`x:zone.${sig}.5.pan`), sig)
  assert.equal(schema.maxParamKeySig(`x:mxparam.${sig}.1023`), sig)
  assert.equal(schema.maxParamKeySig(`x:mxparam.${sig}.1024`), null)
  assert.equal(schema.macroVariationPlace('x:variations'), -1)
  assert.equal(schema.macroVariationPlace('x:variation.127.name'), 127)
  assert.equal(schema.macroVariationPlace('x:variation.128.auto'), null)
  assert.equal(schema.passageKey(ID, 12), `pas@${ID}.12`)
  assert.deepEqual(schema.parsePassageSuffix(`${ID}.12`), { node: ID, k: 12 })
  const sound = { sig: '0a1b2c', path: '0.1.r2.3', what: 's' } as const
  const key = schema.nestedSoundKey(sound.sig, sound.path, sound.what)
  assert.equal(key, 'np:0a1b2c:0.1.r2.3:s')
  assert.deepEqual(schema.parseNestedSoundKey(key), sound)
})

test('a plug-in in a rack and the sound that reaches it have ids of their own', () => {
  assert.equal(schema.innerPluginId('rack1234', '0.1'), 'rack1234-i0-1')
  assert.equal(schema.innerArrivesId('rack1234', 'r0.1.2.3'), 'rack1234-br0-1-2-3')
  assert.equal(schema.innerPluginId('rack1234', '0.1.2.3.4.5.6.7.8.9.10.11'), null)
  assert.equal(schema.innerPluginId('r'.repeat(60), '0.1'), null)
  const inner = { rackId: 'rack-i1-2', path: '3.4', arrives: false }
  assert.deepEqual(schema.parseInnerId('rack-i1-2-i3-4'), inner)
  assert.deepEqual(schema.parseInnerId('rack1234-br0-1'), {
    rackId: 'rack1234',
    path: 'r0.1',
    arrives: true,
  })
  for (const id of ['rac-i0-1', 'rack1234', 'rack1234-i0', 'rack1234-x0-1']) {
    assert.equal(schema.parseInnerId(id), null)
  }
})

test("Live's own slot follows the parameters that a plug-in shows", () => {
  const plugin = {
    className: 'PluginDevice',
    _pcfg: true,
    'x:configure': '7 -2',
    params: ['On', 'A', 'B', 'Own'],
  }
  const cases: [props: object, key: string, own: boolean][] = [
    [plugin, 'p:3', true],
    [plugin, 'p:2', false],
    [{ ...plugin, 'x:configure': '', params: ['On', 'Own'] }, 'p:1', true],
    [{ ...plugin, 'x:configure': '', params: ['On'] }, 'p:0', false],
    [{ ...plugin, params: ['On', 'A', 'B'] }, 'p:3', false],
    [{ ...plugin, className: 'AuPluginDevice' }, 'p:3', false],
    [{ ...plugin, _pcfg: 1 }, 'p:3', false],
  ]
  for (const [props, key, own] of cases) {
    assert.equal(schema.isLiveOwnSlot({ ...props }, key), own, JSON.stringify([props, key]))
  }
})

test("a Max map's target names a node, and an object or a parameter in it", () => {
  const cases: [target: string, object: boolean, node: string | null][] = [
    ['', false, null],
    ['o:', false, null],
    ['o:abcd', true, 'abcd'],
    ['abcd', false, 'abcd'],
    ['abcd/mixer', true, 'abcd'],
    ['abcd/slot:3', true, 'abcd'],
    ['abcd/volume', false, 'abcd'],
    ['/mixer', false, null],
    ['abcd:7', false, 'abcd'],
    ['abcd:n:0a1b2c:0.1:Operator', true, 'abcd'],
    ['abcd:n:0a1b2c:0.1:Operator:7', false, 'abcd'],
    ['abcd:c:0a1b2c:0', true, 'abcd'],
    ['abcd:c:0a1b2c:0:mixer', true, 'abcd'],
    ['abcd:c:0a1b2c:0:volume', false, 'abcd'],
    [':c:0a1b2c:0', false, null],
  ]
  for (const [target, object, node] of cases) {
    assert.equal(schema.isMaxObjectTarget(target), object, target)
    assert.equal(schema.maxTargetNode(target), node, target)
  }
})

test('settings of Live objects are distinguished from other keys', () => {
  const cases: [NodeType, yes: string[], no: string[]][] = [
    ['track', ['delay', 'tuned', 'link', `sendOn:${ID}`, 'info'], ['name', `send:${ID}`, 'pre']],
    ['return', ['pre', `sendOn:${ID}`], ['tuned']],
    ['master', ['delaySamples'], [`sendOn:${ID}`]],
    ['clip', ['program', 'fa.on', 'scale.name', 'onsets'], ['warps', 'copy']],
    ['song', ['tuning'], ['tempo', 'setName']],
    ['note', ['expr'], ['info']],
    ['device', [], ['info']],
  ]
  for (const [type, yes, no] of cases) {
    for (const key of yes) assert.ok(schema.isObjectSettingKey(type, key), `${type} ${key}`)
    for (const key of no) assert.ok(!schema.isObjectSettingKey(type, key), `${type} ${key}`)
  }
})
