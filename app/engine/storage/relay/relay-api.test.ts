import assert from 'node:assert/strict'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import { startRelay, testConfig } from '@vantoro/relay'
import type { RelayTransport } from '../../access/index.ts'
import { serve } from '../../access/loopback.testing.ts'
import { sha256Hex } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { RelayApi } from './index.ts'

/** One black pixel. */
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNgAAAAAgABSK+kcQAAAABJRU5ErkJggg==',
  'base64',
)

test('a session of a real relay: its files, versions and pictures', async (t) => {
  const relay = await startRelay(testConfig())
  t.after(() => relay.close())
  const folder = temporaryFolder(t)
  const api = new RelayApi(`${relay.url}//`)
  const { room, editorKey: key, links } = await api.createRoom('Night Drive')
  assert.equal(links.editor, `${relay.url}/r/${room.id}#k=${key}`)

  const take = Buffer.alloc(300_000, 'take')
  const sha256 = sha256Hex(take)
  await writeFile(join(folder, 'take.wav'), take)
  assert.deepEqual(await api.missingBlobs(room.id, key, [sha256]), [sha256])
  await api.uploadBlob(room.id, key, sha256, join(folder, 'take.wav'), take.length)
  assert.deepEqual(await api.missingBlobs(room.id, key, [sha256]), [])
  assert.equal(await api.hasBlob(room.id, key, sha256), true)
  assert.equal(await api.hasBlob(room.id, key, sha256Hex(PICTURE)), false)
  await api.downloadBlob(room.id, key, sha256, join(folder, 'new', 'copy.wav'))
  assert.ok((await readFile(join(folder, 'new', 'copy.wav'))).equals(take))

  const saved = { sha256, name: 'Song.als', author: 'Ann', seq: 0 }
  const { version } = await api.addVersion(room.id, key, saved)
  assert.deepEqual((await api.listVersions(room.id, key)).versions, [version])
  assert.equal(version.size, take.length)

  await api.putPicture(room.id, key, sha256Hex(PICTURE), Uint8Array.from(PICTURE))
  const picture = await api.getPicture(room.id, key, sha256Hex(PICTURE), 0)
  assert.ok(PICTURE.equals(picture))
  await assert.rejects(api.roomInfo(room.id, 'wrong'), { name: 'ApiError', status: 401 })
})

test('an answer without an end is given up, whatever the link leads to', async (t) => {
  const { url } = await serve(t, (_request, response) => {
    const more = (): void => {
      while (!response.destroyed && response.write(Buffer.alloc(1_000_000, ' ')));
    }
    response.on('drain', more)
    more()
  })
  await assert.rejects(new RelayApi(url).info(), /the answer is too large/)
})

test("what isn't a file's hash never becomes a request", async (t) => {
  let requests = 0
  const { url } = await serve(t, (_request, response) => {
    requests++
    response.end()
  })
  const api = new RelayApi(url)
  for (const hash of ['../../../api/info', 'A'.repeat(64), 'a'.repeat(63), `${'a'.repeat(64)}\n`]) {
    const attempts = [
      api.hasBlob('room', 'key', hash),
      api.missingBlobs('room', 'key', ['a'.repeat(64), hash]),
      api.uploadBlob('room', 'key', hash, import.meta.filename, 1),
      api.downloadBlob('room', 'key', hash, '/nowhere/file'),
      api.putPicture('room', 'key', hash, new Uint8Array(1)),
      api.getPicture('room', 'key', hash, 0),
    ]
    for (const attempt of attempts) await assert.rejects(attempt, { name: 'ApiError', status: 400 })
  }
  assert.equal(requests, 0)
})

test("refusals carry the relay's message, and unexpected responses are reported", async (t) => {
  const answers: Record<string, [status: number, body: string]> = {
    '/api/rooms/full': [507, '{"error":"no space"}'],
    '/api/rooms/html': [503, '<html>'],
    '/api/rooms/list': [200, '[]'],
    '/api/rooms/half': [200, '{"room":{"id":"a"},"seq":1,"peers":[]}'],
    '/api/rooms/path/versions': [200, '{"versions":[{"sha256":"../../../song","size":1}]}'],
    '/api/rooms/endless/versions': [200, `{"versions":[{"sha256":"${'a'.repeat(64)}"}]}`],
    '/api/rooms/old/blobs': [405, ''],
    '/api/account/storage': [200, '{"bytes":"many"}'],
    '/api/account/storage/a%2Fb': [200, '{"deleting":true}'],
  }
  const { url } = await serve(t, (request, response) => {
    const [status, body] = answers[request.url!]!
    response.writeHead(status).end(body)
  })
  const api = new RelayApi(url)
  const strange = { status: 502, message: /in a way this app doesn't understand: is it a Vantoro/ }
  await assert.rejects(api.roomInfo('full', 'key'), { status: 507, message: 'no space' })
  await assert.rejects(api.roomInfo('html', 'key'), { message: '503 Service Unavailable' })
  const former = await serve(t, (request, response) => {
    response.writeHead(301, { Location: url + request.url }).end()
  })
  await assert.rejects(new RelayApi(former.url).roomInfo('full', 'key'), {
    message: `${former.url} leads to ${url}: use that address`,
  })
  await assert.rejects(api.roomInfo('list', 'key'), strange)
  await assert.rejects(api.roomInfo('half', 'key'), strange)
  for (const room of ['path', 'endless'])
    await assert.rejects(api.listVersions(room, 'key'), strange, room)
  await assert.rejects(api.accountStorage('pass'), strange)
  await assert.rejects(new RelayApi('http://127.0.0.1:6000').info(), {
    status: 0,
    message: /:6000 \(web connections to this port are blocked: choose another\)$/,
  })
  assert.equal(await api.missingBlobs('old', 'key', []), null)
  assert.deepEqual(await api.removeAccountSession('pass', 'a/b'), { deleting: true })
})

test('a server that a link names sends no request on to another in the network', async (t) => {
  let asked = 0
  const router = await serve(t, (_request, response) => {
    asked++
    response.end('{}')
  })
  const { url } = await serve(t, (_request, response) => {
    response.writeHead(307, { Location: `${router.url}/settings?restart=1` }).end()
  })
  const api = new RelayApi(url)
  const page = { status: 502, message: /this network may want a login first/ }
  await assert.rejects(api.info(), page)
  await assert.rejects(api.missingBlobs('room', 'key', []), page)
  assert.equal(asked, 0)
})

test("a captive portal's login page never counts as success", async (t) => {
  const folder = temporaryFolder(t)
  const { url } = await serve(t, (request, response) => {
    request.resume()
    const status = request.url!.includes('sent-there') ? 302 : 200
    response
      .writeHead(status, { 'Content-Type': 'text/html', Location: '/' })
      .end('<!doctype html>')
  })
  const api = new RelayApi(url)
  const hash = 'a'.repeat(64)
  const file = join(folder, 'take.wav')
  await writeFile(`${file}.part`, 'begun')
  const page = { status: 502, message: /this network may want a login first/ }
  for (const room of ['room', 'sent-there']) {
    await assert.rejects(api.uploadBlob(room, 'key', hash, `${file}.part`, 5), page)
  }
  await assert.rejects(api.downloadBlob('room', 'key', hash, file), page)
  assert.equal(await readFile(`${file}.part`, 'utf8'), 'begun')
  assert.equal(await api.hasBlob('room', 'key', hash), false)
  await assert.rejects(api.putPicture('room', 'key', hash, new Uint8Array(1)), { status: 502 })
})

test('a picture is small and what it was asked for', async (t) => {
  const { url } = await serve(t, (request, response) => {
    const size = 65_537
    if (request.headers['x-kestrin-wait'] === '1')
      response.writeHead(200, { 'Content-Length': size })
    response.end(request.headers['x-kestrin-wait'] === '2' ? 'other' : Buffer.alloc(size))
  })
  const get = (waitMs: number) =>
    new RelayApi(url).getPicture('room', 'key', 'a'.repeat(64), waitMs)
  await assert.rejects(get(0), { status: 413, message: 'the picture is too large' })
  await assert.rejects(get(1), { status: 413 })
  await assert.rejects(get(2), { status: 502, message: "the picture doesn't match its hash" })
})

test("a private session's client gets its socket from the sealed connection, with the newest key", () => {
  const opened: unknown[] = []
  const transport: RelayTransport = {
    private: true,
    fetch: assert.fail,
    upload: assert.fail,
    socket(url, key) {
      opened.push(url, key)
      throw new Error('no line')
    },
  }
  const api = new RelayApi('https://relay.example:8443/p/x/', { transport })
  assert.equal(api.label, 'relay.example:8443')
  assert.throws(() => api.wsUrl, /never a plain WebSocket/)
  const client = api.syncClient({
    room: 'my-room',
    key: 'old',
    identity: { name: 'Ann', kind: 'live' },
  })
  api.useKey('new')
  api.useKey('')
  client.connect()
  client.close()
  assert.deepEqual(opened, ['wss://relay.example:8443/p/x/private?room=my-room', 'new'])
  assert.equal(
    new RelayApi('https://a.example/').wsUrlFor('my-room'),
    'wss://a.example/ws?room=my-room',
  )
})
