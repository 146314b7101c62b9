// Every edit waits for its batch to be stored, beside a bare insert of the same bytes.
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type BatchRecord, newId } from '@vantoro/core'
import { Store } from '@vantoro/relay'
import { amount, inFolder, percentile, report, timed } from './tools/index.ts'

const BATCHES = 10_000
// Of a Set with about 50,000 notes: an edit may not cost more because the Set is large.
const SNAPSHOT_BYTES = 1_600_000
const ROOM = 'amber-chord-417'

/**
 * Made once and shared by all batches, so that every record carries the same ten ops and differs
 * only in its number, id and time.
 */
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

/**
 * All records are made before the first is timed, which keeps newId and the building of objects
 * out of the figures. `store` must finish its work synchronously, because `timed` does not wait
 * for a promise.
 */
function microseconds(store: (record: BatchRecord) => void): number[] {
  const records = Array.from({ length: BATCHES }, (_, i) => batch(i + 1))
  return records.map((record) => 1000 * timed(() => store(record)))
}

await inFolder(async (folder) => {
  const relay = new Store(folder)
  const bare = new DatabaseSync(join(folder, 'bare.sqlite'))
  try {
    // The room and its large snapshot are in place before any batch is appended, so that the
    // appends are measured against a big Set.
    relay.createRoom({ id: ROOM, name: 'Demo', createdAt: 1, editorKeyHash: '', viewerKeyHash: '' })
    relay.saveSnapshot(ROOM, new Uint8Array(SNAPSHOT_BYTES), 1, 0)
    // In WAL mode with NORMAL, a commit is appended to the log without a sync of its own; syncs
    // come with the checkpoints.
    bare.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
    bare.exec('CREATE TABLE batches (seq INTEGER PRIMARY KEY, text TEXT)')
    const insert = bare.prepare('INSERT INTO batches VALUES (?, ?)')
    // The text is made within the timed call, so the bare insert pays for its JSON too. With no
    // transaction around it, each insert is a commit of its own.
    const inserted = microseconds((record) => insert.run(record.seq, JSON.stringify(record)))
    const appended = microseconds((record) => relay.appendBatch(ROOM, record))
    // Of 10,000 sorted times, 99.9 picks index 9989: only ten batches took as long or longer.
    for (const [what, percent] of [
      ['median', 50],
      ['one in a thousand', 99.9],
    ] as const) {
      report(`a batch of 10 sets, ${what}`, percentile(appended, percent), 'µs', {
        beside: `a bare insert: ${amount(percentile(inserted, percent), 'µs')}`,
      })
    }
  } finally {
    bare.close()
    relay.close()
  }
})
