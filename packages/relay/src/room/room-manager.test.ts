import assert from 'node:assert/strict'
import { test } from 'node:test'
import { TestSession, addTrack, set } from './session.testing.ts'

test('each key grants its role', () => {
  const { rooms } = new TestSession()
  const { record, editorKey, viewerKey, ownerKey } = rooms.create('Song')
  assert.equal(rooms.authenticate(record, editorKey), 'editor')
  assert.equal(rooms.authenticate(record, viewerKey), 'viewer')
  assert.equal(rooms.authenticate(record, ownerKey), null)
  assert.deepEqual(
    [rooms.isOwner(record, ownerKey), rooms.isHostKey(record, ownerKey)],
    [true, true],
  )
  assert.equal(rooms.isOwner(record, editorKey), false)
  const old = { ...record, ownerKeyHash: null }
  assert.deepEqual([rooms.isOwner(old, editorKey), rooms.isHostKey(old, editorKey)], [true, false])

  const keys = rooms.rekey(record)
  const now = rooms.record(record.id)!
  assert.deepEqual([rooms.authenticate(now, editorKey), rooms.wasKey(now, editorKey)], [null, true])
  assert.deepEqual(
    [rooms.authenticate(now, keys.viewer), rooms.wasKey(now, keys.viewer)],
    ['viewer', false],
  )
})

test('a relay takes no more sessions than it may', () => {
  const { rooms } = new TestSession({ maxRooms: 2 })
  rooms.create('Second')
  assert.throws(() => rooms.create('Third'), {
    status: 503,
    message: 'This session server has reached its limit of 2 sessions.',
  })
})

test('a session nobody is in leaves memory after five minutes, and nothing is lost', async () => {
  const session = new TestSession()
  const { clock, rooms } = session
  rooms.start()
  const ann = session.join('ann1')
  ann.submit('b001', [addTrack('t001')])
  clock.run('1 h')
  assert.ok(rooms.inUse(session.id))
  rooms.forget(session.id)
  assert.equal(rooms.stats().loaded, 1)
  session.room.leave('ann1')
  clock.run('5 min')
  assert.equal(rooms.stats().loaded, 1)
  clock.run('30 s')
  assert.equal(rooms.stats().loaded, 0)
  await session.counts('kestrin_snapshots_total')
  assert.equal(rooms.record(session.id)!.snapshotSeq, 1)
  assert.equal(session.room.nodeCount, 3)
})

test('a relay that is killed repeatedly still writes a snapshot eventually', async () => {
  const session = new TestSession({ snapshotEvery: 4 })
  for (const b of ['b001', 'b002', 'b003', 'b004']) {
    const ann = session.join('ann1')
    ann.submit(b, [addTrack(b)])
    session.room.leave('ann1')
    // Without a snapshot, as after a kill.
    session.rooms.forget(session.id)
  }
  await session.counts('kestrin_snapshots_total')
  assert.equal(session.store.loadSnapshot(session.id).seq, 4)
})

test('a snapshot that failed is retried after the next batch', async (t) => {
  const session = new TestSession({ snapshotEvery: 2 })
  const ann = session.join('ann1')
  const save = t.mock.method(session.store, 'saveSnapshot', () => {
    throw new Error('disk full')
  })
  ann.submit('b001', [addTrack('t001')])
  ann.submit('b002', [set('t001', { name: 'a' })])
  assert.equal(session.room.unsnapshotted, 0)
  await session.counts('kestrin_snapshot_failures_total')
  assert.equal(session.room.unsnapshotted, 2)
  save.mock.restore()
  ann.submit('b003', [set('t001', { name: 'b' })])
  await session.counts('kestrin_snapshots_total')
  assert.equal(session.store.loadSnapshot(session.id).seq, 3)
})

test('a relay that stops says why, and its snapshot holds the last batch', () => {
  for (const why of ['restart', 'host-left'] as const) {
    const session = new TestSession()
    session.rooms.start()
    const hana = session.join('host', { host: true })
    const ben = session.join('ben1')
    hana.submit('b001', [addTrack('t001')])
    ben.heard.length = 0
    session.rooms.shutdown(why)
    const told = ben.heard.map((message) => ('code' in message ? message.code : message.t))
    if (why === 'restart') assert.deepEqual([told, ben.closed?.code], [['shutdown'], 1012])
    else assert.deepEqual([told, ben.closed?.code], [['peer-leave', 'host_left'], 4002])
    assert.equal(session.store.loadSnapshot(session.id).seq, 1)
    assert.equal(session.clock.pending, 0)
  }
})

test('deleting a session disconnects its peers', () => {
  const session = new TestSession()
  const ann = session.join('ann1')
  session.rooms.remove(session.id)
  assert.deepEqual(ann.closed, { code: 4404, reason: 'session removed' })
  assert.equal(session.rooms.stats().loaded, 0)
})
