// Every session's batches in their order, as far back as peers may still need them.
import type { DatabaseSync } from 'node:sqlite'
import { type BatchRecord, CHECKSUM_VERSION } from '@vantoro/core'
import type { LoggedBatch } from './types.ts'

interface BatchRow {
  seq: number
  batch_id: string
  client_id: string
  actor: string
  ops: string
  at: number
  sum: string
  checksum_v: number | null
}

export class BatchLog {
  private readonly sql

  constructor(db: DatabaseSync) {
    this.sql = {
      // One statement is a transaction of its own, which spares every edit a BEGIN and a COMMIT.
      append: db.prepare(`
        INSERT INTO batches (room_id, seq, batch_id, client_id, actor, ops, at, sum, checksum_v)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`),
      after: db.prepare(`
        SELECT seq, batch_id, client_id, actor, ops, at, sum, checksum_v FROM batches
        WHERE room_id = ? AND seq > ? ORDER BY seq LIMIT ?`),
      first: db.prepare('SELECT min(seq) AS seq FROM batches WHERE room_id = ?'),
      find: db.prepare('SELECT seq FROM batches WHERE room_id = ? AND batch_id = ?'),
    }
  }

  append(roomId: string, { seq, b, from, actor, ops, at, sum }: BatchRecord): void {
    this.sql.append.run(
      roomId,
      seq,
      b,
      from,
      JSON.stringify(actor),
      JSON.stringify(ops),
      at,
      sum,
      CHECKSUM_VERSION,
    )
  }

  after(roomId: string, seq: number, limit: number): LoggedBatch[] {
    const rows = this.sql.after.all(roomId, seq, limit) as unknown as BatchRow[]
    return rows.map((row) => ({
      batch: {
        seq: row.seq,
        b: row.batch_id,
        from: row.client_id,
        ops: JSON.parse(row.ops),
        actor: JSON.parse(row.actor),
        at: row.at,
        sum: row.sum,
      },
      checksum: row.checksum_v,
      size: row.ops.length,
    }))
  }

  firstSeq(roomId: string): number | null {
    return this.sql.first.get(roomId)!['seq'] as number | null
  }

  find(roomId: string, batchId: string): number | null {
    return (this.sql.find.get(roomId, batchId)?.['seq'] as number | undefined) ?? null
  }
}
