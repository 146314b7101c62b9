import assert from 'node:assert/strict'
import { once } from 'node:events'
import { getDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'
import type { Socket } from 'node:net'
import { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { test } from 'node:test'
import { eventually } from '@vantoro/core/testing'
import { WebSocketServer } from 'ws'
import { serve } from '../loopback.testing.ts'
import { transportFor } from './index.ts'
import { plainTransport } from './plain-transport.ts'
import type { UploadRequest } from './relay-transport.ts'

const upload = (content: Buffer, rest: Partial<UploadRequest> = {}): UploadRequest => ({
  headers: { 'X-Test': 'yes' },
  size: content.length,
  body: Readable.from([content.subarray(0, 3), content.subarray(3)]),
  stallMs: 5000,
  ...rest,
})

test('an upload arrives whole, with its length and its progress', async (t) => {
  const { url } = await serve(t, async (request, response) => {
    const { method, headers } = request
    const length = headers['content-length']
    response
      .writeHead(201)
      .end(`${method} ${length} ${String(headers['x-test'])} ${await text(request)}`)
  })
  const moved: number[] = []
  const progress = (sent: number): void => void moved.push(sent)
  const answer = await plainTransport().upload(url, upload(Buffer.from('sample'), { progress }))
  assert.deepEqual(answer, { status: 201, text: 'PUT 6 yes sample' })
  assert.deepEqual(moved, [3, 6])
  const empty = { headers: {}, size: 0, stallMs: 5000, method: 'POST' }
  assert.equal((await plainTransport().upload(url, empty)).text, 'POST 0 undefined ')
})

test('an upload ends with the refusal, however much of it is left to send', async (t) => {
  const { url } = await serve(t, (request, response) => {
    response.writeHead(413).end('too large')
    request.resume()
  })
  let left = 1000
  const body = new Readable({
    read: () => void setImmediate(() => body.push(left-- ? Buffer.alloc(1e5) : null)),
  })
  const answer = await plainTransport().upload(url, { headers: {}, size: 1e8, body, stallMs: 5000 })
  assert.equal(answer.status, 413)
  assert.ok(left > 0 && body.destroyed)
})

test('an upload that stalls, is cancelled or runs out of bytes fails with its reason', async (t) => {
  const { url } = await serve(t, (request) => request.resume())
  const content = Buffer.from('sample')
  const endless = (): Readable => new Readable({ read() {} })
  const failing = (rest: Partial<UploadRequest>) =>
    plainTransport().upload(url, upload(content, rest))
  await assert.rejects(failing({ body: endless(), stallMs: 30 }), /^Error: upload stalled$/)
  const signal = AbortSignal.timeout(30)
  const cancelled = /^Error: the upload was cancelled$/
  await assert.rejects(failing({ body: endless(), signal }), cancelled)
  await assert.rejects(failing({ signal }), cancelled)
  await assert.rejects(failing({ size: 7 }), /became shorter/)
  const unreadable = new Readable({ read: () => void unreadable.destroy(new Error('disk gone')) })
  await assert.rejects(failing({ body: unreadable }), /disk gone/)
})

test('an answer to an upload that never ends is given up', { timeout: 20_000 }, async (t) => {
  const piece = Buffer.alloc(1e6, ' ')
  let sent = 0
  const { url } = await serve(t, async (_request, response) => {
    const closed = once(response, 'close')
    for (; !response.destroyed; sent += piece.length)
      if (!response.write(piece)) await Promise.race([once(response, 'drain'), closed])
  })
  const answer = plainTransport().upload(url, upload(Buffer.from('sample')))
  await assert.rejects(answer, /^Error: the answer is too large$/)
  assert.ok(sent < 64e6, `${sent} bytes`)
})

test('a request starts immediately and times out, also while the response is arriving', async (t) => {
  const { url } = await serve(t, (_request, response) => void response.writeHead(200).write('some'))
  let started = 0
  const hooks = { timeoutMs: 150, started: () => started++ }
  const answering = plainTransport().fetch(url, {}, hooks)
  assert.equal(started, 1)
  await assert.rejects(
    answering.then((answer) => answer.text()),
    { name: 'TimeoutError' },
  )
})

test('the live connection reports bytes before their message is complete', async (t) => {
  const { url, server } = await serve(t, () => {})
  const sockets = new WebSocketServer({ server })
  const upgraded = once(server, 'upgrade') as Promise<[unknown, Socket]>
  const client = plainTransport().socket(url.replace('http', 'ws'))
  let messages = 0
  client.onmessage = () => messages++
  const [, line] = await upgraded
  await eventually(t, () => client.readyState === 1)
  const before = client.bytesReceived!
  // The head of a binary frame of 64,000 bytes, and the first 1,000 of them.
  line.write(Buffer.concat([Buffer.from([0x82, 126, 0xfa, 0x00]), Buffer.alloc(1000)]))
  await eventually(t, () => client.bytesReceived! >= before + 1004)
  assert.equal(messages, 0)
  line.write(Buffer.alloc(63_000))
  await eventually(t, () => messages > 0)
  client.close()
  sockets.close()
})

test('a high-latency connection has time to connect', () => {
  assert.ok(getDefaultAutoSelectFamilyAttemptTimeout() > 1000)
})

test('closing a connection that never opened is harmless', async (t) => {
  const { url, server } = await serve(t, () => {})
  server.on('upgrade', () => {})
  const client = plainTransport().socket(url.replace('http', 'ws'))
  const closed = new Promise((resolve) => (client.onclose = resolve))
  client.close(4000, 'reconnecting')
  await closed
  assert.equal(client.readyState, 3)
})

test("a private session's address isn't taken for a relay's", async () => {
  const transport = transportFor(`https://relay.example/p/${'a'.repeat(43)}`)
  assert.equal(transport.private, true)
  await assert.rejects(transport.fetch(''), /isn't this private session's/)
  assert.equal(transportFor('https://relay.example').private, false)
})
