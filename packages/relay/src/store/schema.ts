// The database's tables, and how those of older relays become today's.
import { closeSync, existsSync, fsyncSync, openSync, renameSync, rmSync } from 'node:fs'
import type { DatabaseSync } from 'node:sqlite'
import { transaction } from './transaction.ts'

const BANS_AND_OLD_KEYS = `
CREATE TABLE room_bans (
  room_id TEXT PRIMARY KEY,
  bans TEXT NOT NULL
) WITHOUT ROWID;
CREATE TABLE room_old_keys (
  room_id TEXT NOT NULL,
  key_hash TEXT NOT NULL,
  at INTEGER NOT NULL,
  PRIMARY KEY (room_id, key_hash)
) WITHOUT ROWID;`

export const STORE_SCHEMA = `
CREATE TABLE meta (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL
);
CREATE TABLE rooms (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  editor_key_hash TEXT NOT NULL,
  viewer_key_hash TEXT NOT NULL,
  seq INTEGER NOT NULL DEFAULT 0,
  snapshot BLOB,
  snapshot_seq INTEGER NOT NULL DEFAULT 0,
  owner_key_hash TEXT,
  kind TEXT,
  live_major INTEGER
);
CREATE TABLE batches (
  room_id TEXT NOT NULL,
  seq INTEGER NOT NULL,
  batch_id TEXT NOT NULL,
  client_id TEXT NOT NULL,
  actor TEXT NOT NULL,
  ops TEXT NOT NULL,
  at INTEGER NOT NULL,
  sum TEXT NOT NULL,
  checksum_v INTEGER,
  PRIMARY KEY (room_id, seq)
) WITHOUT ROWID;
CREATE INDEX batches_by_id ON batches (room_id, batch_id);
CREATE TABLE room_blobs (
  room_id TEXT NOT NULL,
  sha256 TEXT NOT NULL,
  size INTEGER NOT NULL,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (room_id, sha256)
) WITHOUT ROWID;
CREATE TABLE versions (
  room_id TEXT NOT NULL,
  id TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  author TEXT NOT NULL,
  seq INTEGER NOT NULL,
  sha256 TEXT NOT NULL,
  name TEXT NOT NULL,
  size INTEGER NOT NULL,
  PRIMARY KEY (room_id, id)
) WITHOUT ROWID;
CREATE INDEX versions_by_time ON versions (room_id, created_at);
${BANS_AND_OLD_KEYS}`

/** The first turns schema 1 into schema 2, and so on. */
const MIGRATIONS = [
  'ALTER TABLE batches ADD COLUMN checksum_v INTEGER',
  'ALTER TABLE rooms ADD COLUMN owner_key_hash TEXT',
  'ALTER TABLE rooms ADD COLUMN kind TEXT',
  'ALTER TABLE rooms ADD COLUMN live_major INTEGER',
  BANS_AND_OLD_KEYS,
]
export const STORE_SCHEMA_VERSION = MIGRATIONS.length + 1

export interface Upgrade {
  from: number
  to: number
  /** The copy from before; null for a database in memory. */
  backup: string | null
}

/** Makes the tables of a new database or upgrades an older one; `file` is null in memory. */
export function migrate(db: DatabaseSync, file: string | null): Upgrade | null {
  if (!hasTable(db, 'meta') && !hasTable(db, 'rooms')) {
    transaction(db, () => {
      db.exec(STORE_SCHEMA)
      setVersion(db, STORE_SCHEMA_VERSION)
    })
    return null
  }
  const from = readVersion(db)
  if (from === STORE_SCHEMA_VERSION) return null

  const backup = file === null ? null : keepCopy(db, `${file}.schema-${from}.bak`)
  db.exec('CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL)')
  for (let version = from; version < STORE_SCHEMA_VERSION; version++) {
    try {
      transaction(db, () => {
        db.exec(MIGRATIONS[version - 1]!)
        setVersion(db, version + 1)
      })
    } catch (error) {
      const copy = backup === null ? '' : ` (a copy from before is at ${backup})`
      throw new Error(
        `Upgrading the relay's database to schema ${version + 1} failed: ${(error as Error).message}${copy}`,
        { cause: error },
      )
    }
  }
  return { from, to: STORE_SCHEMA_VERSION, backup }
}

function hasTable(db: DatabaseSync, name: string): boolean {
  return (
    db.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(name) !==
    undefined
  )
}

function readVersion(db: DatabaseSync): number {
  const row = hasTable(db, 'meta')
    ? db.prepare("SELECT value FROM meta WHERE key = 'schema'").get()
    : undefined
  const value = row ? String(row['value']) : '1'
  const version = Number(value)
  if (!Number.isInteger(version) || version < 1) {
    throw new Error(`The relay's database has an unknown schema ("${value}").`)
  }
  if (version > STORE_SCHEMA_VERSION) {
    throw new Error(
      `The relay's data was written by a newer relay (database schema ${version}; this one knows up to ${STORE_SCHEMA_VERSION}). Update this relay, or give it another data folder.`,
    )
  }
  return version
}

function setVersion(db: DatabaseSync, version: number): void {
  db.prepare("INSERT OR REPLACE INTO meta (key, value) VALUES ('schema', ?)").run(String(version))
}

/** A copy under its final name is whole and on the disk: a crash must not leave half a one there. */
function keepCopy(db: DatabaseSync, backup: string): string {
  if (existsSync(backup)) return backup
  const unfinished = `${backup}.part`
  rmSync(unfinished, { force: true })
  db.prepare('VACUUM INTO ?').run(unfinished)
  const copy = openSync(unfinished, 'r+')
  fsyncSync(copy)
  closeSync(copy)
  renameSync(unfinished, backup)
  return backup
}
