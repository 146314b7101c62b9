// Every edit waits for its batch to be stored, beside a bare insert of the same bytes.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type BatchRecord, newId } from '@vantoro/core'
import { Store } from '@vantoro/relay'

const BATCHES = 20_000
// Of a Set with about 50,000 notes: an edit may not cost more because the Set is large.
const SNAPSHOT_BYTES = 1_600_000
const ROOM = 'amber-chord-417'

const ops = Array.from({ length: 10 }, () => ({
  op: 'set' as const,
  id: newId(),
  props: { volume: Math.random() },
}))
const batch = (seq: number): BatchRecord => ({
  seq,
  b: newId(),
  from: 'abcdefgh12345678',
  ops,
  actor: { name: 'Ann', color: '#ff5c5c', kind: 'live' },
  at: Date.now(),
  sum: '378c1493b8497de6',
})

function times(store: (record: BatchRecord) => void): string {
  const taken = new Float64Array(BATCHES)
  for (let i = 0; i < BATCHES; i++) {
    const record = batch(i + 1)
    const start = performance.now()
    store(record)
    taken[i] = performance.now() - start
  }
  taken.sort()
  const mean = taken.reduce((sum, ms) => sum + ms, 0) / BATCHES
  const slowest = taken[Math.floor(BATCHES * 0.999)]!
  return `${(mean * 1000).toFixed(0)} µs, one in a thousand over ${slowest.toFixed(1)} ms`
}

export default function store(): void {
  const folder = mkdtempSync(join(tmpdir(), 'vantoro-bench-'))
  const relay = new Store(folder)
  const bare = new DatabaseSync(join(folder, 'bare.sqlite'))
  try {
    relay.createRoom({ id: ROOM, name: 'Demo', createdAt: 1, editorKeyHash: '', viewerKeyHash: '' })
    relay.saveSnapshot(ROOM, new Uint8Array(SNAPSHOT_BYTES), 1, 0)
    bare.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
    bare.exec('CREATE TABLE batches (seq INTEGER PRIMARY KEY, text TEXT)')
    const insert = bare.prepare('INSERT INTO batches VALUES (?, ?)')
    const inserted = times((record) => insert.run(record.seq, JSON.stringify(record)))
    const appended = times((record) => relay.appendBatch(ROOM, record))
    console.log(`  a batch of 10 sets: ${appended}  (bare insert: ${inserted})`)
  } finally {
    bare.close()
    relay.close()
    rmSync(folder, { recursive: true })
  }
}
