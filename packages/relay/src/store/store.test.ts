/*
 * Exercises the store through its public methods, with real SQL run against an in-memory database.
 * Each test opens a store of its own, so no rows carry over from one test to the next. `open`
 * pairs that store with a clock the test moves by hand, which makes times exact enough to compare
 * for equality. `addRoom` and `batch` derive hashes, ids and times from a session id or a number,
 * so the expected values can be worked out from the arguments.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type BatchRecord, Doc, type DocOp, newId } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { type BanEntry, Store } from './index.ts'

const DAY = 86_400_000

/**
 * Callers declare the result with `using`, which closes the store when the test's scope ends, also
 * after a failed assertion. With `:memory:` the store makes no folder, takes no lock and starts no
 * checkpoints.
 */
function open(): { store: Store; clock: ManualClock } & Disposable {
  const clock = new ManualClock()
  const store = new Store(':memory:', { clock })
  return { store, clock, [Symbol.dispose]: () => store.close() }
}

/**
 * The `0` in the hashes marks a session's first keys: replacements count on from `a-e1`, and
 * `a-e0` is what a lookup of old keys asks for.
 */
function addRoom(store: Store, id: string, createdAt = 0): void {
  store.createRoom({
    id,
    name: id,
    createdAt,
    editorKeyHash: `${id}-e0`,
    viewerKeyHash: `${id}-v0`,
  })
}

const batch = (seq: number, ops: DocOp[] = []): BatchRecord => ({
  seq,
  b: `batch-${seq}`,
  from: 'client-1',
  ops,
  actor: { name: 'Ann', color: '#ff5c5c', kind: 'live', peer: 'peer-1' },
  at: seq * 10,
  sum: '378c1493b8497de6',
})

test('a session comes back as it was stored, at its last batch', () => {
  using opened = open()
  const { store } = opened
  const keys = { editorKeyHash: 'e', viewerKeyHash: 'v', ownerKeyHash: 'o' }
  store.createRoom({ id: 'new', name: 'New', createdAt: 5, ...keys, kind: 'lite', liveMajor: 12 })
  addRoom(store, 'old', 7)
  store.appendBatch('new', batch(1))
  store.appendBatch('new', batch(2))

  // `updatedAt` comes from the last batch's own `at`, 2 * 10 = 20, and not from the clock.
  // `snapshotSeq` stays 0 until a snapshot is saved.
  const times = { createdAt: 5, updatedAt: 20, seq: 2, snapshotSeq: 0 }
  assert.deepEqual(store.getRoom('new'), {
    id: 'new',
    name: 'New',
    ...times,
    ...keys,
    kind: 'lite',
    liveMajor: 12,
  })
  assert.partialDeepStrictEqual(store.getRoom('old'), {
    updatedAt: 7,
    ownerKeyHash: null,
    kind: null,
    liveMajor: null,
  })
  assert.equal(store.getRoom('none'), null)
  assert.equal(store.countRooms(), 2)
})

test('unused sessions are found by their last batch, snapshot, load or change of keys', async () => {
  using opened = open()
  const { store, clock } = opened
  for (const id of ['a', 'b', 'c', 'd', 'e', 'f']) addRoom(store, id, clock.now())
  clock.run(DAY)
  const later = clock.now()
  store.appendBatch('b', { ...batch(1), at: later })
  store.touchRoom('c', later)
  // A touch with an earlier time must not move the last use back, or `c` would turn up among the
  // stale sessions below.
  store.touchRoom('c', 5)
  store.setKeys('d', 'x', 'y')
  assert.ok(await store.saveSnapshotAsync('e', Doc.empty(), 1, 0))
  store.touchRoom('f', later - 1)
  // The limit is exclusive: `b`, `c`, `d` and `e` were last used exactly at `later` and stay out,
  // while `f`, one millisecond earlier, is in.
  assert.deepEqual(store.staleRooms(later), [
    { id: 'a', updatedAt: later - DAY },
    { id: 'f', updatedAt: later - 1 },
  ])
  // One millisecond further all six sessions count as stale, so the 3 comes from the limit.
  assert.equal(store.staleRooms(later + 1, 3).length, 3)
})

test('a session knows its last 16 replaced keys, even when the clock was set back', () => {
  using opened = open()
  const { store, clock } = opened
  addRoom(store, 'a')
  for (let i = 1; i <= 10; i++) {
    store.setKeys('a', `a-e${i}`, `a-v${i}`)
    // Keys replaced from here on carry earlier times than those before. If the oldest were dropped
    // by time, the newest replacements would go first.
    if (i === 5) clock.setWall(clock.now() - DAY)
  }
  const known = Array.from({ length: 11 }, (_, i) => i).filter((i) => store.wasKey('a', `a-e${i}`))
  // Each change replaces two keys, editor and viewer, so 16 kept keys are the last 8 pairs: 2 to
  // 9. Key 10 is missing because it is still in use, not replaced.
  assert.deepEqual(known, [2, 3, 4, 5, 6, 7, 8, 9])
  assert.equal(store.getRoom('a')?.viewerKeyHash, 'a-v10')
})

test('the log gives batches back in order, each number once', () => {
  using opened = open()
  const { store } = opened
  addRoom(store, 'a')
  assert.equal(store.firstBatchSeq('a'), null)
  const ops: DocOp[] = [{ op: 'set', id: 'song', props: { name: 'é' } }]
  for (const seq of [1, 2, 3]) store.appendBatch('a', batch(seq, ops))
  // Numbers are counted per session, so 1 is free here although `a` has used it. No session `b`
  // was created: the log takes batches without one.
  store.appendBatch('b', batch(1))
  assert.throws(() => store.appendBatch('a', batch(3)))
  assert.deepEqual(store.batchesAfter('a', 1), [batch(2, ops), batch(3, ops)])
  // Counts characters, not bytes: the `é` makes this 47, where UTF-8 would take 48.
  const size = JSON.stringify(ops).length
  assert.deepEqual(store.logAfter('a', 0, 1), [{ batch: batch(1, ops), checksum: 2, size }])
  assert.equal(store.firstBatchSeq('a'), 1)
  assert.equal(store.findBatch('a', 'batch-2'), 2)
  assert.equal(store.findBatch('b', 'batch-2'), null)
})

test('a newer snapshot prunes old batches, an older one changes nothing', async () => {
  using opened = open()
  const { store } = opened
  addRoom(store, 'a')
  for (let seq = 1; seq <= 10; seq++) store.appendBatch('a', batch(seq))
  const doc = Doc.empty()
  assert.ok(store.saveSnapshotNow('a', doc, 8, 5))
  // Batches 6 to 8 stay although the snapshot holds them, because pruning goes by `keepAfterSeq`,
  // here 5, and not by the snapshot's number.
  assert.equal(store.firstBatchSeq('a'), 6)
  // The stored snapshot is at 8, so 7 is refused, and so is an equal 8 below. Neither call may
  // prune, even though both pass a higher `keepAfterSeq`.
  assert.equal(store.saveSnapshotNow('a', doc, 7, 6), false)
  assert.equal(await store.saveSnapshotAsync('a', doc, 8, 7), false)
  assert.equal(store.firstBatchSeq('a'), 6)
  assert.ok(store.saveSnapshotNow('a', doc, 10, 10))
  assert.partialDeepStrictEqual(store.getRoom('a'), { seq: 10, snapshotSeq: 10 })
  assert.deepEqual([store.loadDoc('a').seq, store.loadDoc('none').seq], [10, 0])
})

test('a snapshot holds the document as it was when asked for, while edits go on', async () => {
  using opened = open()
  const { store } = opened
  addRoom(store, 'a')
  const doc = Doc.empty()
  const tracks = Array.from({ length: 1000 }, () => newId())
  for (const id of tracks) {
    doc.apply({
      op: 'create',
      id,
      type: 'track',
      parent: 'song',
      order: 'a0',
      props: { kind: 'midi' },
    })
  }
  const sum = doc.checksum()
  // Not awaited on purpose: the pieces are taken from the document before this call returns, and
  // the edits below run while they are still being compressed.
  const saved = store.saveSnapshotAsync('a', doc, 1, 0)
  for (const id of tracks.slice(500)) {
    doc.apply({ op: 'set', id, props: { name: 'later' } })
    // Gives the background work a turn midway, so edits fall both before and after some of it has
    // run.
    if (id === tracks[700]) await new Promise(setImmediate)
  }
  doc.apply({ op: 'delete', id: tracks[999]! })
  assert.ok(await saved)
  assert.equal(store.loadDoc('a').doc.checksum(), sum)
  const { snapshot } = store.loadSnapshot('a')
  assert.equal(store.snapshotSize('a'), JSON.stringify(snapshot).length)
  // Shows that the edits did change the checksum; otherwise the comparison with `sum` above would
  // prove nothing.
  assert.notEqual(doc.checksum(), sum)
})

test('bans and secrets survive a reload, malformed rows are skipped', () => {
  using opened = open()
  const { store } = opened
  const ban = { id: 'ban-1', name: 'Eve', color: '#ffffff', by: 'Ann', at: 1, account: 'acc' }
  // In turn: a ban with nothing to recognise the person by, one whose time is a string, and no
  // object at all.
  const broken: unknown[] = [{ ...ban, account: undefined }, { ...ban, at: '1' }, null]
  store.saveBans('a', [ban, ...(broken as BanEntry[])])
  assert.deepEqual(store.loadBans('a'), [ban])
  assert.deepEqual(store.loadBans('b'), [])

  const words = new Map([
    ['__proto__', 'word-1'],
    ['peer-2', 'word-2'],
  ])
  store.savePeerWords('a', words)
  assert.deepEqual(store.loadPeerWords('a'), words)
  assert.deepEqual(store.loadPeerWords('b'), new Map())
})

test('a deleted session leaves nothing, and tells which files nobody needs any more', () => {
  using opened = open()
  const { store } = opened
  const version = { createdAt: 1, author: 'Ann', seq: 1, name: 'Set.als', size: 1 }
  const words = new Map([['peer-1', 'word']])
  const fill = (): void => {
    addRoom(store, 'a')
    store.appendBatch('a', batch(1))
    store.saveBans('a', [{ id: 'ban-1', name: 'Eve', by: 'Ann', at: 1, peer: 'x' }])
    store.savePeerWords('a', words)
    store.setKeys('a', 'x', 'y')
    for (const sha256 of ['mine', 'linked', 'saved']) store.linkBlob('a', sha256, 1)
    store.addVersion({ ...version, roomId: 'a', id: 'v-1', sha256: 'mine' })
    store.addVersion({ ...version, roomId: 'a', id: 'v-2', sha256: 'old', createdAt: 2 })
  }
  fill()
  // Linking a file again keeps its first size, 1.
  store.linkBlob('a', 'mine', 9)
  assert.equal(store.roomHasBlob('a', 'mine'), 1)
  assert.deepEqual(
    store.listVersions('a').map(({ id }) => id),
    ['v-2', 'v-1'],
  )
  addRoom(store, 'b')
  store.linkBlob('b', 'linked', 1)
  store.addVersion({ ...version, roomId: 'b', id: 'v-1', sha256: 'saved' })

  // `linked` is still linked by `b`, and `saved` is still in a version of `b`, so neither may be
  // given up yet. `old` is returned although only a version named it.
  assert.deepEqual(store.deleteRoom('a'), ['mine', 'old'])
  assert.equal(store.getRoom('a'), null)
  assert.equal(store.roomHasBlob('a', 'mine'), null)
  assert.deepEqual(
    [store.loadBans('a'), store.listVersions('a'), store.batchesAfter('a', 0)],
    [[], [], []],
  )
  assert.equal(store.loadPeerWords('a').size, 0)
  assert.equal(store.wasKey('a', 'a-e0'), false)
  assert.deepEqual(store.deleteRoom('b'), ['linked', 'saved'])
})

test('a closed store says so', () => {
  const { store } = open()
  assert.equal(store.ping(), true)
  store.close()
  // Closing twice must be harmless: SQLite's own `close` throws on a database that is no longer
  // open.
  store.close()
  assert.equal(store.ping(), false)
  // A save that ends after closing reports false instead of throwing, which matters for snapshots
  // compressed in the background.
  assert.equal(store.saveSnapshotNow('a', Doc.empty(), 1, 0), false)
})
