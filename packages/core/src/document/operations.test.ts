import assert from 'node:assert/strict'
import { test } from 'node:test'
import { claimedKeys, parseOp, parseOps } from './index.ts'
import type { DocOp } from './index.ts'

const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)])
const keys = (count: number): object =>
  Object.fromEntries(Array.from({ length: count }, (_, i) => [`p:${i}`, 0]))

test('an operation keeps its known fields and no others', () => {
  const create = { op: 'create', id: 'abcd', type: 'track', parent: 'song', props: {} }
  const ops: object[] = [
    create,
    { ...create, order: null },
    { ...create, order: 'a0', props: { a: nested(31) } },
    { op: 'delete', id: 'abcd' },
    { op: 'set', id: 'abcd', props: keys(4096) },
    { op: 'move', id: 'abcd', parent: 'song' },
    { op: 'move', id: 'abcd', parent: 'song', order: null },
    { op: 'splice', id: 'abcd', from: 0, to: 1, points: [[1, 0]] },
  ]
  for (const op of ops) assert.deepEqual(parseOp({ note: 'x', ...op }), op)
})

test('an operation of another shape is refused with a message', () => {
  const create = { op: 'create', id: 'abcd', type: 'track', parent: 'song', order: 'a0', props: {} }
  const set = { op: 'set', id: 'abcd', props: { name: 'x' } }
  const move = { op: 'move', id: 'abcd', parent: 'song' }
  const splice = { op: 'splice', id: 'abcd', from: 1, to: 2, points: [] }
  const cases: [raw: unknown, error: string][] = [
    [null, 'op must be an object'],
    [[], 'op must be an object'],
    [{ op: 'rename', id: 'ab' }, 'op.id invalid'],
    [{ op: 'rename', id: 'abcd' }, 'unknown op'],
    [{ ...create, type: 'Track' }, 'create.type invalid'],
    [{ ...create, parent: 'x' }, 'create.parent invalid'],
    [{ ...create, order: 'a10' }, 'create.order invalid'],
    [{ ...create, props: [] }, 'create.props must be an object'],
    [{ ...create, props: keys(4097) }, 'create.props too large'],
    [{ ...create, props: { a: nested(32) } }, 'create.props nested too deeply'],
    [{ ...create, props: { a: nested(5000) } }, 'create.props nested too deeply'],
    [{ ...set, props: null }, 'set.props must be an object'],
    [{ ...set, props: {} }, 'set.props is empty'],
    [{ ...set, props: keys(4097) }, 'set.props too large'],
    [{ ...set, props: { a: nested(32) } }, 'set.props nested too deeply'],
    [{ ...move, parent: null }, 'move.parent invalid'],
    [{ ...move, order: 1 }, 'move.order invalid'],
    [{ ...splice, from: 4 }, 'splice: from must not be after to'],
    [{ ...splice, points: [[3, 0]] }, 'splice: points must lie within [from, to]'],
  ]
  for (const [raw, error] of cases) assert.equal(parseOp(raw), error)
})

test('a batch is refused for its first bad operation', () => {
  const op: DocOp = { op: 'delete', id: 'abcd' }
  const batch = (count: number): DocOp[] => Array.from({ length: count }, () => op)
  assert.deepEqual(parseOps([op, { ...op, more: 1 }]), [op, op])
  assert.equal(parseOps({}), 'ops must be an array')
  assert.equal(parseOps([]), 'ops is empty')
  assert.equal(parseOps([op, op, 7, {}]), 'ops[2]: op must be an object')
  assert.equal((parseOps(batch(5000)) as DocOp[]).length, 5000)
  assert.equal(parseOps(batch(5001)), 'too many ops (max 5000)')
})

test('operations claim the keys that they write', () => {
  const cases: [DocOp, string[]][] = [
    [{ op: 'set', id: 'abcd', props: { name: 'x', color: 1 } }, ['name', 'color']],
    [{ op: 'move', id: 'abcd', parent: 'song' }, ['@move']],
    [{ op: 'splice', id: 'abcd', from: 0, to: 1, points: [] }, ['points']],
    [{ op: 'delete', id: 'abcd' }, []],
    [{ op: 'create', id: 'abcd', type: 'scene', parent: 'song', props: { name: 'x' } }, []],
  ]
  for (const [op, claimed] of cases) assert.deepEqual(claimedKeys(op), claimed)
})
