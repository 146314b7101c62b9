// What one session costs its relay, beside a bare server that only numbers, inserts and broadcasts.
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { Worker } from 'node:worker_threads'
import { PROTOCOL_VERSION } from '@vantoro/core'
import type { DocOp } from '@vantoro/core'
import { startRelay, testConfig } from '@vantoro/relay'
import type { RunningRelay } from '@vantoro/relay'
import { WebSocketServer } from 'ws'
import type { PeersJob, PeersReport } from './relay/peers.ts'

const EDITORS = 4
const PEERS = 16
const FULL_LOAD_MS = 4000
const LATENCY_MS = 6000
const NO_LIMIT = 1e9
const UNLIMITED = {
  messagesPerSecond: NO_LIMIT,
  messageBurst: NO_LIMIT,
  opsPerSecond: NO_LIMIT,
  opsBurst: NO_LIMIT,
  bytesPerSecond: NO_LIMIT,
  bytesBurst: NO_LIMIT,
}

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
  await Promise.all(threads.map((thread) => once(thread, 'message')))
  for (const thread of threads) thread.postMessage('go')
  const reports = await Promise.all(threads.map((thread) => once(thread, 'message')))
  await Promise.all(threads.map((thread) => thread.terminate()))
  return reports.map(([report]) => report as PeersReport)
}

const perSecond = (reports: PeersReport[], ms: number): number =>
  reports.reduce((sum, report) => sum + report.received, 0) / PEERS / (ms / 1000)

/** From an editor's send to the last peer's receipt. */
function latencies(reports: PeersReport[]): string {
  const last = new Map<number, number>()
  for (const { heard } of reports) {
    for (const [n, at] of heard) last.set(n, Math.max(at, last.get(n) ?? 0))
  }
  const times = reports
    .flatMap(({ sent }) => sent)
    .map(([n, at]) => last.get(n)! - at)
    .sort((a, b) => a - b)
  const at = (share: number): string => `${times[Math.floor(times.length * share)]!.toFixed(1)} ms`
  return `median ${at(0.5)}, 99th percentile ${at(0.99)}, longest ${times.at(-1)!.toFixed(1)} ms`
}

async function bareServer(folder: string): Promise<{ session: Session; close: () => void }> {
  const db = new DatabaseSync(join(folder, 'bare.sqlite'))
  db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
  db.exec('CREATE TABLE batches (seq INTEGER PRIMARY KEY, text TEXT)')
  const insert = db.prepare('INSERT INTO batches VALUES (?, ?)')
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const sockets = new WebSocketServer({ server, perMessageDeflate: false })
  let seq = 0
  sockets.on('connection', (ws) => {
    ws.on('message', (data: Buffer) => {
      const text = data.toString()
      insert.run(++seq, text)
      const batch = `{"seq":${seq},${text.slice(1)}`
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
function relaySession(relay: RunningRelay, nodes: number): Session {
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
  const maker = {
    clientId: 'maker',
    peerId: null,
    account: null,
    role: 'editor' as const,
    info: { clientId: 'maker', ...info, focus: null, joinedAt: 0 },
    send: () => {},
    sendDirect: () => false,
    close: () => {},
  }
  room.join(maker, null)
  for (let i = 0; i < ops.length; i += 5000) {
    room.submit(maker, `make-${i}`, ops.slice(i, i + 5000), { sync: true })
  }
  room.leave('maker')
  return {
    url: `${relay.url.replace('http', 'ws')}/ws`,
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

export default async function relayBench(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'vantoro-bench-'))
  const bare = await bareServer(folder)
  const relay = await startRelay(
    testConfig({ dataDir: join(folder, 'relay'), maxConnectionsPerIp: 0 }),
    { connectionLimits: UNLIMITED },
  )
  try {
    const bareRate = perSecond(await run(bare.session, FULL_LOAD_MS, null), FULL_LOAD_MS)
    const session = relaySession(relay, 10_000)
    const rate = perSecond(await run(session, FULL_LOAD_MS, null), FULL_LOAD_MS)
    console.log(
      `  ${EDITORS} editors among ${PEERS} peers, 10 sets a batch: ${rate.toFixed(0)} batches a second` +
        `  (bare server: ${bareRate.toFixed(0)}; ${((100 * rate) / bareRate).toFixed(0)} %)`,
    )
    const every = (1000 * EDITORS) / (rate / 10)
    console.log(`  at a tenth of that: ${latencies(await run(session, LATENCY_MS, every))}`)
    console.log(`  (bare server: ${latencies(await run(bare.session, LATENCY_MS, every))})`)
  } finally {
    bare.close()
    await relay.close()
    rmSync(folder, { recursive: true })
  }
}
