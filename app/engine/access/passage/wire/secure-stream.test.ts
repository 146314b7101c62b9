/*
 * Runs real handshakes and drives two joined streams through flow control, closing and keep-alive
 * without sockets or real time. A guest and a host share one manual clock and one queue of frames
 * in flight, so nothing arrives until a test empties the queue. What the host's owner sees gathers
 * in one object that the assertions compare. The handshake's own refusals are tested without
 * streams.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ManualClock } from '@vantoro/core/testing'
import { guestHello, hostAnswer, newSessionKeyPair } from './handshake.ts'
import { REC, RecordSealer } from './records.ts'
import { LIVE_KEEPALIVE, SecureStream } from './secure-stream.ts'

/**
 * Costs 65,554 bytes with its 18 of overhead: 31 fit the window of 2,097,152, and a 32nd would
 * pass it by 576.
 */
const PIECE = Buffer.alloc(65_536)

/** Frames travel when `flush` is called. */
function connected() {
  const clock = new ManualClock()
  const pair = newSessionKeyPair()
  const { hello, finish } = guestHello(pair.x)
  const { answer, keys } = hostAnswer(hello, pair)
  const guestKeys = finish(answer)
  const inFlight: (() => void)[] = []
  // Takes a function because the guest's link is made before the host exists.
  const linkTo = (other: () => SecureStream) => ({
    buffered: 0,
    send: (frame: Buffer) => void inFlight.push(() => other().receive(frame)),
    close() {},
  })
  const guest: SecureStream = new SecureStream(
    linkTo(() => host),
    guestKeys,
    'guest',
    clock,
  )
  const host: SecureStream = new SecureStream(
    linkTo(() => guest),
    keys,
    'host',
    clock,
  )
  const atHost = { records: 0, end: [] as unknown[] }
  host.handlers = { record: () => atHost.records++, closed: (...end) => (atHost.end = end) }
  const flush = (): void => {
    while (inFlight.length > 0) inFlight.shift()!()
  }
  // The forger has the guest's sealing keys but its own count from 0, so its frames open only
  // while the guest itself has sent nothing.
  return { clock, guest, host, atHost, flush, forger: new RecordSealer(guestKeys.seal, 'guest') }
}

test('a handshake refuses what is no hello, another version and a key of low order', () => {
  const pair = newSessionKeyPair()
  const cases: [hello: Buffer, message: RegExp][] = [
    [Buffer.alloc(33, 1), /hello isn't one/],
    [Buffer.alloc(34, 2).fill(1, 0, 1), /speaks version 2/],
    [Buffer.alloc(34).fill(1, 0, 2), /a key of the wrong kind/],
  ]
  for (const [hello, message] of cases)
    assert.throws(() => hostAnswer(hello, pair), { name: 'HandshakeError', message })
  // An answer serves the hello it was made for, and no other.
  const { answer } = hostAnswer(guestHello(pair.x).hello, pair)
  assert.throws(() => guestHello(pair.x).finish(answer), /doesn't match the link/)
})

test('a close waits for the records behind a full window, but only for five seconds', () => {
  for (const reads of [true, false]) {
    const { clock, guest, host, atHost, flush } = connected()
    for (let i = 0; i < 48; i++) guest.send(REC.BODY, PIECE)
    guest.close(4000, 'ü'.repeat(200))
    flush()
    assert.deepEqual(atHost, { records: 31, end: [] })
    // With the 31 × 18 bytes of overhead already counted, this gives back exactly what the guest
    // spent, and the 17 waiting records leave before the close. Otherwise the timeout drops them.
    if (reads) host.consumed(31 * PIECE.length)
    else clock.run('5 s')
    flush()
    assert.deepEqual(atHost, { records: reads ? 48 : 31, end: [4000, 'ü'.repeat(60), true] })
  }
})

test('a sender that ignores the window or invents credit ends the stream', () => {
  const cases: [type: number, payload: Buffer, times: number, reason: string][] = [
    [REC.BODY, PIECE, 32, 'the other end sent beyond its window'],
    [REC.CREDIT, Buffer.of(0, 8, 0, 0), 1, "a credit that isn't one"],
  ]
  // The credit of 524,288 is just large enough to be a grant, but the host has spent nothing, so
  // it would exceed the window.
  for (const [type, payload, times, reason] of cases) {
    const { host, atHost, forger } = connected()
    for (let i = 0; i < times; i++) host.receive(forger.seal(type, payload))
    assert.deepEqual(atHost.end, [4400, reason, false])
  }
})

test('a stream that hears nothing ends', () => {
  const { clock, host, atHost } = connected()
  host.keepAlive(LIVE_KEEPALIVE)
  // Checks come every 5 s and silence must exceed 65 s, so the one at 65 s passes and the one at
  // 70 s ends the stream.
  clock.run('65 s')
  assert.deepEqual(atHost.end, [])
  clock.run('5 s')
  assert.deepEqual(atHost.end, [4408, 'the other end went silent', false])
})
