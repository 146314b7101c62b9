/*
 * Runs a SyncProxy between a bare WebSocket server, which plays the relay, and a stub guest that
 * only counts bytes. The guest's buffer never drains, so the test shows which bytes count against
 * a slow guest: those after the first message.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { noopLogger } from '@vantoro/core'
import { eventually } from '@vantoro/core/testing'
import { WebSocketServer } from 'ws'
import type { WebSocket } from 'ws'
import { thisComputer } from '../../../live/index.ts'
import { serve } from '../../loopback.testing.ts'
import { messageRecords } from '../wire/messages.ts'
import { REC } from '../wire/records.ts'
import type { SecureStream } from '../wire/secure-stream.ts'
import { SyncProxy } from './sync-proxy.ts'

test('a guest has all the time it needs for a large Set, but must keep up with its changes', async (t) => {
  const { url, server } = await serve(t, () => {})
  const relay = new WebSocketServer({ server })
  let peer: WebSocket | undefined
  // Set by the first message, so having a peer also proves that the hello was passed on.
  relay.on('connection', (socket) => socket.on('message', () => (peer = socket)))
  const ends: unknown[][] = []
  const guest = {
    buffered: 0,
    keepAlive() {},
    consumed() {},
    send: (_type: number, payload: Buffer) => (guest.buffered += payload.length),
    close: (...end: unknown[]) => ends.push(end),
  }
  const proxy = new SyncProxy(guest as unknown as SecureStream, {
    relayUrl: url,
    room: 'song',
    logger: noopLogger,
    computer: thisComputer(),
  })
  t.after(() => proxy.close())
  proxy.record(REC.MSG, messageRecords(JSON.stringify({ t: 'hello', room: 'song' }))[0]!)
  await eventually(t, () => peer)

  const send = async (bytes: number): Promise<void> => {
    const before = guest.buffered
    peer!.send(Buffer.alloc(bytes))
    await eventually(t, () => guest.buffered >= before + bytes)
  }
  // Above the limit of 67,108,864 bytes, yet as the first message it counts as 0.
  await send(68_000_000)
  await send(10)
  assert.deepEqual(ends, [])
  // Now 35,000,010 bytes count, which is within the limit; the next send makes 70,000,010 and ends
  // the stream.
  await send(35_000_000)
  await send(35_000_000)
  assert.deepEqual(ends, [[4008, 'too slow']])
})
