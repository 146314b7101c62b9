import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PendingChanges } from './pending-changes.ts'
import { Tree } from './tree.ts'

test('a made-up value for one report gives way to the real one when that is asked for', () => {
  const pending = new PendingChanges()
  const tree = new Tree((change) => pending.note(change))
  const reported = () => pending.take(tree, () => true).upserts[0]?.props
  tree.add({ id: 'max', type: 'device', parent: null, props: { _blobsig: 'drawn' } })
  pending.addExtra('max', '_blobsig', 'empty')
  assert.deepEqual(reported(), { _blobsig: 'empty' })
  pending.addExtra('max', '_blobsig', 'empty')
  pending.include('max', ['_blobsig'])
  assert.deepEqual(reported(), { _blobsig: 'drawn' })
})
