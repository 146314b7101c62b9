// What a collaborator waits for, and what staying in sync costs a computer that plays music meanwhile.
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { Doc, PROTOCOL_VERSION, SyncClient, newId } from '@vantoro/core'
import type { ClientSocket, DocOp } from '@vantoro/core'
import { ManualClock, randomSong, seededRandom } from '@vantoro/core/testing'
import { startRelay, testConfig } from '@vantoro/relay'
import { WebSocket, WebSocketServer } from 'ws'
import { assertSame, set, world } from '../test/world/index.ts'
import { amount, median, report } from './tools/index.ts'

const TURNS = 100
const OUTBOX_MS = 15

/** From one peer's edit to the other's change event, over loopback. */
async function latency(): Promise<number[]> {
  // A real relay and two real clients, all in this process and on one event loop, so the work of
  // all three is part of each time.
  const relay = await startRelay(testConfig())
  const session = relay.rooms.create('Bench')
  const clients = ['ann', 'ben'].map((name) => {
    const client = new SyncClient({
      url: `ws://127.0.0.1:${relay.port}/ws`,
      room: session.record.id,
      key: session.editorKey,
      identity: { name, kind: 'live' },
    })
    client.connect()
    return client
  })
  await Promise.all(clients.map((client) => client.whenSynced()))
  const [ann, ben] = clients as [SyncClient, SyncClient]
  const times: number[] = []
  for (let i = 0; i < TURNS; i++) {
    // The listener is set before the submit, so the change cannot slip past, and `once` leaves
    // none behind for the next turn.
    const heard = new Promise<void>((resolve) => ben.once('change', () => resolve()))
    const start = performance.now()
    // The tempo runs from 100 to 149 and starts again, so no turn sets the value of the turn
    // before, which might bring no change to hear of.
    ann.submit([set('song', { tempo: 100 + (i % 50) })])
    await heard
    times.push(performance.now() - start - OUTBOX_MS)
    await sleep(2)
  }
  for (const client of clients) client.close()
  await relay.close()
  return times
}

/** The same path through a server that only forwards messages. */
async function bareLatency(): Promise<number[]> {
  // Port 0 lets the system choose a free port, which is known only after 'listening'.
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  server.on('connection', (socket) => {
    socket.on('message', (data) => {
      // The sender gets its message back as well, but only its arrival at `to` is waited for.
      for (const client of server.clients) client.send(data)
    })
  })
  await once(server, 'listening')
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`
  const [from, to] = [new WebSocket(url), new WebSocket(url)]
  // Both have to be open first: `ws` throws on a send while still connecting, and a message sent
  // before `to` had joined would never reach it.
  await Promise.all([once(from, 'open'), once(to, 'open')])
  const times: number[] = []
  for (let i = 0; i < TURNS; i++) {
    const heard = once(to, 'message')
    const start = performance.now()
    // The outbox's timer is part of the way: timers fire late by up to a millisecond.
    await new Promise((resolve) => setTimeout(resolve, OUTBOX_MS))
    from.send(`{"t":"ops","b":"${newId()}","ops":[]}`)
    await heard
    times.push(performance.now() - start - OUTBOX_MS)
  }
  for (const client of server.clients) client.terminate()
  server.close()
  return times
}

/** A client whose relay is this file: only the client's own work is timed. */
function alone(nodes: number): { own: number; others: number } {
  // A fixed seed gives the same song on every run, so that figures from different runs can be
  // compared.
  const truth = randomSong(seededRandom(7), nodes)
  const sent: string[] = []
  const clock = new ManualClock()
  // The client puts its handlers on this object and the code below calls them by hand. A
  // readyState of 1 means open in the WebSocket standard; whatever the client sends ends up in
  // `sent`.
  const socket = {
    readyState: 1,
    binaryType: '',
    send: (data: string | Uint8Array) => void sent.push(String(data)),
    close() {},
    onopen: null,
    onmessage: null,
    onclose: null,
    onerror: null,
  } as ClientSocket
  const client = new SyncClient({
    url: '',
    room: 'bench',
    key: 'bench-key',
    identity: { name: 'ann', kind: 'live' },
    createSocket: () => socket,
    clock,
  })
  const hear = (message: object): void => socket.onmessage!({ data: JSON.stringify(message) })
  client.connect()
  socket.onopen!(undefined as never)
  const room = { id: 'bench', name: '', createdAt: 0, kind: 'full', liveMajor: 12 }
  const snapshot = truth.toSnapshot()
  const welcome = {
    t: 'welcome',
    v: PROTOCOL_VERSION,
    epoch: 'bench',
    clientId: 'ann1',
    role: 'editor',
  }
  // Snapshot, checksum and seq 0 describe the same state, from which `commit` goes on counting.
  hear({ ...welcome, room, seq: 0, sum: truth.checksum(), peers: [], snapshot })
  // The relay's copy of the song. Each batch has to carry the checksum of the document after it,
  // so every op is applied here too.
  const relayed = Doc.fromSnapshot(snapshot)
  const tracks = truth.children('song', 'track')
  let seq = 0
  // Calls must be made in the order in which the batches are heard, since `seq` and the checksum
  // build on the batch before: the first round makes 1 from the own edit and 2 from the other's.
  const commit = (b: string, ops: DocOp[]): object => {
    for (const op of ops) relayed.apply(op)
    const actor = { name: 'ben', color: '#000000', kind: 'live' }
    return { t: 'batch', seq: ++seq, b, from: 'x', ops, actor, at: 0, sum: relayed.checksum() }
  }
  const time = { own: 0, others: 0 }
  const rounds = 2000
  for (let i = 0; i < rounds; i++) {
    const { id } = tracks[i % tracks.length]!
    // The value lies strictly between 0 and 1, from 0.00025 to 0.99975, and is new in each round,
    // so a track never gets the volume that it already has.
    client.submit([set(id, { volume: (i + 0.5) / rounds })])
    // The manual clock moves on by the outbox's delay without any waiting. That makes the client
    // send its batch, which is then the last entry of `sent`.
    clock.run(OUTBOX_MS)
    const { b, ops } = JSON.parse(sent.at(-1)!) as { b: string; ops: DocOp[] }
    // Both batches are made before the stopwatch starts: applying their ops and summing the
    // document is the relay's share.
    const own = commit(b, ops)
    const others = commit(newId(), [set(id, { pan: (i + 0.5) / rounds })])
    let start = performance.now()
    hear(own)
    time.own += performance.now() - start
    start = performance.now()
    hear(others)
    time.others += performance.now() - start
  }
  client.close()
  // The average in microseconds: 80 ms over 2000 rounds is 40 µs.
  return { own: (time.own / rounds) * 1000, others: (time.others / rounds) * 1000 }
}

/** Both work without the session, on different things, then come back: ms of work in all, and the relay's. */
function reunion(): [all: number, relay: number] {
  const { ann, ben, clock, relay, settle, close } = world({
    song: randomSong(seededRandom(3), 10_000)
      .all()
      .flatMap(({ id, type, parent, order, props }): DocOp[] => {
        if (parent === null || id === 'master') return []
        return [{ op: 'create', id, type, parent, order, props }]
      }),
  })
  // Both peers must hold the whole song before they are cut off, as the edits below are to notes
  // found in Ann's copy.
  settle()
  const notes = ann.doc.all().filter(({ type }) => type === 'note')
  ann.cut()
  ben.cut()
  // Both edit the same notes but different props, so neither overwrites the other. Velocity stays
  // within 1 to 126 and probability within 0 to 0.99. With fewer than 10,000 notes the index wraps
  // round and notes are set again.
  for (let i = 0; i < 10_000; i++) {
    const { id } = notes[i % notes.length]!
    ann.submit([set(id, { velocity: 1 + (i % 126) })])
    ben.submit([set(id, { probability: (i % 100) / 100 })])
  }
  clock.run('1 h')
  const { room } = relay
  const submit = room.submit.bind(room)
  let sequencing = 0
  // Wrapped only after the cut and just before the return, so that the sum holds the relay's work
  // for the reunion alone.
  room.submit = (...batch) => {
    const arrived = performance.now()
    submit(...batch)
    sequencing += performance.now() - arrived
  }
  const start = performance.now()
  ann.join()
  ben.join()
  // Five seconds of the manual clock: the reconnecting and syncing run inside this call, while
  // performance.now measures the real time that they take.
  clock.run('5 s')
  const spent = performance.now() - start
  // Stands after the stopwatch, so the comparison costs nothing in the figure, and a run that
  // ended with unequal documents throws.
  assertSame(ann, ben, relay)
  close()
  return [spent, sequencing]
}

report("from submit to change, beyond the outbox's 15 ms, median", median(await latency()), 'ms', {
  atMost: 3,
  beside: `a timer and a bare socket server: ${amount(median(await bareLatency()))}`,
})
/**
 * The same work on songs of two sizes: a cost that grows with the size of the document shows as a
 * gap between them.
 */
const [small, large] = [alone(1000), alone(100_000)]
for (const [what, key] of [
  ['an own batch confirmed', 'own'],
  ["another's batch taken in", 'others'],
] as const) {
  report(`100,000 nodes, ${what}`, large[key], 'µs', {
    beside: `1,000 nodes: ${amount(small[key], 'µs')}`,
  })
}
/**
 * Four runs, sorted by their total; the quickest is taken as a pair, so that the relay's share
 * belongs to the same run as the total.
 */
const [all, sequencing] = Array.from({ length: 4 }, reunion).toSorted(([a], [b]) => a - b)[0]!
// The relay's share is taken off and the rest halved between the two peers: 300 ms in all with 60
// for the relay makes 120 each.
report(
  '10,000 sets by each of two while apart, work for each until they are equal',
  (all - sequencing) / 2,
  'ms',
  { atMost: 150, beside: `for the relay: ${amount(sequencing)}` },
)
