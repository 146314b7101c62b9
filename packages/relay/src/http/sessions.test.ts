import assert from 'node:assert/strict'
import { connect } from 'node:net'
import { text } from 'node:stream/consumers'
import { after, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { FEATURES, type LogFields } from '@vantoro/core'
import { startRelay, testConfig } from '../index.ts'
import { createLogger } from '../logger.ts'
import { NO_ACCESS } from './requests.ts'

const lines: LogFields[] = []
const logger = createLogger({
  level: 'debug',
  format: 'json',
  write: (line) => lines.push(JSON.parse(line) as LogFields),
})
const relay = await startRelay(testConfig({ createToken: 'make', metricsToken: 'count' }), {
  logger,
})
after(() => relay.close())

async function call(
  method: string,
  path: string,
  key?: string,
  body?: string,
): Promise<[status: number, answer: any]> {
  const answer = await fetch(relay.url + path, {
    method,
    headers: key === undefined ? {} : { 'x-kestrin-key': key },
    ...(body !== undefined && { body }),
  })
  const text = await answer.text()
  const isJson = answer.headers.get('content-type')?.startsWith('application/json')
  return [answer.status, isJson ? JSON.parse(text) : text]
}

test('unknown routes are all refused the same way', async () => {
  const { record } = relay.rooms.create('Song')
  const room = `/api/rooms/${record.id}`
  const notFound = [404, { error: 'not found' }]
  const notAllowed = [405, { error: 'method not allowed' }]
  for (const [method, path, answer] of [
    ['POST', '/api/info', notFound],
    ['GET', '/api/rooms', notFound],
    ['GET', '/api/rooms/AB', notFound],
    ['GET', '/api/constructor', notFound],
    ['GET', '/ws', notFound],
    ['POST', '/ws', notAllowed],
    ['POST', room, notAllowed],
    ['POST', `${room}/snapshot`, notAllowed],
    ['GET', `${room}/snapshot/${'a'.repeat(64)}`, notAllowed],
    ['GET', room, [401, { error: NO_ACCESS }]],
    ['GET', '/api/rooms/no-such-one', [401, { error: NO_ACCESS }]],
  ] as const) {
    assert.deepEqual(await call(method, path), answer, `${method} ${path}`)
  }
})

test('sessions are made with a token, with a name and for one Live', async () => {
  const refused = 'creating sessions on this relay requires a token'
  assert.deepEqual(await call('POST', '/api/rooms', 'wrong'), [401, { error: refused }])
  for (const [body, error] of [
    ['{"liveMajor":null}', "liveMajor: a whole number (Live's major version, e.g. 12)"],
    ['{"kind":"suite"}', 'kind: one of lite, intro, full'],
    ['[]', 'invalid JSON body'],
  ]) {
    assert.deepEqual(await call('POST', '/api/rooms', 'make', body), [400, { error }])
  }
  const [status, made] = await call('POST', '/api/rooms', 'make')
  assert.equal(status, 201)
  const { room, links, editorKey } = made
  assert.deepEqual([room.name, room.kind, room.liveMajor], ['Untitled session', 'full', 12])
  assert.equal(links.editor, `${relay.url}/r/${room.id}#k=${editorKey}`)
  assert.equal(links.ws, `${relay.url.replace('http', 'ws')}/ws`)
  const named = JSON.stringify({ name: ` \u202e${'n'.repeat(130)}`, kind: 'lite', liveMajor: 11 })
  const [, other] = await call('POST', '/api/rooms', 'make', named)
  assert.deepEqual(
    [other.room.name, other.room.kind, other.room.liveMajor],
    ['n'.repeat(120), 'lite', 11],
  )
})

test('a session is read with any of its keys and deleted with one', async () => {
  const { record, editorKey, viewerKey, ownerKey } = relay.rooms.create('Song')
  const path = `/api/rooms/${record.id}`
  const [, info] = await call('GET', path, viewerKey)
  assert.deepEqual([info.role, info.seq, info.peers, info.nodes], ['viewer', 0, [], 2])
  const [, { seq, snapshot }] = await call('GET', `${path}/snapshot`, viewerKey)
  assert.deepEqual([seq, snapshot.nodes.length], [0, 2])

  assert.deepEqual((await call('DELETE', path, editorKey))[0], 403)
  assert.deepEqual(await call('DELETE', path, 'wrong'), [401, { error: NO_ACCESS }])
  assert.deepEqual(await call('DELETE', path, ownerKey), [200, { deleted: true }])
  assert.deepEqual(await call('GET', path, editorKey), [401, { error: NO_ACCESS }])

  const old = { ...record, id: 'from-long-ago', ownerKeyHash: null }
  relay.store.createRoom(old)
  const [status, { error }] = await call('DELETE', `/api/rooms/${old.id}`, editorKey)
  assert.deepEqual([status, /no key removes it/.test(error)], [403, true])
})

test('pipelined requests are answered one at a time', async (t) => {
  const { record, viewerKey } = relay.rooms.create('Song')
  const room = relay.rooms.get(record.id)!
  const pieces = [...room.snapshotJson()]
  let [making, most] = [0, 0]
  t.mock.method(room, 'snapshotJson', function* () {
    most = Math.max(most, ++making)
    yield* pieces
    making--
  })
  const client = connect(relay.port, '127.0.0.1')
  const ask = `GET /api/rooms/${record.id}/snapshot HTTP/1.1\r\nHost: x\r\nx-kestrin-key: ${viewerKey}\r\n`
  client.write(`${ask}\r\n`.repeat(9) + `${ask}Connection: close\r\n\r\n`)
  const answers = (await text(client)).match(/^HTTP\/1.1 200 OK/gm)
  assert.deepEqual([answers?.length, most], [10, 1])
})

test('a relay stops though a client left while its second request waited for its turn', async (t) => {
  const own = await startRelay(testConfig())
  const { record, viewerKey } = own.rooms.create('Song')
  const asked = t.mock.method(own.store, 'roomKeys').mock
  const client = connect(own.port, '127.0.0.1')
  const ask = `GET /api/rooms/${record.id}/blobs/${'a'.repeat(64)} HTTP/1.1\r\nHost: x\r\nx-kestrin-key: ${viewerKey}\r\n`
  client.write(`${ask}x-kestrin-wait: 30000\r\n\r\n${ask}\r\n`)
  while (asked.callCount() === 0) await setImmediate(null, { signal: t.signal })
  client.destroy()
  await own.close()
})

test('operators get health and metrics, and the log contains no keys', async (t) => {
  assert.deepEqual(await call('PUT', '/healthz?k=secret'), [200, { ok: true }])
  assert.deepEqual(await call('GET', '/readyz'), [200, { ok: true }])
  assert.deepEqual(await call('GET', '/metrics'), [401, { error: 'unauthorized' }])
  const [, text] = await call('GET', '/metrics', 'count')
  for (const metric of text.trimEnd().split(/\n(?=# HELP)/)) {
    assert.match(metric, /^# HELP (\w+) .+\n# TYPE \1 (counter|gauge)\n\1 \d+(\.\d+)?$/)
  }
  const [, info] = await call('GET', '/api/info?k=secret')
  assert.deepEqual(info, {
    name: 'kestrin',
    version: '0.1.0-test',
    protocol: 72,
    checksum: 2,
    features: FEATURES,
    roomCreation: 'token',
    maxBlobBytes: 67_108_864,
    files: { single: 67_108_864, parts: 16_777_216 },
    urls: [relay.url],
  })
  const fail = (): never => {
    throw new Error('disk I/O error')
  }
  t.mock.method(relay.store, 'ping', fail)
  t.mock.method(relay.store, 'roomKeys', fail)
  assert.deepEqual(await call('GET', '/readyz?k=secret'), [503, { ok: false }])
  const failed = await call('GET', '/api/rooms/amber-chord-417?k=secret')
  assert.deepEqual(failed, [500, { error: 'internal error' }])
  assert.ok(lines.some((line) => line['msg'] === 'request failed'))
  assert.equal(JSON.stringify(lines).includes('secret'), false)
})
