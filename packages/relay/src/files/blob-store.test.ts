import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import fs from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { type TestContext, test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import { ManualClock } from '@vantoro/core/testing'
import { BlobStore, type UploadInto } from './index.ts'
import type { BlobStoreOptions } from './blob-store.ts'

const sha = (bytes: Uint8Array): string => hash('sha256', bytes)
const kick = Buffer.from('a kick drum')

async function newStore(t: TestContext, options?: BlobStoreOptions): Promise<BlobStore> {
  const dir = await fs.mkdtemp(join(tmpdir(), 'vantoro-files-'))
  t.after(() => fs.rm(dir, { recursive: true }))
  return new BlobStore(dir, options)
}

async function filesIn(store: BlobStore): Promise<string[]> {
  const entries = await fs.readdir(store.dir, { recursive: true, withFileTypes: true })
  return entries.filter((entry) => entry.isFile()).map((entry) => entry.name)
}

/** A body whose bytes arrive when the test says so. */
function slowBody() {
  const stream = new TransformStream<Uint8Array, Uint8Array>()
  const writer = stream.writable.getWriter()
  return { body: stream.readable, send: writer.write.bind(writer), end: () => writer.close() }
}

const into = (size: number, stored: UploadInto['stored'] = () => {}): UploadInto => ({
  room: 'amber-chord-417',
  size,
  stored,
})

test('a file is kept once, under its hash, for every session that uploads it', async (t) => {
  const store = await newStore(t)
  const links: number[] = []
  const upload = () =>
    store.put(
      [kick],
      sha(kick),
      100,
      into(11, (size) => links.push(size)),
    )
  assert.deepEqual(await Promise.all([upload(), upload()]), [11, 11])
  assert.deepEqual(links, [11, 11])
  assert.deepEqual(await filesIn(store), [sha(kick)])
  assert.deepEqual(await buffer(store.read(sha(kick))), kick)
  assert.deepEqual(await buffer(store.read(sha(kick), { start: 2, end: 5 })), kick.subarray(2, 6))
  assert.deepEqual([await store.remove(sha(kick)), await store.remove(sha(kick))], [true, false])
})

test('what is refused leaves nothing behind', async (t) => {
  const store = await newStore(t)
  const broken = async function* () {
    yield kick
    throw new Error('the line broke')
  }
  const cases: [put: () => Promise<number>, failure: object][] = [
    [() => store.put([kick], 'a'.repeat(63), 100), { status: 400, message: 'invalid sha256' }],
    [
      () => store.put([kick, Buffer.from('!')], sha(kick), 100),
      { status: 400, message: 'content does not match sha256' },
    ],
    [() => store.put([kick], sha(kick), 10), { status: 413, message: 'file exceeds 10 bytes' }],
    [() => store.put(broken(), sha(kick), 100), { message: 'the line broke' }],
  ]
  for (const [put, failure] of cases) await assert.rejects(put, failure)
  assert.deepEqual(await filesIn(store), [])
})

test('an upload can be read along, but for its last byte until it is verified', async (t) => {
  const store = await newStore(t)
  for (const good of [true, false]) {
    const { body, send, end } = slowBody()
    const name = sha(good ? kick : Buffer.from('something else'))
    const put = store.put(body, name, 100, into(kick.length))
    await send(kick)
    const upload = await store.waitForUpload('amber-chord-417', name, 1000)
    const reader = upload!.read(0)
    let read = ''
    while (read.length < kick.length - 1) {
      read += Buffer.from((await reader.next()).value!).toString()
    }
    assert.equal(read, 'a kick dru')
    const [last, stored] = await Promise.allSettled([reader.next(), put, end()])
    if (good) {
      assert.deepEqual(last, {
        status: 'fulfilled',
        value: { value: Uint8Array.of(109), done: false },
      })
      assert.equal((await reader.next()).done, true)
      assert.deepEqual(await buffer(upload!.read(2, 5)), kick.subarray(2, 6))
    } else {
      assert.equal(last.status, 'rejected')
      assert.deepEqual(last, stored)
    }
    assert.equal(store.uploading('amber-chord-417', name), null)
  }
})

test('when the first of two uploads fails, the second is read', async (t) => {
  const store = await newStore(t)
  const begin = async () => {
    const { body, send, end } = slowBody()
    const put = store.put(body, sha(kick), 100, into(kick.length))
    await send(kick.subarray(0, 2))
    return { put, send, end }
  }
  const first = await begin()
  const second = await begin()
  await Promise.all([assert.rejects(first.put), first.end()])
  const read = buffer(store.uploading('amber-chord-417', sha(kick))!.read(0))
  await second.send(kick.subarray(2))
  await Promise.all([second.put, second.end()])
  assert.deepEqual(await read, kick)
  assert.equal(store.uploading('amber-chord-417', sha(kick)), null)
})

test('a file that is uploaded while it is being deleted stays', async (t) => {
  const named = new Set<string>()
  const store = await newStore(t, { inUse: (sha256) => named.has(sha256) })
  await store.put([kick], sha(kick), 100)

  // The deletion comes when the second upload has just found the file in its place.
  let removal = Promise.resolve(true)
  const stat = fs.stat
  t.mock.method(fs, 'stat', async (path: string) => {
    const found = await stat(path)
    if (path === store.path(sha(kick))) {
      removal = store.remove(sha(kick))
      await setTimeout(20)
    }
    return found
  })
  const link = into(kick.length, () => named.add(sha(kick)))
  await store.put([kick], sha(kick), 100, link)
  assert.equal(await removal, false)
  assert.deepEqual(await filesIn(store), [sha(kick)])
})

test('a file that a power cut left short is replaced by the next upload', async (t) => {
  const store = await newStore(t)
  await store.put([kick], sha(kick), 100)
  await fs.truncate(store.path(sha(kick)), 4)
  await store.put([kick], sha(kick), 100)
  assert.deepEqual(await buffer(store.read(sha(kick))), kick)
})

test('a file that another program holds for a moment is stored and sent once it is free', async (t) => {
  const store = await newStore(t)
  const failing = (code: string) => () => Promise.reject(Object.assign(new Error(code), { code }))
  const rename = t.mock.method(fs, 'rename')
  rename.mock.mockImplementationOnce(failing('EBUSY'), 0)
  rename.mock.mockImplementationOnce(failing('EPERM'), 1)
  assert.equal(await store.put([kick], sha(kick), 100), kick.length)
  assert.equal(rename.mock.callCount(), 3)
  t.mock.method(fs, 'open').mock.mockImplementationOnce(failing('EBUSY'))
  syncBuiltinESMExports()
  assert.deepEqual(await buffer(store.read(sha(kick))), kick)

  await store.remove(sha(kick))
  rename.mock.mockImplementationOnce(failing('ENOSPC'), 3)
  const full = { status: 507, message: "the session server's disk is full" }
  await assert.rejects(store.put([kick], sha(kick), 100), full)
  assert.deepEqual(await filesIn(store), [])
})

test('a download can wait for its upload', async (t) => {
  const clock = new ManualClock()
  const store = await newStore(t, { clock })
  const wait = (ms: number, cancel?: AbortSignal) =>
    store.waitForUpload('amber-chord-417', sha(kick), ms, cancel)
  assert.equal(await wait(0), null)

  const timedOut = wait(2000)
  clock.run('2 s')
  assert.equal(await timedOut, null)

  const leaving = new AbortController()
  const left = wait(2000, leaving.signal)
  leaving.abort()
  assert.equal(await left, null)

  const waiting = wait(2000)
  await store.put([kick], sha(kick), 100, into(kick.length))
  assert.equal((await waiting)!.size, kick.length)
  assert.equal(clock.pending, 0)
})

test('uploads leave a floor of free space', async (t) => {
  const MIB = 1024 * 1024
  let measured = 0
  const clock = new ManualClock()
  const free = async () => (measured++, 1500 * MIB)
  const store = await newStore(t, { minFreeBytes: 1024 * MIB, free, clock })
  const first = await store.room(400 * MIB)
  assert.deepEqual([first.ok, (await store.room(200 * MIB)).ok, measured], [true, false, 1])
  first.done()
  first.done()
  assert.equal((await store.room(476 * MIB)).ok, true)
  assert.equal((await store.room(1)).ok, false)
  assert.equal((await (await newStore(t)).room(Infinity)).ok, true)
})

test('startup removes incomplete uploads', async (t) => {
  const store = await newStore(t)
  await fs.mkdir(join(store.dir, 'tmp'))
  await fs.writeFile(join(store.dir, 'tmp', `${sha(kick)}.0123456789ab.part`), 'a ki')
  await store.put([kick], sha(kick), 100)
  await store.clean()
  assert.deepEqual(await filesIn(store), [sha(kick)])
})
