import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, readdir, rm, truncate } from 'node:fs/promises'
import { type ClientRequest, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, after, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { byteRange } from '@vantoro/core'
import { startRelay, testConfig } from '../index.ts'
import type { VersionRecord } from '../store/index.ts'
import { NO_ACCESS } from './requests.ts'

const MAX = 4000
const relay = await startRelay(testConfig({ maxBlobBytes: MAX }))
after(() => relay.close())

const sha = (bytes: Uint8Array): string => hash('sha256', bytes)
const take = Buffer.from(Array.from({ length: 1000 }, (_, i) => i))
const file = `/blobs/${sha(take)}`

function newSession({ rooms, url: address } = relay) {
  const { record, ...keys } = rooms.create('Song')
  const url = `${address}/api/rooms/${record.id}`
  const call = (
    method: string,
    path: string,
    body?: Uint8Array | object,
    headers: Record<string, string> = {},
    key = keys.editorKey,
  ) =>
    fetch(url + path, {
      method,
      headers: { authorization: `Bearer ${key}`, ...headers },
      body:
        body === undefined || body instanceof Uint8Array ? (body ?? null) : JSON.stringify(body),
    })
  /** An upload whose bytes go out when the test says so. */
  const startUpload = (path = file, size = take.length): ClientRequest => {
    const headers = { 'x-kestrin-key': keys.editorKey, 'content-length': size }
    const upload = request(url + path, { method: 'PUT', headers })
    upload.on('error', () => {})
    return upload
  }
  return { id: record.id, ...keys, call, startUpload }
}

async function answerOf(upload: ClientRequest): Promise<[status: number, body: unknown]> {
  const [response] = await once(upload, 'response')
  const chunks = await response.toArray()
  return [response.statusCode, JSON.parse(Buffer.concat(chunks).toString())]
}

const bytesOf = async (answer: Response) => Buffer.from(await answer.arrayBuffer())

test('a range of a file is one plain range, or the whole file', () => {
  const cases: [header: string | undefined, size: number, range: unknown][] = [
    [undefined, 1000, null],
    ['bytes=0-', 1000, { start: 0, end: 999 }],
    [' bytes=0-99999999 ', 1000, { start: 0, end: 999 }],
    ['bytes=-200', 1000, { start: 800, end: 999 }],
    ['bytes=-5000', 1000, { start: 0, end: 999 }],
    ['bytes=999-999', 1000, { start: 999, end: 999 }],
    ['bytes=-0', 1000, 'unsatisfiable'],
    ['bytes=5-2', 1000, 'unsatisfiable'],
    ['bytes=1000-', 1000, 'unsatisfiable'],
    ['bytes=0-', 0, 'unsatisfiable'],
    ['bytes=-1', 0, 'unsatisfiable'],
    ['bytes=-', 1000, null],
    ['bytes=0-1,5-9', 1000, null],
    ['items=0-5', 1000, null],
    ['bytes=0 - 5', 1000, null],
  ]
  for (const [header, size, range] of cases) assert.deepEqual(byteRange(header, size), range)
})

test('a file is read by the session that has it, and by no other', async () => {
  const ours = newSession()
  const theirs = newSession()
  const none = sha(Buffer.from('none'))
  const stored = await ours.call('PUT', file, take)
  assert.deepEqual([stored.status, await stored.json()], [201, { sha256: sha(take), size: 1000 }])

  const whole = await ours.call('GET', file, undefined, {}, ours.viewerKey)
  assert.deepEqual(await bytesOf(whole), take)
  assert.equal(whole.headers.get('etag'), `"${sha(take)}"`)
  assert.match(whole.headers.get('cache-control')!, /immutable/)
  const part = await ours.call('GET', file, undefined, { range: 'bytes=990-' })
  assert.deepEqual([part.status, await bytesOf(part)], [206, take.subarray(990)])
  assert.equal(part.headers.get('content-range'), 'bytes 990-999/1000')
  const beyond = await ours.call('GET', file, undefined, { range: 'bytes=1000-' })
  assert.deepEqual([beyond.status, beyond.headers.get('content-range')], [416, 'bytes */1000'])
  const head = await ours.call('HEAD', file)
  assert.deepEqual([head.status, head.headers.get('content-length')], [200, '1000'])

  const asked = { sha256: [sha(take), none, none] }
  const missing = async ({ call }: typeof ours) => (await call('POST', '/blobs', asked)).json()
  assert.deepEqual(await missing(ours), { missing: [none, none] })
  assert.deepEqual(await missing(theirs), { missing: [sha(take), none, none] })
  assert.equal((await theirs.call('GET', file)).status, 404)
})

test('an empty file is stored and served', async () => {
  const { call } = newSession()
  const empty = Buffer.alloc(0)
  assert.equal((await call('PUT', `/blobs/${sha(empty)}`, empty)).status, 201)
  const answer = await call('GET', `/blobs/${sha(empty)}`)
  assert.deepEqual([answer.status, answer.headers.get('content-length')], [200, '0'])
})

test('each wrong request has its own refusal', async () => {
  const { call, viewerKey } = newSession()
  const viewer = (method: string, path: string, body: object) =>
    call(method, path, body, {}, viewerKey)
  const list = (sha256: unknown) => call('POST', '/blobs', { sha256 })
  const large = Buffer.alloc(MAX + 1)
  const cases: [answer: Promise<Response>, status: number, error: string][] = [
    [call('PUT', file, take.subarray(1)), 400, 'content does not match sha256'],
    [call('PUT', `/blobs/${sha(large)}`, large), 413, 'file exceeds 4000 bytes'],
    [viewer('PUT', file, take), 403, 'this key is view-only'],
    [call('PUT', file, take, {}, 'wrong key'), 401, NO_ACCESS],
    [call('GET', file), 404, 'file not found'],
    [call('DELETE', file), 405, 'method not allowed'],
    [call('GET', '/blobs'), 405, 'method not allowed'],
    [call('GET', `${file}/parts`), 405, 'method not allowed'],
    [call('GET', `${file}/pieces`), 404, 'not found'],
    [list(Array(10_001).fill(sha(take))), 400, 'sha256: a list of at most 10000 file hashes'],
    [list([sha(take).toUpperCase()]), 400, 'sha256: a list of at most 10000 file hashes'],
    [viewer('POST', '/versions', {}), 403, 'this key is view-only'],
    [call('POST', '/versions', { sha256: 'x' }), 400, 'sha256 required'],
    [call('POST', '/versions', { sha256: sha(take) }), 409, 'upload the file to /blobs first'],
  ]
  for (const [answer, status, error] of cases) {
    const { status: got, ...response } = await answer.then(async (it) => ({
      status: it.status,
      ...((await it.json()) as object),
    }))
    assert.deepEqual([got, response], [status, { error }])
  }
})

test('a disk that is nearly full takes no more files, pictures and saved versions', async (t) => {
  const full = await startRelay(testConfig({ minFreeBytes: 2 ** 60 }))
  t.after(() => full.close())
  const { call } = newSession(full)
  const picture = Buffer.from(
    '89504e470d0a1a0a0000000d494844520000004000000040'.padEnd(66, '0'),
    'hex',
  )
  for (const answer of [
    await call('PUT', file, take),
    await call('PUT', `/pictures/${sha(picture)}`, picture),
    await call('POST', '/versions', { sha256: sha(take) }),
  ]) {
    const error = 'the session server is short of disk space'
    assert.deepEqual([answer.status, await answer.json()], [507, { error }])
  }
})

test('a download begins with its upload and resumes where it was cut', async () => {
  const { call, startUpload } = newSession()
  const waiting = call('GET', file, undefined, { 'x-kestrin-wait': '20000' })
  const upload = startUpload()
  upload.write(take.subarray(0, 600))
  const first = await waiting
  assert.equal(first.headers.get('x-kestrin-blob'), 'partial')
  const reader = first.body!.getReader()
  const { value: begin } = await reader.read()
  await reader.cancel()

  const rest = await call('GET', file, undefined, { range: `bytes=${begin!.length}-` })
  assert.equal(rest.status, 206)
  upload.end(take.subarray(600))
  assert.equal((await answerOf(upload))[0], 201)
  assert.deepEqual(Buffer.concat([begin!, await bytesOf(rest)]), take)
})

test('an upload that fails cuts its downloads short', async () => {
  const { call, startUpload } = newSession()
  const wrong = `/blobs/${sha(Buffer.from('something else'))}`
  for (const fail of [
    (upload: ClientRequest) => upload.destroy(),
    (upload: ClientRequest) => upload.end(take.subarray(600)),
  ]) {
    const upload = startUpload(wrong)
    upload.write(take.subarray(0, 600))
    const download = await call('GET', wrong, undefined, { 'x-kestrin-wait': '20000' })
    fail(upload)
    await assert.rejects(download.arrayBuffer())
    assert.equal((await call('GET', wrong)).status, 404)
  }
})

test('a session deleted and hosted again keeps the files that it uploads again', async () => {
  const old = newSession()
  await old.call('PUT', file, take)
  const next = newSession()
  const uploads = [
    old.call('DELETE', '', undefined, {}, old.ownerKey),
    next.call('PUT', file, take),
  ]
  assert.deepEqual(
    (await Promise.all(uploads)).map(({ status }) => status),
    [200, 201],
  )
  assert.deepEqual(await bytesOf(await next.call('GET', file)), take)
})

test('an upload into a session that is deleted meanwhile leaves nothing', async () => {
  const { id, ownerKey, call, startUpload } = newSession()
  const only = Buffer.from('only here')
  const upload = startUpload(`/blobs/${sha(only)}`, only.length)
  upload.write(only.subarray(0, 4))
  await call('GET', `/blobs/${sha(only)}`, undefined, { 'x-kestrin-wait': '20000' })
  assert.equal((await call('DELETE', '', undefined, {}, ownerKey)).status, 200)
  upload.end(only.subarray(4))
  assert.deepEqual(await answerOf(upload), [401, { error: NO_ACCESS }])
  assert.deepEqual(
    [relay.store.roomHasBlob(id, sha(only)), relay.store.isBlobUsed(sha(only))],
    [null, false],
  )
})

/** A relay whose files lie in a folder that the test can look into. */
async function relayInFolder(t: TestContext) {
  const dataDir = await mkdtemp(join(tmpdir(), 'vantoro-relay-'))
  const own = await startRelay(testConfig({ dataDir }))
  t.after(async () => {
    await own.close()
    await rm(dataDir, { recursive: true })
  })
  const files = async (): Promise<string[]> => {
    const folder = join(dataDir, 'files')
    const entries = await readdir(folder, { recursive: true, withFileTypes: true })
    return entries.filter((it) => it.isFile()).map((it) => join(it.parentPath, it.name))
  }
  return { own, files }
}

test('a file that the disk has lost is missing until someone uploads it again', async (t) => {
  const { own, files } = await relayInFolder(t)
  const { call } = newSession(own)
  const missing = async () => (await call('POST', '/blobs', { sha256: [sha(take)] })).json()
  await call('PUT', file, take)
  const [path] = await files()
  for (const lose of [() => truncate(path!, 10), () => rm(path!)]) {
    await lose()
    assert.equal((await call('GET', file)).status, 404)
    assert.deepEqual(await missing(), { missing: [sha(take)] })
    assert.equal((await call('PUT', file, take)).status, 201)
    assert.deepEqual(await missing(), { missing: [] })
    assert.deepEqual(await bytesOf(await call('GET', file)), take)
  }
})

test('a relay that stops deletes the files of a deleted session first', async (t) => {
  const { own, files } = await relayInFolder(t)
  const { id, ownerKey, call } = newSession(own)
  await Promise.all(
    Array.from({ length: 100 }, (_, i) => {
      const sample = Buffer.from(`sample ${i}`)
      return call('PUT', `/blobs/${sha(sample)}`, sample)
    }),
  )
  assert.equal((await files()).length, 100)
  const deletion = call('DELETE', '', undefined, {}, ownerKey).catch(() => {})
  while (own.rooms.record(id)) await setImmediate(null, { signal: t.signal })
  await own.close()
  await deletion
  assert.deepEqual(await files(), [])
})

test('a saved version names a file of the session', async () => {
  const { id, call } = newSession()
  await call('PUT', file, take)
  const save = async (fields: object) => {
    const answer = await call('POST', '/versions', { sha256: sha(take), ...fields })
    return ((await answer.json()) as { version: VersionRecord }).version
  }
  const plain = await save({ author: ' \u0000', name: 7, seq: 2 ** 60 })
  const { id: versionId, createdAt, ...rest } = plain
  assert.match(versionId, /^\w{16}$/)
  assert.ok(Math.abs(createdAt - Date.now()) < 10_000)
  const size = take.length
  const named = { author: 'unknown', name: 'Live Set.als', seq: 0 }
  assert.deepEqual(rest, { roomId: id, sha256: sha(take), size, ...named })
  const full = await save({ author: 'a'.repeat(70), name: ' Song.als ', seq: 12 })
  assert.deepEqual([full.author, full.name, full.seq], ['a'.repeat(64), 'Song.als', 12])
  const { versions } = (await (await call('GET', '/versions')).json()) as { versions: object[] }
  assert.equal(versions.length, 2)
})

test('a large file goes on where its connection broke, and others read it meanwhile', async (t) => {
  const large = await startRelay(testConfig())
  t.after(() => large.close())
  const { call, editorKey, id } = newSession(large)
  const bytes = Buffer.alloc(20 * 2 ** 20, 'a long take')
  const parts = `/blobs/${sha(bytes)}/parts`
  const begin = async (): Promise<Record<string, any>> =>
    (await call('POST', parts, { size: bytes.length })).json() as Promise<object>
  const { upload, partBytes, parts: none } = await begin()
  assert.deepEqual(none, [])
  const headers = { 'x-kestrin-upload': upload }
  const send = async (part: number): Promise<number> => {
    const body = bytes.subarray((part - 1) * partBytes, part * partBytes)
    return (await call('PUT', `${parts}/${part}`, body, headers)).status
  }
  assert.equal(await send(2), 409)
  const wait = { 'x-kestrin-wait': '5000' }
  const heard = call('GET', `/blobs/${sha(bytes)}`, undefined, wait).then(bytesOf)

  const cut = request(`${large.url}/api/rooms/${id}${parts}/1`, {
    method: 'PUT',
    headers: { ...headers, 'x-kestrin-key': editorKey, 'content-length': partBytes },
  })
  cut.on('error', () => {})
  await new Promise((resolve) => cut.write(bytes.subarray(0, 5_000_000), resolve))
  cut.destroy()
  assert.equal(await send(1), 201)
  assert.deepEqual(await begin(), { upload, partBytes, parts: [1] })
  assert.equal((await call('POST', `${parts}/done`)).status, 409)
  assert.equal(await send(2), 201)
  assert.equal((await call('POST', `${parts}/done`)).status, 201)
  assert.ok((await heard).equals(bytes))
  assert.deepEqual(await begin(), { done: true })
})
