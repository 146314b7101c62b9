// Which sessions use which stored files, and the Live Sets saved among them.
import type { DatabaseSync } from 'node:sqlite'
import type { VersionRecord } from './types.ts'

const USED_BY = `
  SELECT sha256 FROM room_blobs WHERE room_id = ?1
  UNION ALL SELECT sha256 FROM versions WHERE room_id = ?1`

/** Before the first of the files that a deletion is about. */
const DELETION = 'unneeded-files:'

export class FilesTable {
  private readonly sql

  constructor(db: DatabaseSync) {
    this.sql = {
      link: db.prepare(`
        INSERT OR IGNORE INTO room_blobs (room_id, sha256, size, created_at) VALUES (?, ?, ?, ?)`),
      size: db.prepare('SELECT size FROM room_blobs WHERE room_id = ? AND sha256 = ?'),
      addVersion: db.prepare(`
        INSERT INTO versions (room_id, id, created_at, author, seq, sha256, name, size)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)`),
      versions: db.prepare(`
        SELECT room_id AS roomId, id, created_at AS createdAt, author, seq, sha256, name, size
        FROM versions WHERE room_id = ? ORDER BY created_at DESC LIMIT ?`),
      // By way of the sessions: the links have no index of their own by file.
      isUsed: db.prepare(`
        SELECT EXISTS (
          SELECT 1 FROM room_blobs WHERE room_id IN (SELECT id FROM rooms) AND sha256 = ?1
        ) OR EXISTS (SELECT 1 FROM versions WHERE sha256 = ?1) AS used`),
      usedBy: db.prepare(USED_BY),
      noteDeletion: db.prepare('INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)'),
      deletions: db.prepare(`SELECT value FROM meta WHERE key LIKE '${DELETION}%'`),
      endDeletion: db.prepare('DELETE FROM meta WHERE key = ?'),
      usedElsewhere: db.prepare(`
        SELECT sha256 FROM room_blobs WHERE room_id <> ?1 AND sha256 IN (${USED_BY})
        UNION SELECT sha256 FROM versions WHERE room_id <> ?1 AND sha256 IN (${USED_BY})`),
    }
  }

  link(roomId: string, sha256: string, size: number, now: number): void {
    this.sql.link.run(roomId, sha256, size, now)
  }

  size(roomId: string, sha256: string): number | null {
    return (this.sql.size.get(roomId, sha256)?.['size'] as number | undefined) ?? null
  }

  isUsed(sha256: string): boolean {
    return this.sql.isUsed.get(sha256)?.['used'] === 1
  }

  addVersion(version: VersionRecord): void {
    const { roomId, id, createdAt, author, seq, sha256, name, size } = version
    this.sql.addVersion.run(roomId, id, createdAt, author, seq, sha256, name, size)
  }

  versions(roomId: string, limit: number): VersionRecord[] {
    const rows = this.sql.versions.all(roomId, limit) as unknown as VersionRecord[]
    return rows.map((row) => ({ ...row }))
  }

  noteDeletion(files: readonly string[]): void {
    if (files[0]) this.sql.noteDeletion.run(DELETION + files[0], JSON.stringify(files))
  }

  deletions(): string[][] {
    return this.sql.deletions.all().map(({ value }) => JSON.parse(String(value)) as string[])
  }

  endDeletion([first]: readonly string[]): void {
    if (first) this.sql.endDeletion.run(DELETION + first)
  }

  /** The files that nobody needs once this session is gone. */
  onlyUsedBy(roomId: string): string[] {
    const hashes = (rows: Record<string, unknown>[]) =>
      new Set(rows.map((row) => row['sha256'] as string))
    const elsewhere = hashes(this.sql.usedElsewhere.all(roomId))
    return [...hashes(this.sql.usedBy.all(roomId))].filter((sha256) => !elsewhere.has(sha256))
  }
}
