import assert from 'node:assert/strict'
import { once } from 'node:events'
import { type IncomingMessage, type RequestListener, createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { test } from 'node:test'
import { text } from 'node:stream/consumers'
import type { StatusError } from '../errors.ts'
import { bearer, clientAddress, refuseUpgrade } from './index.ts'
import { sameSecret } from './secrets.ts'
import { isRoomPage, roomPath } from './room-paths.ts'
import { SECURITY_HEADERS, readJsonBody, sendJson } from './requests.ts'

async function serve(listener: RequestListener) {
  const server = createServer(listener).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const stop = async (): Promise<void> => {
    server.closeAllConnections()
    await server[Symbol.asyncDispose]()
  }
  const { port } = server.address() as AddressInfo
  return { port, on: server.on.bind(server), [Symbol.asyncDispose]: stop }
}

test('a body is read as a JSON object of limited size', async () => {
  await using server = await serve((request, response) => {
    readJsonBody(request).then(
      (body) => sendJson(response, 200, body),
      (error: StatusError) => sendJson(response, error.status, { error: error.message }),
    )
  })
  const send = async (body: string): Promise<string> => {
    const response = await fetch(`http://127.0.0.1:${server.port}`, { method: 'POST', body })
    for (const [name, value] of Object.entries(SECURITY_HEADERS)) {
      assert.equal(response.headers.get(name), value)
    }
    return `${response.status} ${await response.text()}`
  }
  const padded = (length: number): string => '{"a":"é"}'.padEnd(length - 1)
  const invalid = '400 {"error":"invalid JSON body"}'
  assert.equal(await send(''), '200 {}')
  assert.equal(await send(padded(65_536)), '200 {"a":"é"}')
  assert.equal(await send(padded(65_537)), '413 {"error":"request body too large"}')
  assert.equal(await send(padded(4_000_000)), '413 {"error":"request body too large"}')
  for (const body of ['[]', 'null', '42', '{']) assert.equal(await send(body), invalid, body)
})

test('an upgrade is refused with a status and nothing else', async () => {
  await using server = await serve(() => {})
  server.on('upgrade', (_, socket) => refuseUpgrade(socket, '404 Not Found'))
  const client = connect(server.port, '127.0.0.1')
  client.write('GET /x HTTP/1.1\r\nHost: x\r\nConnection: upgrade\r\nUpgrade: websocket\r\n\r\n')
  assert.equal(await text(client), 'HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n')
})

const request = (headers: Record<string, string>, remoteAddress?: string): IncomingMessage =>
  ({ headers, socket: { remoteAddress } }) as unknown as IncomingMessage

test('the key is read from one of two headers', () => {
  const cases: [headers: Record<string, string>, key: string | null][] = [
    [{ authorization: 'Bearer  abc ' }, 'abc'],
    [{ authorization: 'Bearer ', 'x-kestrin-key': 'def' }, ''],
    [{ authorization: 'bearer abc', 'x-kestrin-key': 'def ' }, 'def '],
    [{ authorization: 'Basic abc' }, null],
    [{}, null],
  ]
  for (const [headers, key] of cases) assert.equal(bearer(request(headers)), key)
})

test('secrets of any lengths are compared correctly', () => {
  assert.ok(sameSecret('secret', 'secret'))
  for (const given of [null, '', 'secres', 'secret ']) assert.ok(!sameSecret(given, 'secret'))
})

test('behind a proxy a client has the address that the proxy saw', () => {
  const forwarded = { 'x-forwarded-for': '1.1.1.1, 2.2.2.2 , ' }
  assert.equal(clientAddress(request(forwarded, '3.3.3.3'), true), '2.2.2.2')
  assert.equal(clientAddress(request(forwarded, '3.3.3.3'), false), '3.3.3.3')
  assert.equal(clientAddress(request({ 'x-forwarded-for': ' ,' }, '3.3.3.3'), true), '3.3.3.3')
  assert.equal(clientAddress(request({}), true), '?')
})

test('a path names a session, a part of it and a file', () => {
  const sha = 'a'.repeat(64)
  const api = '/api/rooms/amber-chord-417'
  const cases: [path: string, found: object | null][] = [
    [api, { id: 'amber-chord-417' }],
    [`${api}/versions`, { id: 'amber-chord-417', sub: 'versions' }],
    [`${api}/blobs/${sha}`, { id: 'amber-chord-417', sub: 'blobs', sha }],
    [`${api}/`, null],
    [`${api}/blobs/`, null],
    [`${api}/blobs/${sha.toUpperCase()}`, null],
    [`${api}/blobs/${sha}/parts/2`, { id: 'amber-chord-417', sub: 'blobs', sha, part: '2' }],
    [`${api}/blobs/${sha}/parts/0`, null],
    [`${api}/blobs/${sha}/parts/1/2`, null],
    [`${api}/status`, null],
    [`${api}/constructor`, null],
    ['/api/rooms', null],
    ['/api/rooms/AB', null],
    [`x${api}`, null],
  ]
  for (const [path, found] of cases) assert.deepEqual(roomPath(path), found, path)

  assert.ok(isRoomPage('/r/amber-chord-417'))
  assert.ok(isRoomPage('/r/amber-chord-417/'))
  for (const path of ['/r/amber-chord-417//', '/r/Amber', '/r/', '/r/a-b/c']) {
    assert.ok(!isRoomPage(path), path)
  }
})
