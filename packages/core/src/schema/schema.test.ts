/*
 * Pins down the schema as a whole: first the shape of SCHEMA for each node type, then what
 * validateProps and validateValue answer. The cases stand in tables, where null means that the
 * value is accepted and a text is the exact message expected. Messages are compared word for word,
 * so rewording one in the validators breaks these tests. A key added to a type changes its count
 * or its list of prefixes in the first test, and an immutable one also changes the list of fixed
 * keys.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { NODE_TYPES, SCHEMA, isNodeType, specFor, validateProps, validateValue } from './index.ts'
import type { NodeType } from './index.ts'

/**
 * Valid as it stands, with a hash of 64 hex digits and a size of 0, so that a case which adds a
 * field tests that field alone.
 */
const FILE = { sha256: 'ab'.repeat(32), name: 'kick.wav', size: 0 }

test('every type has its parents, its order and its number of keys', () => {
  const mixer: NodeType[] = ['track', 'return', 'master']
  const sends = 'send: sendOn: ov: pas@'
  const clip = `${'ws: '.repeat(11)}render@ renderSig@ cap@ capSig@ pas@`
  const device = 'p: x: x: x: x: c: c: n: vp: n: n: c: mx: nm: np: np: np: np: np: ov:'
  // Prefixes are listed once for each family and in the order of `dynamic`, so moving a family
  // fails the test even if the same keys are known. The song's 135 are the 134 names of NOTE_TOOLS
  // and "nt:stacks.chords".
  const expected: [NodeType, NodeType[], ordered: boolean, keys: number, families: string][] = [
    ['song', [], false, 27, `${'nt: '.repeat(135)}ov:`],
    ['master', ['song'], false, 10, 'ov: pas@'],
    ['track', ['song'], true, 25, sends],
    ['return', ['song'], true, 19, sends],
    ['scene', ['song'], true, 15, ''],
    ['clip', ['track'], false, 52, clip],
    ['note', ['clip'], false, 9, ''],
    ['envelope', ['clip'], false, 3, ''],
    ['device', mixer, true, 20, device],
    ['lane', mixer, false, 3, ''],
    ['locator', ['song'], false, 3, ''],
    ['groove', ['song'], false, 8, ''],
    ['take', ['track'], true, 2, ''],
    ['conflict', ['song'], false, 14, ''],
  ]
  // A type without families has no `dynamic`, and the default makes its text empty.
  const actual = NODE_TYPES.map((type) => {
    const { parents, ordered, props, dynamic = [] } = SCHEMA[type]
    return [type, parents, ordered, props.size, dynamic.map(({ prefix }) => prefix).join(' ')]
  })
  assert.deepEqual(actual, expected)
  assert.deepEqual(
    NODE_TYPES.flatMap((type) => SCHEMA[type].singleton ?? []),
    ['song', 'master'],
  )
})

test('only the listed texts are node types', () => {
  // "constructor" would pass a lookup that sees inherited names, and ['song'] would pass one that
  // turns its argument into a text.
  assert.ok(NODE_TYPES.every(isNodeType))
  for (const value of ['Song', '', 'constructor', null, ['song']]) assert.ok(!isNodeType(value))
})

test('a value that does not fit is refused with its reason', () => {
  // The same key can have other bounds in another type: a launchQuantization of 14 is too much for
  // a song but fits a clip. Lengths are in UTF-16 units, so 129 clef signs count as 258 and exceed
  // 256.
  const cases: [NodeType, key: string, value: unknown, error: string | null][] = [
    ['clip', 'warps', null, 'null not allowed'],
    ['clip', 'fades', null, null],
    ['song', 'tempo', null, 'null not allowed'],
    ['scene', 'tempo', null, null],
    ['scene', 'sigDen', null, null],
    ['song', 'tempo', '120', 'expected a finite number'],
    ['song', 'tempo', Infinity, 'expected a finite number'],
    ['song', 'sigNum', 2.5, 'expected an integer'],
    ['song', 'sigDen', 4, null],
    ['song', 'sigDen', '4', 'unexpected enum value'],
    ['song', 'sigDen', 3, 'unexpected enum value'],
    ['song', 'launchQuantization', 14, 'must be <= 13'],
    ['clip', 'launchQuantization', 14, null],
    ['clip', 'length', 2_000_000, 'must be <= 1576800'],
    ['note', 'pitch', 128, 'must be <= 127'],
    ['note', 'duration', 0, 'must be >= 0.000001'],
    ['note', 'duration', 0.000001, null],
    ['conflict', 'at', 1e15, 'must be <= 100000000000000'],
    ['track', 'name', 5, 'expected a string'],
    ['track', 'name', 'x'.repeat(256), null],
    ['track', 'name', '𝄞'.repeat(129), 'longer than 256 characters'],
    ['device', 'info', 'x'.repeat(4097), 'longer than 4096 characters'],
    ['track', 'mute', 1, 'expected a boolean'],
    ['track', 'group', 'abc', 'expected a node id'],
    // The quotes count: 78 characters reach the check, 79 don't.
    ['track', 'inType', 'x'.repeat(78), 'not a routing'],
    ['track', 'inType', 'x'.repeat(79), 'value too large'],
    ['clip', 'file', { ...FILE, tempo: 120 }, null],
    ['clip', 'file', { ...FILE, note: 'x'.repeat(262_144) }, 'value too large'],
  ]
  for (const [type, key, value, error] of cases) {
    // validateProps puts the type and key before the reason, while validateValue gives the bare
    // reason. An expected null stays null through the &&.
    const expected = error && `${type}.${key}: ${error}`
    assert.equal(validateProps(type, { [key]: value }), expected, `${type}.${key}`)
    assert.equal(validateValue(specFor(type, key)!, value), error)
  }
})

test('the first fault is the one that is named', () => {
  const clip = { view: 'session', kind: 'midi', scene: 'scene1', length: 4 }
  const { view: _view, ...noView } = clip
  // Given properties are checked before missing ones: { volume: 1 } is refused for the unknown
  // name although `view` is missing too. With two bad properties, the one given first is named. In
  // "set" mode nothing is required, so a lone name passes.
  const cases: [NodeType, props: object, mode: 'create' | 'set', error: string | null][] = [
    ['clip', clip, 'create', null],
    ['clip', { volume: 1 }, 'create', "unknown property 'volume' for clip"],
    ['clip', { name: 5, volume: 1 }, 'create', 'clip.name: expected a string'],
    ['clip', {}, 'create', 'clip.view is required'],
    ['clip', noView, 'create', 'clip.view is required'],
    ['clip', { view: 'session', kind: 'midi' }, 'create', 'clip.length is required'],
    ['clip', { ...clip, length: null }, 'create', 'clip.length: null not allowed'],
    ['clip', { name: 'A' }, 'set', null],
    ['track', { kind: 'audio' }, 'set', null],
  ]
  for (const [type, props, mode, error] of cases) {
    assert.equal(validateProps(type, { ...props }, mode), error)
  }
})

test('a set may not give what a create fixes', () => {
  const fixed = NODE_TYPES.flatMap((type) =>
    [...SCHEMA[type].props].filter(([, spec]) => spec.immutable).map(([key]) => `${type}.${key}`),
  )
  // The order is that of NODE_TYPES and, within a type, of its props. A track's `kind` isn't here,
  // which is why the test above may set it.
  assert.equal(
    fixed.join(' '),
    'clip.view clip.kind clip.take envelope.target device.className device.kind ' +
      'device.insertName lane.target lane.kind conflict.target conflict.kind',
  )
  // The value itself would be fine on create; the mode alone makes it fail. This message has no
  // "device." in front.
  assert.equal(
    validateProps('device', { className: 'Operator' }, 'set'),
    "property 'className' cannot be changed",
  )
})

test('names that every object inherits are unknown keys', () => {
  // The props are built with JSON.parse because it makes "__proto__" an own property, whereas an
  // object literal would treat that name as the prototype. The names with "nt:" and "ws:" try the
  // same on the tables behind a prefix.
  for (const key of ['__proto__', 'constructor', 'toString', 'nt:constructor', 'ws:toString']) {
    const props = JSON.parse(`{"${key}": 1}`) as Record<string, unknown>
    for (const type of NODE_TYPES) {
      assert.equal(specFor(type, key), null)
      assert.equal(validateProps(type, props, 'set'), `unknown property '${key}' for ${type}`)
    }
  }
})
