// Every session's document as a whole, which allows pruning old batches.
import type { DatabaseSync } from 'node:sqlite'
import type { DocSnapshot } from '@vantoro/core'
import { decodeSnapshot } from './snapshot-encoding.ts'
import { transaction } from './transaction.ts'

/** Of a session's batches. Who was away for longer than these gets the whole document. */
const MOST_KEPT_BYTES = 64 * 2 ** 20

export interface StoredSnapshot {
  snapshot: DocSnapshot | null
  seq: number
}

export class Snapshots {
  private readonly db: DatabaseSync
  private readonly sql

  constructor(db: DatabaseSync) {
    this.db = db
    this.sql = {
      load: db.prepare('SELECT snapshot, snapshot_seq AS seq FROM rooms WHERE id = ?'),
      // A gzip file ends with the length of what it holds.
      size: db.prepare('SELECT substr(snapshot, -4) AS size FROM rooms WHERE id = ?'),
      save: db.prepare(`
        UPDATE rooms SET snapshot = ?, snapshot_seq = ?2, seq = max(seq, ?2), updated_at = ?
        WHERE id = ? AND snapshot_seq < ?2`),
      prune: db.prepare('DELETE FROM batches WHERE room_id = ? AND seq <= ?'),
      pruneBytes: db.prepare(`
        DELETE FROM batches WHERE room_id = ?1 AND seq <= min(?2, (
          SELECT ifnull(max(seq), 0) FROM (
            SELECT seq, sum(octet_length(ops)) OVER (ORDER BY seq DESC) AS bytes
            FROM batches WHERE room_id = ?1)
          WHERE bytes > ?3))`),
    }
  }

  load(id: string): StoredSnapshot {
    const row = this.sql.load.get(id) as { snapshot: Uint8Array | null; seq: number } | undefined
    if (!row) return { snapshot: null, seq: 0 }
    return { snapshot: row.snapshot && decodeSnapshot(row.snapshot), seq: row.seq }
  }

  /** The length of its JSON. */
  size(id: string): number {
    const size = this.sql.size.get(id)?.['size']
    return size instanceof Uint8Array && size.length === 4 ? Buffer.from(size).readUInt32LE() : 0
  }

  /** Changes nothing when the stored snapshot is as new. */
  save(id: string, data: Uint8Array, seq: number, keepAfterSeq: number, now: number): boolean {
    return transaction(this.db, () => {
      const written = this.sql.save.run(data, seq, now, id).changes > 0
      if (written && keepAfterSeq > 0) this.sql.prune.run(id, keepAfterSeq)
      if (written) this.sql.pruneBytes.run(id, seq, MOST_KEPT_BYTES)
      return written
    })
  }
}
