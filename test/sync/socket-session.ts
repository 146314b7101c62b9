// A session over real sockets: a relay in a process of its own, killed now and then, behind a network
// that breaks. At the end everyone holds the same, and every edit is there or was reported as lost.
import { equal, ok } from 'node:assert/strict'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { SyncClient } from '@vantoro/core'
import { randomOp, seededRandom } from '@vantoro/core/testing'
import { RelayProgram } from '../relay/program.ts'
import { FlakyProxy } from './flaky-proxy.ts'

const PEERS = 4

export async function runSocketSession(ms: number, seed = 1): Promise<void> {
  const dataDir = await mkdtemp(join(tmpdir(), 'vantoro-life-'))
  const random = seededRandom(seed)
  let relay = await RelayProgram.start(dataDir)
  const port = Number(new URL(relay.url).port)
  const proxy = await FlakyProxy.start(port)
  const { room, editorKey } = await relay.createSession()
  const told = new Set<string>()
  const committed = new Set<string>()
  /** By whoever made them, perhaps before anyone else saw them. */
  const deleted = new Set<string>()
  const marks: string[] = []
  const marksIn = (value: unknown): string[] => JSON.stringify(value).match(/mark-\d+/g) ?? []
  const clients = Array.from({ length: PEERS }, (_, i) => {
    const client = new SyncClient({
      url: `ws://127.0.0.1:${proxy.port}/ws?room=${room.id}`,
      room: room.id,
      key: editorKey,
      peer: `installation-${i}`,
      identity: { name: `Peer ${i}`, kind: 'live' },
      answerMs: 1500,
      probeMs: 1000,
    })
    const note = ({ ops }: { ops: unknown }): void => {
      for (const mark of marksIn(ops)) committed.add(mark)
    }
    client.on('batch', note)
    client.on('synced', ({ catchup }) => catchup?.forEach(note))
    client.on('change', (change) => {
      if (change.origin !== 'local') return
      for (const made of change.changes) if (made.kind === 'delete') deleted.add(made.node.id)
    })
    client.on('rejected', ({ ops }) => marksIn(ops).forEach((mark) => told.add(mark)))
    client.on('dropped', ({ ops, dropped }) => {
      for (const { i: at } of dropped) marksIn(ops[at]).forEach((mark) => told.add(mark))
    })
    client.connect()
    return client
  })
  try {
    await Promise.all(clients.map((client) => client.whenSynced(10_000)))
    const end = performance.now() + ms
    // A busy machine takes longer for as many edits.
    while (performance.now() < end || marks.length < ms / 100) {
      const client = random.pick(clients)
      client.submit([randomOp(random, client.doc)])
      const mark = `mark-${marks.length}`
      marks.push(mark)
      client.submit([
        { op: 'create', id: mark, type: 'locator', parent: 'song', props: { time: 0, name: mark } },
      ])
      const chance = random()
      if (chance < 0.01) proxy.cut()
      else if (chance < 0.015) {
        proxy.freeze()
        await sleep(random.int(4000))
        proxy.thaw()
      } else if (chance < 0.02) proxy.bytesPerSecond = random.pick([null, 20_000, 200_000])
      else if (chance < 0.024) {
        await relay.end('SIGKILL')
        relay = await RelayProgram.start(dataDir, '--port', String(port))
      }
      await sleep(random.int(20))
    }
    proxy.bytesPerSecond = null
    for (const client of clients) {
      client.checkConnection('the test is over')
      await client.whenSynced(30_000)
      await client.whenIdle(30_000)
    }
    const last = Math.max(...clients.map(({ seq }) => seq))
    for (let i = 0; i < 100 && clients.some(({ seq }) => seq < last); i++) await sleep(50)
    const sums = clients.map(({ confirmedDoc }) => confirmedDoc.checksum())
    equal(new Set(sums).size, 1, 'every peer holds the same document')
    for (const mark of marks) {
      ok(committed.has(mark) || told.has(mark) || deleted.has(mark), `${mark} is gone`)
    }
  } finally {
    for (const client of clients) client.close()
    proxy.close()
    await relay.end('SIGTERM')
    await rm(dataDir, { recursive: true, force: true })
  }
}
