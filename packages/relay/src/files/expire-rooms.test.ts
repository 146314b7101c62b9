import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { hash } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { noopLogger } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { Metrics } from '../metrics.ts'
import { RoomManager } from '../room/index.ts'
import { Store } from '../store/index.ts'
import { BlobStore, forgetSession, startExpiry } from './index.ts'
import { expireRooms } from './expire-rooms.ts'

const DAY = 24 * 60 * 60 * 1000

async function newRelay(t: TestContext) {
  const clock = new ManualClock()
  const store = new Store(':memory:', { clock })
  const dir = await mkdtemp(join(tmpdir(), 'vantoro-expiry-'))
  t.after(() => rm(dir, { recursive: true }))
  const blobs = new BlobStore(dir, { inUse: (sha256) => store.isBlobUsed(sha256) })
  const rooms = new RoomManager(store, noopLogger, new Metrics(), { clock })
  const logged: unknown[] = []
  const log = { ...noopLogger, info: (_: string, fields?: object) => logged.push(fields) }
  const deps = { store, rooms, blobs, log }
  /** A session with files, named by their content. */
  const session = async (...files: string[]): Promise<string> => {
    const { id } = rooms.create('Song').record
    for (const file of files) {
      const bytes = Buffer.from(file)
      const stored = (size: number) => store.linkBlob(id, hash('sha256', bytes), size)
      await blobs.put([bytes], hash('sha256', bytes), 100, { room: id, size: bytes.length, stored })
    }
    return id
  }
  const files = async () => {
    const entries = await readdir(dir, { recursive: true })
    return entries.filter((name) => name.length > 64).length
  }
  return { clock, deps, files, logged, rooms, session, store }
}

test('an unused session goes with the files that no other session uses', async (t) => {
  const { clock, deps, files, logged, rooms, session } = await newRelay(t)
  const old = await session('kick', 'snare', 'old take')
  clock.run(20 * DAY)
  const recent = await session('kick', 'snare')
  clock.run(11 * DAY + 1)
  assert.deepEqual(await expireRooms(deps, 0, clock.now()), { rooms: 0, files: 0 })
  assert.deepEqual(await expireRooms(deps, 30 * DAY, clock.now()), { rooms: 1, files: 1 })
  assert.deepEqual(logged, [{ room: old, unusedDays: 31, files: 1 }])
  assert.deepEqual([rooms.record(old), rooms.record(recent)?.id, await files()], [null, recent, 2])
})

test('a session stays when someone came back to it, even during the pass', async (t) => {
  const { clock, deps, rooms, session } = await newRelay(t)
  await session('a file whose deletion takes a moment')
  const back = await session()
  clock.run(31 * DAY)
  const pass = expireRooms(deps, 30 * DAY, clock.now())
  rooms.get(back)
  assert.equal((await pass).rooms, 1)
  assert.ok(rooms.record(back))
})

test('sessions expire at the start and every six hours until the relay stops', async (t) => {
  const { clock, deps, rooms, session } = await newRelay(t)
  const first = await session()
  clock.run(2 * DAY)
  const second = await session()
  const stop = startExpiry(deps, DAY, clock)
  assert.deepEqual([rooms.record(first), rooms.record(second)?.id], [null, second])
  clock.run(DAY + 1)
  assert.ok(rooms.record(second))
  clock.run('6 h')
  assert.equal(rooms.record(second), null)
  await stop()
  assert.equal(clock.pending, 0)
})

test('a session in use for longer than the limit stays when its people have just left', async (t) => {
  const { clock, deps, rooms, session } = await newRelay(t)
  const id = await session()
  let inUse = true
  rooms.inUse = () => inUse
  for (let day = 0; day < 9; day++) {
    clock.run(DAY)
    await expireRooms(deps, 7 * DAY, clock.now())
  }
  inUse = false
  await expireRooms(deps, 7 * DAY, clock.now())
  assert.ok(rooms.record(id))
})

test('files whose deletion was cut off go when the relay starts again', async (t) => {
  const { clock, deps, files, session, store } = await newRelay(t)
  const id = await session('kick', 'snare')
  store.deleteRoom(id)
  assert.equal(await files(), 2)
  const stop = startExpiry(deps, 0, clock)
  while (store.deletions().length > 0) await setImmediate()
  assert.equal(await files(), 0)
  await stop()
})

test('on a full disk a session can still be deleted', async (t) => {
  const { deps, files, rooms, session, store } = await newRelay(t)
  const id = await session('kick')
  const deleteRoom = store.deleteRoom.bind(store)
  store.deleteRoom = (room) => {
    if (
      readdirSync(deps.blobs.dir, { recursive: true, encoding: 'utf8' }).some(
        (name) => name.length > 64,
      )
    )
      throw new Error('database or disk is full')
    return deleteRoom(room)
  }
  await forgetSession(deps, id)
  assert.deepEqual([rooms.record(id), await files()], [null, 0])
})
