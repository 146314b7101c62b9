// The sessions with their keys.
import type { DatabaseSync } from 'node:sqlite'
import { parseLiveMajor, parseSessionKind } from '@vantoro/core'
import { transaction } from './transaction.ts'
import type { NewRoom, RoomKeys, RoomRecord } from './types.ts'

const MAX_OLD_KEYS = 16

// A session's row holds its snapshot too, and SQLite rewrites a row as a whole: if every batch
// wrote its number there, an edit of a large Set would cost milliseconds. So the row keeps pace
// with the snapshots only, and the batch log tells the rest.
const HEADS = `
  FROM rooms LEFT JOIN batches AS last ON last.room_id = rooms.id
    AND last.seq = (SELECT max(seq) FROM batches WHERE room_id = rooms.id)`
const UPDATED_AT = 'max(rooms.updated_at, ifnull(last.at, 0))'

export class RoomsTable {
  private readonly db: DatabaseSync
  private readonly sql

  constructor(db: DatabaseSync) {
    this.db = db
    this.sql = {
      count: db.prepare('SELECT count(*) AS n FROM rooms'),
      create: db.prepare(`
        INSERT INTO rooms (id, name, created_at, updated_at, editor_key_hash, viewer_key_hash,
          owner_key_hash, kind, live_major)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`),
      get: db.prepare(`
        SELECT id, name, created_at AS createdAt, ${UPDATED_AT} AS updatedAt,
          editor_key_hash AS editorKeyHash, viewer_key_hash AS viewerKeyHash,
          owner_key_hash AS ownerKeyHash, kind, live_major AS liveMajor,
          max(rooms.seq, ifnull(last.seq, 0)) AS seq, snapshot_seq AS snapshotSeq
        ${HEADS} WHERE rooms.id = ?`),
      keys: db.prepare(`
        SELECT editor_key_hash AS editorKeyHash, viewer_key_hash AS viewerKeyHash
        FROM rooms WHERE id = ?`),
      touch: db.prepare('UPDATE rooms SET updated_at = max(updated_at, ?) WHERE id = ?'),
      stale: db.prepare(`
        SELECT id, ${UPDATED_AT} AS updatedAt ${HEADS}
        WHERE rooms.updated_at < ?1 AND ifnull(last.at, 0) < ?1
        ORDER BY updatedAt LIMIT ?2`),
      setKeys: db.prepare(`
        UPDATE rooms SET editor_key_hash = ?, viewer_key_hash = ?, updated_at = ? WHERE id = ?`),
      // Later than all others even when the computer's clock was set back: the oldest are forgotten.
      timeOfOldKeys: db.prepare(`
        SELECT max(?, ifnull(max(at) + 1, 0)) AS at FROM room_old_keys WHERE room_id = ?`),
      keepOldKeys: db.prepare(`
        INSERT OR REPLACE INTO room_old_keys (room_id, key_hash, at)
        SELECT id, editor_key_hash, ?1 FROM rooms WHERE id = ?2
        UNION ALL SELECT id, viewer_key_hash, ?1 FROM rooms WHERE id = ?2`),
      forgetOldKeys: db.prepare(`
        DELETE FROM room_old_keys WHERE room_id = ?1 AND key_hash NOT IN
          (SELECT key_hash FROM room_old_keys WHERE room_id = ?1 ORDER BY at DESC LIMIT ?2)`),
      wasKey: db.prepare('SELECT 1 FROM room_old_keys WHERE room_id = ? AND key_hash = ?'),
    }
  }

  count(): number {
    return this.sql.count.get()!['n'] as number
  }

  create(room: NewRoom): void {
    this.sql.create.run(
      room.id,
      room.name,
      room.createdAt,
      room.createdAt,
      room.editorKeyHash,
      room.viewerKeyHash,
      room.ownerKeyHash ?? null,
      room.kind ?? null,
      room.liveMajor ?? null,
    )
  }

  get(id: string): RoomRecord | null {
    const row = this.sql.get.get(id) as unknown as RoomRecord | undefined
    if (!row) return null
    return { ...row, kind: parseSessionKind(row.kind), liveMajor: parseLiveMajor(row.liveMajor) }
  }

  keys(id: string): RoomKeys | null {
    return (this.sql.keys.get(id) as unknown as RoomKeys | undefined) ?? null
  }

  touch(id: string, at: number): void {
    this.sql.touch.run(at, id)
  }

  stale(before: number, limit: number): { id: string; updatedAt: number }[] {
    const rows = this.sql.stale.all(before, limit) as { id: string; updatedAt: number }[]
    return rows.map((row) => ({ ...row }))
  }

  setKeys(id: string, editorKeyHash: string, viewerKeyHash: string, now: number): void {
    transaction(this.db, () => {
      this.sql.keepOldKeys.run(this.sql.timeOfOldKeys.get(now, id)!['at']!, id)
      this.sql.forgetOldKeys.run(id, MAX_OLD_KEYS)
      this.sql.setKeys.run(editorKeyHash, viewerKeyHash, now, id)
    })
  }

  wasKey(id: string, keyHash: string): boolean {
    return this.sql.wasKey.get(id, keyHash) !== undefined
  }
}
