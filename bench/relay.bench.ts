// What one session costs its relay, beside a bare server that only numbers, inserts and broadcasts.
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { PROTOCOL_VERSION } from '@vantoro/core'
import type { DocOp } from '@vantoro/core'
import { startRelay, testConfig } from '@vantoro/relay'
import type { RoomManagerOptions, RunningRelay } from '@vantoro/relay'
import { WebSocket, WebSocketServer } from 'ws'
import type { PeersJob, PeersReport } from './relay/peers.ts'
import { amount, collectGarbage, inFolder, percentile, report } from './tools/index.ts'

const EDITORS = 4
const PEERS = 16
const FULL_LOAD_MS = 3000
const LATENCY_MS = 4000
const IDLE_SESSIONS = 200
const IDLE_MS = 2000
const NO_LIMIT = 1e9
/**
 * The editors send as fast as they are answered, so ordinary limits would be measured instead of
 * the relay's work.
 */
const UNLIMITED = {
  messagesPerSecond: NO_LIMIT,
  messageBurst: NO_LIMIT,
  opsPerSecond: NO_LIMIT,
  opsBurst: NO_LIMIT,
  bytesPerSecond: NO_LIMIT,
  bytesBurst: NO_LIMIT,
}

/**
 * What the peers need to know of a server. `nodes` is a promise that note0 up to note(nodes - 1)
 * can be set, as the editors share out these ids among themselves; a null from `hello` means that
 * nothing is sent or awaited first.
 */
interface Session {
  url: string
  hello: (name: string) => object | null
  nodes: number
}

/** Runs the peers on four threads, one editor each. */
async function run(session: Session, ms: number, every: number | null): Promise<PeersReport[]> {
  const threads = Array.from({ length: EDITORS }, (_, editor) => {
    const job: PeersJob = {
      url: session.url,
      hellos: Array.from({ length: PEERS / EDITORS }, (_, i) =>
        session.hello(`Peer ${editor}.${i}`),
      ),
      editor,
      editors: EDITORS,
      nodes: session.nodes,
      every,
      ms,
    }
    return new Worker(new URL('./relay/peers.ts', import.meta.url), { workerData: job })
  })
  // Each thread reports that its sockets are open before any gets its go, so that all load starts
  // together. The next message of a thread is then its report.
  await Promise.all(threads.map((thread) => once(thread, 'message')))
  for (const thread of threads) thread.postMessage('go')
  const reports = await Promise.all(threads.map((thread) => once(thread, 'message')))
  await Promise.all(threads.map((thread) => thread.terminate()))
  // `once` resolves to the list of the event's arguments, hence the destructuring.
  return reports.map(([report]) => report as PeersReport)
}

/**
 * Every batch goes to all peers, so the receipts are divided by their number: 48,000 receipts
 * among 16 peers in 3000 ms are 1000 batches a second.
 */
const perSecond = (reports: PeersReport[], ms: number): number =>
  reports.reduce((sum, report) => sum + report.received, 0) / PEERS / (ms / 1000)

/** From an editor's send to the last peer's receipt. */
function latencies(reports: PeersReport[]): number[] {
  const last = new Map<number, number>()
  for (const { heard } of reports) {
    // A thread knows only the last receipt among its own peers, so the latest over all threads
    // counts. Sent at 100 and heard at 101, 103, 102 and 101, a batch took 3 ms. The times can be
    // compared because the threads of one process share the high-resolution clock.
    for (const [n, at] of heard) last.set(n, Math.max(at, last.get(n) ?? 0))
  }
  return reports.flatMap(({ sent }) => sent).map(([n, at]) => last.get(n)! - at)
}

async function bareServer(folder: string): Promise<{ session: Session; close: () => void }> {
  const db = new DatabaseSync(join(folder, 'bare.sqlite'))
  db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
  db.exec('CREATE TABLE batches (seq INTEGER PRIMARY KEY, text TEXT)')
  const insert = db.prepare('INSERT INTO batches VALUES (?, ?)')
  // Port 0 lets the system choose a free one, which can be read only once the server is listening.
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const sockets = new WebSocketServer({ server, perMessageDeflate: false })
  let seq = 0
  sockets.on('connection', (ws) => {
    ws.on('message', (data: Buffer) => {
      const text = data.toString()
      insert.run(++seq, text)
      // The number is spliced into the text without parsing it: `{"t":"ops"…` becomes
      // `{"seq":7,"t":"ops"…`. This needs a JSON object with at least one field, and leaves the
      // batch's name near the start, where the peers look for it.
      const batch = `{"seq":${seq},${text.slice(1)}`
      // The sender gets its own batch back too. At full load that is what makes an editor send the
      // next one.
      for (const peer of sockets.clients) peer.send(batch)
    })
  })
  const { port } = server.address() as AddressInfo
  return {
    session: { url: `ws://127.0.0.1:${port}`, hello: () => null, nodes: 10_000 },
    close: () => {
      server.close()
      server.closeAllConnections()
      db.close()
    },
  }
}

/** A session whose document holds about this many notes. */
async function relaySession(relay: RunningRelay, nodes: number): Promise<Session> {
  const { record, editorKey } = relay.rooms.create('Bench')
  const ops: DocOp[] = [
    {
      op: 'create',
      id: 't001',
      type: 'track',
      parent: 'song',
      order: 'a0',
      props: { kind: 'midi' },
    },
  ]
  // A clip is pushed right before the first of its 500 notes, so a parent always precedes its
  // children, also across the slices below. Note 500 opens clip1, at 0 within it.
  for (let i = 0; i < nodes; i++) {
    const clip = `clip${Math.floor(i / 500)}`
    if (i % 500 === 0) {
      const props = { kind: 'midi', view: 'arrangement', start: i, length: 500 }
      ops.push({ op: 'create', id: clip, type: 'clip', parent: 't001', props })
    }
    const props = { pitch: 60, start: i % 500, duration: 1, velocity: 100 }
    ops.push({ op: 'create', id: `note${i}`, type: 'note', parent: clip, props })
  }
  const room = relay.rooms.get(record.id)!
  const info = { name: 'Maker', color: '#000000', kind: 'bot' as const, role: 'editor' as const }
  // Fills the room from inside, without a socket: what the room sends to this client is dropped.
  const maker = {
    clientId: 'maker',
    peerId: null,
    word: null,
    account: null,
    role: 'editor' as const,
    info: { clientId: 'maker', ...info, focus: null, joinedAt: 0 },
    roundTripMs: 0,
    send: () => {},
    sendDirect: () => false,
    close: () => {},
  }
  room.join(maker, null)
  for (let i = 0; i < ops.length; i += 5000) {
    room.submit(maker, `make-${i}`, ops.slice(i, i + 5000), { sync: true })
  }
  // Waits for the last slice, counting on one number a batch: 10,000 notes make 10,021 ops, so
  // 2.004 is passed at number 3. The lone track of an empty session waits for number 1.
  while (room.currentSeq < ops.length / 5000) await sleep(10)
  room.leave('maker')
  return {
    url: `${relay.url.replace('http', 'ws')}/ws`,
    // The last number is read when a peer says hello, after the filling, so the peer states that
    // it already has everything up to there.
    hello: (name) => ({
      t: 'hello',
      v: PROTOCOL_VERSION,
      room: record.id,
      key: editorKey,
      lastSeq: room.currentSeq,
      identity: { name, kind: 'bot' },
    }),
    nodes,
  }
}

/** Runs `use` with a relay on a disk folder of its own. */
const withRelay = <T>(
  roomOptions: Partial<RoomManagerOptions>,
  use: (relay: RunningRelay) => Promise<T>,
): Promise<T> =>
  inFolder(async (folder) => {
    const relay = await startRelay(testConfig({ dataDir: folder, maxConnectionsPerIp: 0 }), {
      connectionLimits: UNLIMITED,
      roomOptions,
    })
    // The relay is closed whether `use` succeeds or fails, and before the folder's own turn ends.
    return use(relay).finally(() => relay.close())
  })

const withBareServer = <T>(use: (session: Session) => Promise<T>): Promise<T> =>
  inFolder(async (folder) => {
    const { session, close } = await bareServer(folder)
    return use(session).finally(close)
  })

async function idleSessions(relay: RunningRelay): Promise<void> {
  const cpu = async (): Promise<number> => {
    const before = process.threadCpuUsage()
    await sleep(IDLE_MS)
    const { user, system } = process.threadCpuUsage(before)
    // Microseconds of CPU over milliseconds of waiting, as a percentage: 20,000 µs in 2000 ms are
    // 1%. Only this thread is counted.
    return (user + system) / 10 / IDLE_MS
  }
  // Both figures are taken before the first session exists, as the base for those after. The
  // clients' sockets live in this process as well, so they are part of the memory reported.
  const heapBefore = collectGarbage()
  const cpuBefore = await cpu()
  const sockets: WebSocket[] = []
  for (let i = 0; i < IDLE_SESSIONS; i++) {
    const session = await relaySession(relay, 0)
    const ws = new WebSocket(session.url)
    sockets.push(ws)
    await once(ws, 'open')
    ws.send(JSON.stringify(session.hello('Idle')))
    // Waits for the answer to the hello, so that joining isn't counted as idling.
    await once(ws, 'message')
  }
  const used = collectGarbage() - heapBefore
  report(`${IDLE_SESSIONS} idle sessions with a peer each`, await cpu(), '% of a core', {
    atMost: 1,
    beside: `without any: ${amount(cpuBefore, '%')}`,
  })
  report('their memory', used / 1e6, 'MB')
  for (const ws of sockets) ws.terminate()
}

const fullLoad = async (session: Session): Promise<number> =>
  perSecond(await run(session, FULL_LOAD_MS, null), FULL_LOAD_MS)

const bareRate = await withBareServer(fullLoad)
const rate = await withRelay({}, async (relay) => fullLoad(await relaySession(relay, 10_000)))
report(`${EDITORS} editors among ${PEERS} peers, 10 sets a batch`, rate, 'batches a second', {
  atLeast: (2 / 3) * bareRate,
  beside: `bare server: ${amount(bareRate, 'a second')}`,
})

/**
 * Turns a tenth of the relay's full rate into each editor's beat: at 2000 batches a second, 200
 * are wanted, so each of 4 editors sends one every 20 ms. The bare server gets the same beat, not
 * a tenth of its own rate, so that both times are for equal load.
 */
const atATenth = async (session: Session): Promise<number[]> =>
  latencies(await run(session, LATENCY_MS, (1000 * EDITORS) / (rate / 10)))
const bareTimes = await withBareServer(atATenth)

function reportLatency(what: string, times: number[]): void {
  for (const [name, percent, atMost] of [
    ['median', 50, 2],
    ['99th percentile', 99, 10],
  ] as const) {
    const beside = `bare server: ${amount(percentile(bareTimes, percent))}`
    report(`${what}, ${name}`, percentile(times, percent), 'ms', { atMost, beside })
  }
}

await withRelay({}, async (relay) => {
  reportLatency(
    'to the last peer at a tenth of that load',
    await atATenth(await relaySession(relay, 10_000)),
  )
})
await withRelay({ snapshotEvery: 200 }, async (relay) => {
  // The run has to end before the snapshots are counted for the label, and the relay is still open
  // then.
  const times = await atATenth(await relaySession(relay, 50_000))
  reportLatency(
    `with ${relay.metrics.get('kestrin_snapshots_total')} snapshots of 50,000 nodes`,
    times,
  )
})
await withRelay({}, idleSessions)
