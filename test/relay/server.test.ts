import assert from 'node:assert/strict'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { type AddressInfo, type Socket, connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { type TestContext, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { Doc, laneId } from '@vantoro/core'
import type { ApplyResult, DocOp } from '@vantoro/core'
import { ManualClock, eventually } from '@vantoro/core/testing'
import { startRelay, statfsFree, testConfig } from '@vantoro/relay'
import type { CreatedRoom, RelayConfig, RelayOptions, RunningRelay } from '@vantoro/relay'
import { WebSocket } from 'ws'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'
import { RawPeer, track } from './raw-peer.ts'

async function start(
  t: TestContext,
  config: Partial<RelayConfig> = {},
  options: RelayOptions = {},
): Promise<RunningRelay> {
  const relay = await startRelay(testConfig(config), { drainMs: 100, ...options })
  t.after(() => relay.close())
  return relay
}

const enter = (relay: RunningRelay, session: CreatedRoom, fields: object = {}): Promise<RawPeer> =>
  RawPeer.join(relay.url, session.record.id, session.editorKey, fields)

test('a failed start releases everything', async (t) => {
  const dataDir = temporaryFolder(t)
  const { port } = await start(t)
  const clock = new ManualClock()
  const taken = startRelay(testConfig({ dataDir, port }), { clock })
  await assert.rejects(taken, { code: 'EADDRINUSE' })
  assert.equal(readdirSync(dataDir).includes('relay.lock'), false)
  assert.equal(clock.pending, 0)
})

test('a socket is let in or refused before any handshake', async (t) => {
  const allowedOrigins = ['https://vantoro.example']
  const config = { maxConnectionsPerIp: 2, allowedOrigins }
  const relay = await start(t, config, { drainMs: 60_000 })
  const open = async (path: string, origin?: string): Promise<WebSocket | number> => {
    const ws = new WebSocket(relay.url.replace('http', 'ws') + path, { ...(origin && { origin }) })
    const opened = once(ws, 'open').then(() => ws)
    const refused = once(ws, 'unexpected-response').then(([request, response]) => {
      request.destroy()
      return response.statusCode as number
    })
    return Promise.race([opened, refused])
  }
  assert.equal(await open('/'), 404)
  assert.equal(await open('/ws/x'), 404)
  for (const origin of ['https://elsewhere.example', 'null']) {
    assert.equal(await open('/ws', origin), 403)
  }
  const first = await open('/ws?room=x', relay.url)
  const second = await open('/ws', allowedOrigins[0])
  assert.equal(await open('/ws'), 429)
  assert.ok(first instanceof WebSocket && second instanceof WebSocket)
  first.close()
  await once(first, 'close')
  await eventually(t, () => relay.metrics.get('kestrin_connections_open') < 2)
  const third = await open('/ws')
  assert.ok(third instanceof WebSocket)
  const stopped = relay.close()
  assert.equal(await open('/ws'), 503)
  assert.equal((await fetch(`${relay.url}/readyz`)).status, 503)
  for (const socket of [second, third]) socket.close()
  await stopped
})

test('a banned person comes back when the host lets them', async (t) => {
  const relay = await start(t)
  const session = relay.rooms.create('Song')
  const host = await enter(relay, session, { owner: session.ownerKey })
  const ben = {
    identity: { name: 'Ben', kind: 'live' },
    peer: 'bens-desktop',
    peerWord: 'b'.repeat(43),
  }
  const desktop = await enter(relay, session, ben)
  host.say({ t: 'remove', rid: 'r001', clientId: desktop.welcome.clientId, ban: true })
  assert.equal((await host.next('reply')).removed, 1)
  assert.equal(await desktop.closed, 4410)
  const refused = await enter(relay, session, ben)
  assert.deepEqual([refused.all('error')[0]?.code, await refused.closed], ['banned', 4411])

  const reply = async (request: object): Promise<ReturnType<typeof host.all<'reply'>>[0]> => {
    host.say(request)
    const { rid } = request as { rid: string }
    return (await host.until((m) => m.t === 'reply' && m.rid === rid)) as never
  }
  const { bans } = await reply({ t: 'bans', rid: 'r002' })
  assert.deepEqual((await reply({ t: 'unban', rid: 'r003', id: bans![0]!.id })).bans, [])
  const back = await enter(relay, session, ben)
  const { keys } = await reply({ t: 'rekey', rid: 'r004' })
  assert.equal((await back.next('key')).key, keys!.editor)
  const late = await enter(relay, session)
  assert.match(late.all('error')[0]!.message, /^The host made new invite links/)
  assert.ok((await enter(relay, { ...session, editorKey: keys!.editor })).welcome)
})

test('who asks for a session gets its people without where they are, which may be long', async (t) => {
  const relay = await start(t)
  const session = relay.rooms.create('Song')
  const { id } = session.record
  const ann = await enter(relay, session)
  ann.say({ t: 'presence', focus: { trackId: 't001' } })
  await eventually(t, () => relay.rooms.get(id)!.peerList()[0]!.focus !== null)
  const headers = { 'x-kestrin-key': session.editorKey }
  const answer = await fetch(`${relay.url}/api/rooms/${id}`, { headers })
  const { peers } = (await answer.json()) as { peers: { name: string; focus: unknown }[] }
  assert.deepEqual(
    peers.map(({ name, focus }) => [name, focus]),
    [['Ann', null]],
  )
})

test('a disk without space for files takes edits, until there is hardly any left', async (t) => {
  const free = await statfsFree(tmpdir())
  for (const [floor, answer] of [
    [2, 'batch'],
    [16, 'reject'],
  ] as const) {
    const relay = await start(t, { dataDir: temporaryFolder(t), minFreeBytes: floor * free })
    const session = relay.rooms.create('Song')
    const ann = await enter(relay, session)
    ann.say({ t: 'ops', b: 'b001', ops: [track('t001')] })
    assert.equal((await ann.next(answer)).b, 'b001')
    const upload = { method: 'PUT', headers: { 'x-kestrin-key': session.editorKey }, body: 'x' }
    const file = `${relay.url}/api/rooms/${session.record.id}/blobs/${'0'.repeat(64)}`
    assert.equal((await fetch(file, upload)).status, 507)
  }
})

test("a fault in one session doesn't affect the others", async (t) => {
  const relay = await start(t)
  const [broken, sound] = [relay.rooms.create('One'), relay.rooms.create('Two')]
  const [ann, ben] = [await enter(relay, broken), await enter(relay, sound)]
  const apply = Reflect.get(Doc.prototype, 'apply') as (op: DocOp) => ApplyResult
  t.mock.method(Doc.prototype, 'apply', function (this: Doc, op: DocOp) {
    if (op.id === 'poison') throw new Error('a fault')
    return apply.call(this, op)
  })
  const poison = { t: 'ops', b: 'b001', ops: [track('t001'), track('poison')] }
  ann.say(poison)
  assert.equal(await ann.closed, 1011)
  ben.say({ t: 'ops', b: 'b001', ops: [track('t001')] })
  assert.equal((await ben.next('batch')).seq, 1)
  const returned = await enter(relay, broken)
  assert.equal(returned.welcome.snapshot?.nodes.length, 2)
  returned.say(poison)
  assert.equal((await returned.next('reject')).code, 'bad_request')
  returned.say({ t: 'ops', b: 'b002', ops: [track('t001')] })
  assert.equal((await returned.next('batch')).seq, 1)
})

test('a large session is joined over a slow connection, and a dead connection is closed', async (t) => {
  const clock = new ManualClock()
  const connectionLimits = { maxBufferedBytes: 10_000_000 }
  const relay = await start(t, {}, { clock, drainMs: 0, connectionLimits })
  const session = relay.rooms.create('Large')
  const room = relay.rooms.get(session.record.id)!
  const ann = await enter(relay, session)
  ann.say({ t: 'ops', b: 'b001', ops: [track('t001')] })
  const points = Array.from({ length: 250_000 }, (_, i) => [i, Math.abs(Math.sin(i))])
  for (const [i, target] of ['mixer:volume', 'mixer:pan', 'mixer:panL'].entries()) {
    const props = { target, kind: 'float', points }
    const lane = { op: 'create', id: laneId('t001', target), type: 'lane', parent: 't001', props }
    ann.say({ t: 'ops', b: `lane-${i}`, ops: [lane] })
    await ann.until((message) => message.t === 'batch' && message.seq === 2 + i)
  }

  const line = await slowLine(t, relay.port)
  const slow = RawPeer.join(line.url, session.record.id, session.editorKey)
  while (room.peerCount < 2) await line.pass(1)
  for (let round = 0; round < 2; round++) {
    await line.pass(4_000_000)
    ann.say({ t: 'ops', b: `round-${round}`, ops: [track(`r${round}00`)] })
    await ann.until((message) => message.t === 'batch' && message.seq === 5 + round)
    clock.run('30 s')
    await answers(ann)
    assert.equal(room.peerCount, 2, `round ${round}`)
  }
  await line.open()
  const { welcome } = await slow
  assert.ok(JSON.stringify(welcome).length > 20_000_000)
  await (await slow).until((message) => message.t === 'batch' && message.seq === 6)

  await line.cut()
  for (let round = 0; round < 3; round++) {
    clock.run('30 s')
    await answers(ann)
  }
  assert.equal(room.peerCount, 1)
})

/** Its pong has arrived once the relay has answered what was said after it. */
async function answers(peer: RawPeer): Promise<void> {
  const ts = peer.heard.length
  peer.say({ t: 'ping', ts })
  await peer.until((message) => message.t === 'pong' && message.ts === ts)
}

/** A connection to the relay on which nothing comes back but what the test lets pass. */
async function slowLine(t: TestContext, port: number) {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const relay = connect(port, '127.0.0.1')
  const taken = once(server, 'connection').then(([peer]: Socket[]) => {
    peer!.pipe(relay).on('error', () => {})
    return peer!.on('error', () => {})
  })
  t.after(async () => {
    server.close()
    relay.destroy()
    ;(await taken).destroy()
  })
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async pass(bytes: number): Promise<void> {
      const peer = await taken
      for (let passed = 0; passed < bytes;) {
        const chunk = relay.read() as Buffer | null
        if (chunk) peer.write(chunk)
        else await Promise.race([once(relay, 'readable'), sleep(20)])
        passed += chunk?.length ?? 1
      }
    },
    open: async () => relay.pipe(await taken),
    cut: async () => relay.unpipe(await taken),
  }
}
