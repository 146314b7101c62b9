/*
 * Checks three lookups that merging relies on: who last wrote a key, which node a reference names,
 * and which id a conflict gets. The first replays a few batches through `provenanceOf` and asks
 * for writers afterwards; the other two are plain calls, and no state is shared between the tests.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MOVE_KEY } from '../document/index.ts'
import type { DocOp } from '../document/index.ts'
import { conflictId } from './conflict-records.ts'
import { NODE_KEY, provenanceOf } from './provenance.ts'
import { refTarget } from './references.ts'

test('the last to write a key is its writer', () => {
  const batch = (name: string, ...ops: DocOp[]) => {
    return { actor: { name, color: '#fff', kind: 'live' as const }, ops }
  }
  // Batches are replayed in this order, so Ben's later `set` takes over `name` of t001 while
  // `mute` stays Ann's. The callback makes Ann the one whose writes count as own.
  const provenance = provenanceOf(
    [
      batch(
        'Ann',
        {
          op: 'create',
          id: 't001',
          type: 'track',
          parent: 'song',
          props: { name: 'A', mute: true },
        },
        { op: 'splice', id: 'l001', from: 0, to: 1, points: [] },
      ),
      batch('Ben', { op: 'set', id: 't001', props: { name: 'B' } }, { op: 'delete', id: 'c001' }),
      batch('Ben', { op: 'splice', id: 'l002', from: 0, to: 1, points: [] }),
      batch('Ann', { op: 'splice', id: 'l002', from: 8, to: 9, points: [] }),
    ],
    ({ actor }) => actor.name === 'Ann',
  )
  const ann = { name: 'Ann', own: true }
  const ben = { name: 'Ben', own: false }
  // A delete writes only NODE_KEY, so c001 has a writer there but null for MOVE_KEY, just as an id
  // that no batch touched.
  const writers = [
    ['t001', 'name', ben],
    ['t001', 'mute', ann],
    ['t001', NODE_KEY, ann],
    ['t001', MOVE_KEY, ann],
    ['l001', 'points', ann],
    // What Ben drew elsewhere in the lane is still his.
    ['l002', 'points', ben],
    ['c001', NODE_KEY, ben],
    ['c001', MOVE_KEY, null],
    ['gone', 'name', null],
  ] as const
  for (const [id, key, writer] of writers) assert.deepEqual(provenance.writer(id, key), writer)
})

test('references name their nodes', () => {
  // A send carries its node's id in the key, so its value doesn't matter; the other keys carry it
  // in the value, if at all.
  const cases = [
    ['send:r001', 0.5, 'r001'],
    ['ov:send:r001', false, 'r001'],
    ['group', 'g001', 'g001'],
    ['group', null, null],
    ['inType', 't:t001', 't001'],
    ['outType', 'main', null],
    ['inCh', 't:t001', null],
  ] as const
  for (const [key, value, id] of cases) assert.equal(refTarget(key, value), id, key)
})

test('a conflict has one id in whatever order its keys come', () => {
  assert.equal(
    conflictId('ann', 't001', 'value', ['b', 'a']),
    conflictId('ann', 't001', 'value', ['a', 'b']),
  )
  assert.notEqual(
    conflictId('ann', 't001', 'value', ['a']),
    conflictId('ben', 't001', 'value', ['a']),
  )
})
