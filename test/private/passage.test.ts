import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { Readable } from 'node:stream'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { TimerScope, timeoutSignal } from '@vantoro/core'
import {
  PassageHost,
  newSessionKeyPair,
  passageAddress,
  hostAnswer,
  privateFailureOf,
  privateTransport,
} from '../../app/engine/access/index.ts'
import { APP_VERSION } from '../../app/engine/live/index.ts'
import { RelayApi, roomKeyHashes, startPrivateRelay } from '../../app/engine/storage/index.ts'
import { Cloud } from '../../stand-ins/cloud/index.ts'
import type { PassingFrame } from '../../stand-ins/cloud/index.ts'
import { simulation } from '../world/index.ts'

async function privateSession(t: TestContext, cloudAheadMs = 0) {
  const sim = await simulation(t, {
    computers: { ann: { live: false }, ben: { live: false }, net: { live: false } },
  })
  const { clock, ann, ben, net } = sim
  const cloud = new Cloud()
  const { passages } = cloud
  passages.clock = Object.assign(new TimerScope(clock), { now: () => clock.now() + cloudAheadMs })
  const key = newSessionKeyPair()
  const address = passageAddress(net.serve(cloud.server), key.x)
  const { url: relayUrl, embedded } = await clock.finish(startPrivateRelay({}, ann))
  const { record, editorKey, viewerKey } = embedded.rooms.create('Song')
  const room = record.id
  const keys = { hashes: () => roomKeyHashes(embedded, room) }
  const newHost = (): PassageHost => {
    const host = new PassageHost({
      address,
      key,
      room,
      relayUrl,
      keyHashes: () => keys.hashes(),
      logger: ann.log,
      computer: ann,
    })
    sim.defer(() => host.stop())
    host.start()
    return host
  }
  const transport = privateTransport(address, ben)
  sim.defer(() => (transport.close(), embedded.close()))
  const host = newHost()
  await clock.until(() => host.state.status === 'online')

  const headers = { authorization: `Bearer ${editorKey}` }
  const own = `/api/rooms/${room}`
  const fetch = (path: string, init: RequestInit = {}) =>
    transport.fetch(address + path, { headers, ...init })
  const ask = (path: string, init?: RequestInit) =>
    clock.finish(
      fetch(path, init).then(async (answer) => ({
        status: answer.status,
        text: await answer.text(),
      })),
    )
  async function store(bytes: Buffer, key = editorKey) {
    const path = `${own}/blobs/${createHash('sha256').update(bytes).digest('hex')}`
    const upload = {
      headers: { authorization: `Bearer ${key}` },
      size: bytes.length,
      body: Readable.from([bytes]),
      stallMs: 60_000,
    }
    return { path, ...(await clock.finish(transport.upload(address + path, upload))) }
  }
  return {
    clock,
    ann,
    ben,
    passages,
    host,
    newHost,
    keys,
    embedded,
    record,
    editorKey,
    viewerKey,
    transport,
    address,
    own,
    fetch,
    ask,
    store,
  }
}
type Session = Awaited<ReturnType<typeof privateSession>>

test('a guest reaches only the allowed requests of its own session', async (t) => {
  const { ask, own, embedded } = await privateSession(t)
  assert.equal((await ask(`${own}?since=5`)).status, 200)
  const other = embedded.rooms.create('Other')
  const headers = { authorization: `Bearer ${other.editorKey}` }
  const cases: [method: string, path: string, status: number][] = [
    ['GET', `/api/rooms/${other.record.id}`, 401],
    ['GET', `${own}/../${other.record.id}`, 401],
    ['GET', `${own}/%2e%2e/${other.record.id}`, 401],
    ['GET', '/api/info/../../metrics', 404],
    ['GET', '//api/info', 404],
    ['POST', '/api/rooms', 404],
  ]
  for (const [method, path, status] of cases)
    assert.equal((await ask(path, { method, headers })).status, status, path)
  assert.equal((await ask(own, { method: 'DELETE' })).status, 401)
  assert.equal((await ask(own, { headers: { 'content-length': '-1' } })).status, 400)
  const { text } = await ask('/api/info')
  assert.ok(text.includes('"version"') && !text.includes('"urls"'))
})

test('a viewer who holds every stream keeps nobody out', async (t) => {
  const { clock, passages, host, ben, address, viewerKey, ask, own } = await privateSession(t)
  passages.maxStreams = Infinity
  const headers = { authorization: `Bearer ${viewerKey}` }
  // Each as if from another computer.
  const held = Array.from({ length: 400 }, () => privateTransport(address, Object.create(ben)))
  t.after(() => held.forEach((transport) => transport.close()))
  await clock.finish(Promise.all(held.map((one) => one.fetch(address + own, { headers }))))
  assert.equal(host.state.streams, 400)
  assert.equal((await ask(own)).status, 200)
})

test('a record that the passage tampers with is rejected, and so is all that follows', async (t) => {
  const { clock, passages, fetch, store } = await privateSession(t)
  const file = Buffer.alloc(600_000, 'a private take')
  const { path } = await store(file)
  let kept: Buffer
  const attacks: Record<string, (passing: PassingFrame, nth: number) => void> = {
    change: ({ frame, forward }) => forward(Buffer.from(frame).fill(frame[9]! ^ 1, 9, 10)),
    repeat: ({ frame, forward }) => [frame, frame].forEach(forward),
    drop: ({ frame, forward }, nth) => (nth > 0 ? forward(frame) : undefined),
    swap: ({ frame, forward }, nth) =>
      nth === 0 ? void (kept = frame) : [frame, kept].forEach(forward),
    reflect: ({ frame, sendBack }) => sendBack(frame),
  }
  for (const [name, attack] of Object.entries(attacks)) {
    let fromHost = 0
    passages.intercept = (passing) =>
      passing.from === 'host' && ++fromHost > 3
        ? attack(passing, fromHost - 4)
        : passing.forward(passing.frame)
    const pieces: Uint8Array[] = []
    const read = async (): Promise<void> => {
      for await (const piece of (await fetch(path)).body!) pieces.push(piece as Uint8Array)
    }
    await assert.rejects(
      clock.finish(read()),
      (error) => /doesn't open/.test(privateFailureOf(error)?.message ?? ''),
      name,
    )
    const got = Buffer.concat(pieces)
    assert.ok(got.length <= 3 * 65_536 && got.equals(file.subarray(0, got.length)), name)
    await clock.runAsync('1 s')
  }
})

test('each kind of failure has its message', async (t) => {
  const cases: [failure: string, sentence: RegExp, arrange: (session: Session) => unknown][] = [
    ['host-away', /isn't hosting/, ({ host }) => host.stop()],
    ['no-answer', /didn't answer in time/, ({ passages }) => (passages.announces = false)],
    [
      'door',
      /doesn't open the session right now/,
      ({ embedded, record, host }) => (embedded.rooms.rekey(record), host.doorsChanged()),
    ],
    ['busy', /as many connections/, ({ passages }) => (passages.maxStreams = 0)],
    ['update', /too old/, ({ passages }) => passages.outdated.add(APP_VERSION)],
    [
      'refused',
      /isn't one of the session's/,
      ({ embedded, record }) => embedded.rooms.rekey(record),
    ],
    [
      'wrong-key',
      /isn't this session's host/,
      ({ passages }) =>
        (passages.intercept = ({ frame, index, sendBack }) => {
          assert.equal(index, 0, 'nothing follows the hello')
          sendBack(hostAnswer(frame, newSessionKeyPair()).answer)
        }),
    ],
    ['no-key', /holds no key/, (session) => (session.editorKey = '')],
    [
      'unreachable',
      /can't be reached/,
      ({ passages }) => (passages.intercept = () => passages.cut()),
    ],
  ]
  for (const [failure, sentence, arrange] of cases) {
    await t.test(failure, async (t) => {
      const session = await privateSession(t)
      const { clock, transport } = session
      arrange(session)
      await clock.runAsync('1 s')
      const socket = transport.socket('', session.editorKey)
      const heard: unknown[] = []
      socket.onmessage = ({ data }) => heard.push(JSON.parse(data as string).code)
      await clock.until(() => socket.readyState === 3)
      assert.equal(transport.liveFailure?.failure, failure)
      assert.match(transport.liveFailure.message, sentence)
      assert.deepEqual(heard, failure === 'refused' ? ['unauthorized'] : [])
    })
  }
})

test('new links end the streams of the old keys, but keys that are missing for a moment end none', async (t) => {
  const { clock, host, keys, embedded, record, transport, editorKey } = await privateSession(t)
  const socket = transport.socket('', editorKey)
  let closed: unknown
  socket.onclose = (event) => (closed = event)
  const { hashes } = keys
  await clock.runAsync('1 s')
  keys.hashes = () => []
  await clock.runAsync('200 s')
  assert.equal(socket.readyState, 1)
  keys.hashes = hashes
  const fresh = embedded.rooms.rekey(record)
  host.doorsChanged()
  await clock.runAsync('1 s')
  assert.deepEqual(closed, { code: 4406, reason: 'new links' })
  assert.equal(await clock.finish(transport.hostThere(fresh.editor)), true)
  host.stop()
  await clock.runAsync('1 s')
  assert.equal(await clock.finish(transport.hostThere(fresh.editor)), false)
})

test('a host whose clock is an hour off gets its passage, and two hosts stop fighting for it', async (t) => {
  const { clock, host, newHost, ask, own } = await privateSession(t, 3_600_000)
  assert.equal((await ask(own)).status, 200)
  const rival = newHost()
  await clock.runAsync('60 s')
  assert.deepEqual(
    [host.state.status, host.state.code, rival.state.status],
    ['refused', 'replaced', 'online'],
  )
})

test('after a lost stream a GET is repeated once, and a POST is not', async (t) => {
  const { passages, ask, own } = await privateSession(t)
  let [losses, streams] = [0, 0]
  passages.intercept = ({ frame, from, index, forward }) => {
    if (from === 'host' && index === 0) streams++
    forward(from === 'host' && index === 1 && losses-- > 0 ? Buffer.of(9) : frame)
  }
  losses = 1
  await assert.rejects(ask(`${own}/blobs`, { method: 'POST', body: '{}' }))
  assert.equal(streams, 1)
  losses = 2
  await assert.rejects(ask(own))
  assert.equal(streams, 3)
  losses = 1
  assert.equal((await ask(own)).status, 200)
  assert.equal(streams, 5)
})

test('downloads that nobody reads hold a window each, no call and no upload, and aborted streams serve again', async (t) => {
  const { clock, passages, host, fetch, ask, own, store } = await privateSession(t)
  const file = Buffer.alloc(5_000_000, 'take')
  const { path } = await store(file)
  assert.equal((await store(Buffer.alloc(5_000_000, 'x'), 'wrong')).status, 401)
  let passed = 0
  passages.intercept = ({ frame, from, forward }) => {
    if (from === 'host') passed += frame.length
    forward(frame)
  }
  const six = await clock.finish(Promise.all(Array.from({ length: 6 }, () => fetch(path))))
  let seventh: Response | undefined
  void fetch(path).then((answer) => (seventh = answer))
  assert.equal((await ask(own)).status, 200)
  assert.equal((await store(Buffer.from('a new take'))).status, 201)
  await clock.runAsync('5 s')
  assert.ok(!seventh && passed < 6 * 2.01 * 2 ** 20, `${passed} bytes passed`)
  for (const answer of six) await answer.body!.cancel()
  await clock.until(() => seventh !== undefined)
  assert.ok(file.equals(Buffer.from(await clock.finish(seventh!.arrayBuffer()))))
  await clock.runAsync('15 s')
  assert.equal(host.state.streams, 8)
  await clock.runAsync('70 s')
  assert.equal(host.state.streams, 0)
})

test("large files' parts that are on their way hold up no call", async (t) => {
  const { clock, transport, address, own, editorKey, ask } = await privateSession(t)
  for (const digit of ['a', 'b']) {
    const parts = `${own}/blobs/${digit.repeat(64)}/parts`
    const begun = await ask(parts, { method: 'POST', body: '{"size":20000000}' })
    const { upload, partBytes } = JSON.parse(begun.text)
    const headers = { authorization: `Bearer ${editorKey}`, 'x-kestrin-upload': upload }
    const body = new Readable({ read() {} })
    const part = { headers, size: partBytes, body, stallMs: 60_000 }
    transport.upload(`${address}${parts}/1`, part).catch(() => {})
  }
  const began = clock.now()
  assert.equal((await ask(own)).status, 200)
  assert.ok(clock.now() - began < 5000)
})

test('a guest gets the new key that is still on its way before its stream of the old one ends', async (t) => {
  const { clock, ann, ben, host, embedded, record, address, editorKey } = await privateSession(t)
  const api = new RelayApi(address, { computer: ben })
  const client = api.syncClient({
    room: record.id,
    key: editorKey,
    identity: { name: 'Ben', kind: 'live' },
  })
  client.on('key', (key) => api.useKey(key))
  client.connect()
  await clock.finish(client.whenSynced())
  ann.loopback.latency = [5, 5]
  const keys = embedded.rooms.rekey(record)
  embedded.rooms.get(record.id)!.sendKeys(keys, 'the host')
  host.doorsChanged()
  await clock.runAsync('10 s')
  assert.deepEqual([client.key, client.status, host.state.streams], [keys.editor, 'synced', 1])
  client.close()
})

test("a sync stream that doesn't begin with a hello to this session is refused", async (t) => {
  const { clock, transport, editorKey, embedded } = await privateSession(t)
  const other = embedded.rooms.create('Other')
  const cases: [first: object, code: number][] = [
    [{ t: 'ping' }, 4400],
    [{ t: 'hello', room: other.record.id, key: other.editorKey }, 4401],
    [{ t: 'hello', name: 'x'.repeat(65_536) }, 1009],
  ]
  for (const [first, code] of cases) {
    const socket = transport.socket('', editorKey)
    socket.onopen = () => socket.send(JSON.stringify(first))
    const closed = new Promise((resolve) => (socket.onclose = (event) => resolve(event.code)))
    assert.equal(await clock.finish(closed), code)
  }
})

test('a host whose passage has gone silent registers again', async (t) => {
  const { clock, ann, host, ask, own } = await privateSession(t)
  ann.network.freeze()
  await clock.until(() => host.state.status === 'offline')
  assert.equal(host.state.detail, 'the session server stopped answering')
  ann.network.restore()
  await clock.until(() => host.state.status === 'online')
  assert.equal((await ask(own)).status, 200)
})

test('a transfer that is cancelled or stands still fails, and the next one works', async (t) => {
  const { clock, passages, transport, address, own, editorKey, store, fetch } =
    await privateSession(t)
  const file = Buffer.alloc(5_000_000, 'take')
  const upload = (signal?: AbortSignal) =>
    clock.finish(
      transport.upload(`${address}${own}/blobs/${'a'.repeat(64)}`, {
        headers: { authorization: `Bearer ${editorKey}` },
        size: file.length,
        body: Readable.from([file]),
        stallMs: 30_000,
        ...(signal && { signal }),
      }),
    )
  passages.intercept = ({ frame, index, forward }) => (index < 3 ? forward(frame) : undefined)
  await assert.rejects(upload(timeoutSignal(clock, 1000)), /the upload was cancelled/)
  await assert.rejects(upload(), /upload stalled/)
  passages.intercept = undefined
  const { path, status } = await store(file)
  assert.ok(status < 300)

  const { body } = await clock.finish(fetch(path))
  passages.intercept = () => {}
  await assert.rejects(
    clock.finish(new Response(body).arrayBuffer()),
    (error) => !!privateFailureOf(error),
  )
  passages.intercept = undefined
  assert.equal((await clock.finish((await clock.finish(fetch(path))).bytes())).length, file.length)
})

test("the host doesn't take a slow download for silence", async (t) => {
  const { clock, ben, fetch, store } = await privateSession(t)
  // More than the window, so that the host isn't done before the guest gives credit back.
  const file = Buffer.alloc(2_200_000, 'take')
  const { path } = await store(file)
  ben.network.bytesPerSecond = 4000
  const download = async () => (await fetch(path)).arrayBuffer()
  assert.ok(file.equals(Buffer.from(await clock.finish(download()))))
})

test("an upload isn't taken for stalled while a slow line still carries it", async (t) => {
  const { ben, store } = await privateSession(t)
  ben.network.bytesPerSecond = 25_000
  assert.equal((await store(Buffer.alloc(3_000_000, 'take'))).status, 201)
})

test('a slow or quiet live connection shows that it is alive', async (t) => {
  const { clock, ben, transport, editorKey } = await privateSession(t)
  const socket = transport.socket('', editorKey)
  await clock.until(() => socket.readyState === 1)
  await clock.runAsync('30 s')
  assert.ok(socket.bytesReceived! > 0, 'a ping of the host')
  ben.network.bytesPerSecond = 10_000
  socket.send('x'.repeat(2_000_000))
  assert.ok(socket.bufferedAmount! > 500_000, 'within the window, but not gone yet')
  socket.close()
})
