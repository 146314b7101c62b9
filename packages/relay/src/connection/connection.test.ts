import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  type ErrorMessage,
  PROTOCOL_VERSION,
  type RelayMessage,
  encodeDirect,
  noopLogger,
} from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { Metrics } from '../metrics.ts'
import { type ConnectionLimits, DEFAULT_CONNECTION_LIMITS } from '../rate-limits.ts'
import { RoomManager } from '../room/index.ts'
import { Store } from '../store/index.ts'
import { Connection } from './connection.ts'
import type { PeerSocket } from './peer-socket.ts'

/** The relay's end of a peer's socket. What is unsent stays as the test sets it. */
class FakeSocket implements PeerSocket {
  readyState = 1
  bufferedAmount = 0
  bytesReceived = 0
  readonly heard: RelayMessage[] = []
  readonly frames: Uint8Array[] = []
  closed: { code: number; reason: string } | 'terminated' | null = null
  private readonly listeners = new Map<string, ((...args: never[]) => void)[]>()

  send(data: Uint8Array, { binary }: { binary: boolean }): void {
    if (binary) this.frames.push(data)
    else this.heard.push(JSON.parse(Buffer.from(data).toString()))
  }
  sendText(pieces: Iterable<Uint8Array>): void {
    this.send(Buffer.concat([...pieces]), { binary: false })
  }
  ping(): void {}
  close(code: number, reason: string): void {
    this.closed ??= { code, reason }
  }
  terminate(): void {
    this.closed = 'terminated'
    this.readyState = 3
    this.emit('close')
  }
  on(event: string, listener: (...args: never[]) => void): void {
    this.listeners.set(event, [...(this.listeners.get(event) ?? []), listener])
  }
  emit(event: string, ...args: unknown[]): void {
    for (const listener of this.listeners.get(event) ?? []) listener(...(args as never[]))
  }

  /** The peer sends a message; returns what it received last. */
  say(message: object | string): RelayMessage | undefined {
    const text = typeof message === 'string' ? message : JSON.stringify(message)
    this.emit('message', Buffer.from(text), false)
    return this.heard.at(-1)
  }
}

const BATCH = { t: 'ops', b: 'b001', ops: [{ op: 'delete', id: 'gone' }] }

function start(limits: Partial<ConnectionLimits> = {}) {
  const clock = new ManualClock()
  const metrics = new Metrics()
  const rooms = new RoomManager(new Store(':memory:'), noopLogger, metrics, { clock })
  const session = rooms.create('Song')
  const all = { ...DEFAULT_CONNECTION_LIMITS, ...limits }
  const open = () => {
    const socket = new FakeSocket()
    const connection = new Connection(socket, rooms, noopLogger, metrics, 'there', all)
    return { socket, connection }
  }
  const hello = (fields: object = {}, identity: object = {}) => ({
    t: 'hello',
    v: PROTOCOL_VERSION,
    room: session.record.id,
    key: session.editorKey,
    identity: { name: 'Ann', kind: 'live', ...identity },
    ...fields,
  })
  const join = (fields?: object) => {
    const peer = open()
    assert.equal(peer.socket.say(hello(fields))?.t, 'welcome')
    return peer
  }
  return { clock, metrics, rooms, session, open, hello, join }
}

test('a refused peer gets the reason', () => {
  const { rooms, session, open, hello } = start()
  const old = session.editorKey
  const { editor } = rooms.rekey(rooms.record(session.record.id)!)
  const key = { key: editor }
  const cases: [first: object | string, code: string, close: number, message: RegExp][] = [
    [{ t: 'ping', ts: 1 }, 'bad_request', 4400, /^expected hello$/],
    ['[', 'bad_request', 4400, /^invalid JSON$/],
    ['x'.repeat(70_000), 'too_large', 4400, /^expected a hello$/],
    [hello({ v: PROTOCOL_VERSION - 1 }), 'version_mismatch', 4400, /app is older/],
    [hello({ v: PROTOCOL_VERSION + 1 }), 'version_mismatch', 4400, /runs an older Vantoro/],
    [hello({ key: old }), 'rekeyed', 4412, /^The host made new invite links/],
    [hello({ key: 'a wrong key' }), 'unauthorized', 4401, /^This session doesn't exist, or/],
    [hello({ room: 'nowhere' }), 'unauthorized', 4401, /^This session doesn't exist, or/],
    [
      hello(key, { live: { version: '11.3.13' } }),
      'live_version',
      4409,
      /^This session is for Live 12, and this computer's Live is 11.3.13.$/,
    ],
  ]
  for (const [first, code, close, message] of cases) {
    const { socket } = open()
    const error = socket.say(first) as ErrorMessage
    assert.deepEqual([error.t, error.code], ['error', code])
    assert.match(error.message, message)
    assert.ok(typeof socket.closed === 'object' && socket.closed?.code === close)
    socket.say(hello(key))
    assert.equal(socket.heard.length, 1, 'a closing connection is deaf')
  }
})

test('what no viewer needs to say is refused unread, while an editor may say it', () => {
  const { session, join } = start()
  const long = JSON.stringify({ t: 'ping', ts: 1, more: 'x'.repeat(300_000) })
  assert.equal(join().socket.say(long)?.t, 'pong')
  const { socket } = join({ key: session.viewerKey })
  assert.equal((socket.say(long) as ErrorMessage).code, 'too_large')
  assert.notEqual(socket.closed, null)
})

test('what comes too fast is refused unread', (t) => {
  const { socket } = start({ messageBurst: 3, messagesPerSecond: 0 }).join()
  const text = JSON.stringify({ ...BATCH, ops: [] })
  const parse = t.mock.method(JSON, 'parse')
  const answers = Array.from({ length: 6 }, () => socket.say(text)?.t)
  assert.deepEqual(new Set(answers), new Set(['reject']))
  // Her hello was the first of three.
  const parsed = parse.mock.calls.filter(({ arguments: [one] }) => one === text)
  assert.equal(parsed.length, 4)
})

test("a viewer's frames and messages are few and small", () => {
  const { session, join } = start()
  const [ann, vic] = [join(), join({ key: session.viewerKey })]
  const frame = encodeDirect(ann.connection.clientId, new Uint8Array(10_000))
  for (let i = 0; i < 10; i++) vic.socket.emit('message', frame, true)
  assert.equal(ann.socket.frames.length, 1)
  const answers = Array.from({ length: 200 }, (_, ts) => vic.socket.say({ t: 'ping', ts })!.t)
  assert.deepEqual([answers[100], answers[199]], ['pong', 'error'])
  assert.equal(ann.socket.say({ t: 'ping', ts: 1 })?.t, 'pong')
})

test('a peer that sends no hello is disconnected after ten seconds, one that joined is not', () => {
  const { clock, open, join } = start()
  const [{ socket }, joined] = [open(), join()]
  clock.run(9999)
  assert.equal(socket.closed, null)
  clock.run('1 min')
  assert.deepEqual(socket.closed, { code: 4400, reason: 'expected hello' })
  assert.equal(joined.socket.closed, null)
})

test('peers without a colour get one that nobody has', () => {
  const { join, rooms, session } = start()
  join({ identity: { name: 'Ben', kind: 'bot', color: '#ff5c5c' } })
  for (let i = 0; i < 12; i++) join()
  const colors = rooms
    .get(session.record.id)!
    .peerList()
    .map((peer) => peer.color)
  assert.equal(new Set(colors).size, 12)
  assert.equal(colors.at(-1), '#ff5c5c')
})

test('only the owner key makes a host, who alone gets new keys for everyone', () => {
  const { join, session, rooms } = start()
  const guest = join({ owner: session.editorKey }).socket
  const viewer = join({ key: session.viewerKey }).socket
  const host = join({ owner: session.ownerKey }).socket
  const refused = guest.say({ t: 'rekey', rid: 'r001' })
  assert.ok(refused?.t === 'reply' && refused.code === 'not_host')
  const reply = host.say({ t: 'rekey', rid: 'r002' })
  assert.ok(reply?.t === 'reply' && reply.keys)
  assert.deepEqual(guest.heard.at(-1), { t: 'key', key: reply.keys.editor })
  assert.deepEqual(viewer.heard.at(-1), { t: 'key', key: reply.keys.viewer })
  const record = rooms.record(session.record.id)!
  assert.equal(rooms.authenticate(record, reply.keys.viewer), 'viewer')
  const answers = Array.from(
    { length: 100 },
    (_, i) => host.say({ t: 'rekey', rid: `more${i}` })?.t,
  )
  assert.deepEqual([answers.indexOf('error'), host.closed], [59, null])
})

test('a flood is refused without harm, batch by batch', () => {
  const { clock, join, metrics } = start({ messageBurst: 3, messagesPerSecond: 10, opsBurst: 2 })
  const { socket } = join()
  const two = { ...BATCH, ops: [BATCH.ops[0], BATCH.ops[0]] }
  assert.equal(socket.say(two)?.t, 'ack')
  const answers = [socket.say(BATCH), socket.say(BATCH), socket.say({ t: 'ping', ts: 1 })]
  assert.deepEqual(
    answers.map((answer) => answer && 'message' in answer && [answer.t, answer.message]),
    [
      ['reject', 'too many operations; slow down'],
      ['reject', 'too many messages'],
      ['error', 'too many messages'],
    ],
  )
  assert.equal(metrics.get('kestrin_messages_rejected_total'), 3)
  assert.equal(socket.closed, null)
  clock.run(100)
  assert.equal(socket.say({ t: 'ping', ts: 7 })?.t, 'pong')
})

test('malformed messages of a joined peer are answered and change nothing', () => {
  const { join } = start()
  const { socket } = join()
  const nested = '['.repeat(5_000_000)
  const cases: [text: string, t: string, message: string][] = [
    ['{"t":"hello"}', 'error', 'hello.v invalid'],
    ['{', 'error', 'invalid JSON'],
    ['{"t":"ops","b":"b001","ops":[]}', 'reject', 'ops is empty'],
    ['{"ops":[],"b":"b001","t":"ops"}', 'reject', 'ops is empty'],
    [nested, 'error', 'nested too deeply'],
    [`{"t":"ops","b":"b001","ops":${nested}`, 'reject', 'nested too deeply'],
    // Brackets in a text are text.
    [`{"t":"x","a":"\\\\\\"${nested}"}`, 'error', 'unknown message type'],
  ]
  // Processor time: wall time would depend on how busy the machine is.
  const began = process.threadCpuUsage()
  for (const [text, t, message] of cases) {
    const answer = socket.say(text)
    assert.deepEqual(answer && 'message' in answer && [answer.t, answer.message], [t, message])
  }
  const { user, system } = process.threadCpuUsage(began)
  assert.ok(user + system < 1_000_000, 'other peers must not be held up')
  assert.equal(socket.closed, null)
})

test('a peer that does not read is cut off, but may take its time for the welcome', () => {
  const { join } = start({ maxBufferedBytes: 1000, maxDirectBufferedBytes: 500 })
  const { socket } = join()
  socket.bufferedAmount = 30_000_000
  for (let i = 0; i < 20; i++) socket.say({ t: 'ping', ts: i })
  assert.equal(socket.closed, null)
  for (let i = 0; i < 20; i++) socket.say({ t: 'ping', ts: i })
  assert.equal(socket.closed, 'terminated')
})

test('what a peer missed is encoded only as it is read', () => {
  const { open, hello, join } = start()
  const { socket } = join()
  const create = { op: 'create', id: 'one1', type: 'scene', parent: 'song', order: 'a0', props: {} }
  for (const id of ['one1', 'two2', 'three'])
    socket.say({ ...BATCH, b: `made-${id}`, ops: [{ ...create, id }] })
  const late = open().socket
  let unread: Iterable<Uint8Array> = []
  late.sendText = (pieces) => void (unread = pieces)
  late.say(hello({ lastSeq: 1 }))
  const pieces = Array.from(unread, String)
  assert.doesNotMatch(pieces[0]!, /made-/)
  const { catchup } = JSON.parse(pieces.join(''))
  assert.deepEqual(
    catchup.map(({ b }: { b: string }) => b),
    ['made-two2', 'made-three'],
  )
})

test('a silent peer is disconnected at the second heartbeat, one that still reads its backlog is not', () => {
  const { join } = start()
  const [silent, answering, reading] = [join(), join(), join()]
  const beat = (unsent: number): void => {
    reading.socket.bufferedAmount = unsent
    for (const { connection, socket } of [silent, answering, reading]) {
      if (!socket.closed) connection.beat()
    }
    answering.socket.emit('pong')
  }
  beat(30_000_000)
  assert.equal(silent.socket.closed, null)
  beat(20_000_000)
  assert.equal(silent.socket.closed, 'terminated')
  // What others do meanwhile queues up behind, and doesn't count against it.
  beat(5_000_000)
  beat(0)
  assert.equal(reading.socket.closed, null)
  beat(0)
  assert.equal(reading.socket.closed, 'terminated')
  assert.equal(answering.socket.closed, null)
})

test('an edit on a connection that has just become slow is refused if it crossed another', () => {
  for (const isSlow of [false, true]) {
    const { clock, join } = start()
    const [ann, ben] = [join(), join()]
    const place = (b: string, start: number): object => ({
      t: 'ops',
      b,
      ops: [{ op: 'set', id: 'c001', props: { start } }],
    })
    const clip = { view: 'arrangement', kind: 'midi', start: 0, length: 4 }
    const ops = [
      {
        op: 'create',
        id: 't001',
        type: 'track',
        parent: 'song',
        order: 'a0',
        props: { kind: 'midi' },
      },
      { op: 'create', id: 'c001', type: 'clip', parent: 't001', props: clip },
    ]
    ann.socket.say({ t: 'ops', b: 'b001', ops })
    ben.socket.emit('pong')
    clock.run(1000)
    ann.socket.say(place('b002', 8))
    if (!isSlow) ben.socket.emit('pong')
    clock.run(500)
    assert.equal(ben.socket.say(place('b003', 16))?.t, isSlow ? 'ack' : 'batch')
  }
})

test('direct frames pass from peer to peer, and are dropped silently for a busy one', () => {
  const { join, metrics } = start({ maxDirectBufferedBytes: 500 })
  const [ann, ben] = [join(), join()]
  const frame = encodeDirect(ben.connection.clientId, new Uint8Array([1, 2]))
  ann.socket.heard.length = 0
  ann.socket.emit('message', frame, true)
  assert.deepEqual(ben.socket.frames, [
    encodeDirect(ann.connection.clientId, new Uint8Array([1, 2])),
  ])
  ben.socket.bufferedAmount = 501
  ann.socket.emit('message', frame, true)
  assert.deepEqual([ben.socket.frames.length, ann.socket.heard.length], [1, 0])
  ann.socket.emit('message', Buffer.from('KD?'), true)
  assert.equal(ann.socket.heard.length, 1)
  assert.equal(metrics.get('kestrin_direct_messages_total'), 1)
  assert.equal(metrics.get('kestrin_direct_dropped_total'), 2)
})

test("an internal error closes only that message's connection", (t) => {
  const { join, rooms, session } = start()
  const [ann, ben] = [join(), join()]
  t.mock.method(rooms.get(session.record.id)!, 'setFocus', () => {
    throw new Error('a fault')
  })
  ann.socket.say({ t: 'presence', focus: null })
  assert.deepEqual(ann.socket.closed, { code: 1011, reason: 'internal error' })
  assert.equal(ben.socket.say({ t: 'ping', ts: 1 })?.t, 'pong')
})
