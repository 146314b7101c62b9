import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { once } from 'node:events'
import { statfs } from 'node:fs/promises'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { type TestContext, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { noopLogger } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { startRelay, testConfig } from '../index.ts'

const KIB = 1024
const take = Buffer.alloc(640 * KIB, 7)
const sha256 = hash('sha256', take)

async function setUp(t: TestContext) {
  const clock = new ManualClock()
  const warnings: string[] = []
  const relay = await startRelay(
    testConfig({ createToken: 'token', minFreeBytes: 1, maxBlobBytes: Number.MAX_SAFE_INTEGER }),
    { clock, drainMs: 0, logger: { ...noopLogger, warn: (text) => void warnings.push(text) } },
  )
  t.after(() => relay.close())
  const { record, editorKey } = relay.rooms.create('Song')
  const session = `/api/rooms/${record.id}`
  const file = `${session}/blobs/${sha256}`

  const open = () => {
    const socket = connect(relay.port, '127.0.0.1').on('error', () => {})
    let received = ''
    socket.on('data', (chunk) => (received += String(chunk)))
    const closed = new Promise((resolve) => socket.once('close', resolve))
    const receives = async (text: string): Promise<void> => {
      while (!received.includes(text)) {
        assert.ok(!socket.closed, `closed before "${text}": ${received}`)
        await Promise.race([once(socket, 'data'), closed])
      }
      received = received.slice(received.indexOf(text) + text.length)
    }
    /** Resolves once the relay has begun the request. */
    const begin = (line: string, length: number, key = editorKey): Promise<void> => {
      socket.write(
        `${line} HTTP/1.1\r\nHost: relay\r\nAuthorization: Bearer ${key}\r\n` +
          `Content-Length: ${length}\r\nExpect: 100-continue\r\n\r\n`,
      )
      return receives('100 Continue')
    }
    return { socket, closed, receives, begin }
  }

  /** Follows the upload in progress; the returned function waits until so many bytes are stored. */
  const follow = async () => {
    const headers = { authorization: `Bearer ${editorKey}`, 'x-kestrin-wait': '30000' }
    const response = await fetch(`${relay.url}${file}`, { headers })
    const reader = response.body!.getReader()
    let stored = 0
    return async (bytes: number): Promise<void> => {
      while (stored < bytes) stored += (await reader.read()).value!.length
    }
  }
  return { clock, warnings, session, file, open, follow }
}

test('a request that is answered before its body has arrived is closed 5 s later', async (t) => {
  const { clock, warnings, open } = await setUp(t)
  const cases: [line: string, length: number, status: string][] = [
    ['POST /api/rooms', 1000, '401'],
    ['POST /api/rooms', 0, '401'],
    ['POST /healthz', 1000, '200'],
  ]
  for (const [line, length, status] of cases) {
    const client = open()
    await client.begin(line, length, 'wrong')
    await client.receives(`HTTP/1.1 ${status}`)
    // Empty lines are valid between requests too, and keep the idle timeout from firing.
    const drip = setInterval(() => client.socket.write('\n'), 100)
    t.after(() => clearInterval(drip))
    clock.run('5 s')
    await client.closed
  }
  const slow = warnings.filter((text) => text.includes('too slowly'))
  assert.equal(slow.length, 2)
})

test('a connection that is used again after a refusal stays open, also as a WebSocket', async (t) => {
  const { clock, open } = await setUp(t)
  const client = open()
  await client.begin('POST /api/rooms', 0, 'wrong')
  await client.receives('401')
  await client.begin('POST /api/rooms', 2, 'token')
  clock.run('29 s')
  client.socket.write('{}')
  await client.receives('201 Created')

  await client.begin('GET /api/nothing', 0)
  await client.receives('404 Not Found')
  client.socket.write(
    'GET /ws HTTP/1.1\r\nHost: relay\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n' +
      `Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: ${'A'.repeat(22)}==\r\n\r\n`,
  )
  await client.receives('101 Switching')
  clock.run('6 s')
  // A masked ping with the payload "alive", which the pong repeats.
  client.socket.write(Buffer.concat([Buffer.from([0x89, 0x85, 0, 0, 0, 0]), Buffer.from('alive')]))
  await client.receives('alive')
  client.socket.destroy()
  await client.closed
})

test('a JSON or picture body has 30 s', async (t) => {
  const { clock, session, open } = await setUp(t)
  for (const line of [`POST ${session}/blobs`, `PUT ${session}/pictures/${sha256}`]) {
    const client = open()
    await client.begin(line, 1000)
    client.socket.write('{')
    clock.run('30 s')
    await client.closed
  }
})

test('an upload below the minimum rate is ended after two minutes, which frees its reservation', async (t) => {
  const { clock, file, open, follow } = await setUp(t)
  const { bavail, bsize } = await statfs(tmpdir())
  const most = Math.floor(bavail * bsize * 0.6)
  const dripping = open()
  await dripping.begin(`PUT ${file}`, most)
  const stored = await follow()
  clock.run('119 s')
  dripping.socket.write(take.subarray(0, 63 * KIB))
  await stored(63 * KIB)
  const refused = open()
  await refused.begin(`PUT ${file}`, most)
  await refused.receives('507')

  clock.run('1 s')
  await dripping.closed
  await assert.rejects(stored(64 * KIB))
  // The reservation goes once the partial file is removed.
  for (let isAccepted = false; !isAccepted; await setImmediate()) {
    const next = open()
    await next.begin(`PUT ${file}`, most)
    isAccepted = await Promise.race([
      next.receives('507').then(() => false),
      follow().then(() => true),
    ])
    next.socket.destroy()
  }
})

test('a slow upload that keeps up the minimum rate takes as long as it needs', async (t) => {
  const { clock, warnings, file, open, follow } = await setUp(t)
  const client = open()
  await client.begin(`PUT ${file}`, take.length)
  const stored = await follow()
  for (let at = 0; at < take.length; at += 64 * KIB) {
    clock.run('119 s')
    client.socket.write(take.subarray(at, at + 64 * KIB))
    await stored(at + 64 * KIB)
  }
  await client.receives('201 Created')
  assert.deepEqual(warnings, [])
})
