// Everything a relay must not lose, in one SQLite database: the sessions with their keys, their
// batches and snapshots, the hosts' bans, and which session uses which file.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { type BatchRecord, type Clock, Doc, newId, systemClock } from '@vantoro/core'
import { BatchLog } from './batch-log.ts'
import { Checkpoints } from './checkpoints.ts'
import { lockDataDir, unlockDataDir } from './data-folder-lock.ts'
import { FilesTable } from './files-table.ts'
import { People, peerWordsKey } from './people.ts'
import { RoomsTable } from './rooms-table.ts'
import { type Upgrade, migrate } from './schema.ts'
import { encodeSnapshot, encodeSnapshotAsync, snapshotJson } from './snapshot-encoding.ts'
import { Snapshots, type StoredSnapshot } from './snapshots.ts'
import { explained, openDatabase } from './sqlite.ts'
import { transaction } from './transaction.ts'
import type {
  BanEntry,
  LoggedBatch,
  NewRoom,
  RoomKeys,
  RoomRecord,
  VersionRecord,
} from './types.ts'

const DATABASE = 'kestrin.sqlite'
const IN_MEMORY = ':memory:'
const BUSY_MS = 5000
const WHOLE_LOG = 1_000_000
// 32 MB. `Checkpoints` copies most of it before SQLite has to.
const MOST_LOG_PAGES = 8000
// Room for a large session's row: some of its columns lie behind the snapshot.
const CACHE_KIB = 16_384

export interface StoreOptions {
  /** Every batch is on the disk before it is broadcast. */
  durable?: boolean
  clock?: Clock
}

export class Store {
  /** Names this database to peers, who start again when it was replaced. */
  readonly epoch: string
  /** What opening did to an older relay's database. */
  readonly upgraded: Upgrade | null

  private readonly clock: Clock
  private readonly lock: string | null
  private readonly db: DatabaseSync
  private readonly rooms: RoomsTable
  private readonly batches: BatchLog
  private readonly snapshots: Snapshots
  private readonly people: People
  private readonly files: FilesTable
  private readonly checkpoints: Checkpoints | null
  private closed = false

  constructor(dataDir: string, options: StoreOptions = {}) {
    this.clock = options.clock ?? systemClock
    const file = dataDir === IN_MEMORY ? null : join(dataDir, DATABASE)
    if (file !== null) mkdirSync(dataDir, { recursive: true })
    this.lock = file === null ? null : lockDataDir(dataDir)
    let db: DatabaseSync | null = null
    try {
      db = this.db = openDatabase(file ?? IN_MEMORY, BUSY_MS)
      // First of all: the database of a newer relay stays as it is.
      this.upgraded = migrate(db, file)
      db.exec(`
        PRAGMA journal_mode = WAL;
        PRAGMA wal_autocheckpoint = ${MOST_LOG_PAGES};
        PRAGMA cache_size = -${CACHE_KIB};
        PRAGMA synchronous = ${options.durable ? 'FULL' : 'NORMAL'};`)
      this.epoch = readEpoch(db)
      this.rooms = new RoomsTable(db)
      this.batches = new BatchLog(db)
      this.snapshots = new Snapshots(db)
      this.people = new People(db)
      this.files = new FilesTable(db)
      this.checkpoints = file === null ? null : new Checkpoints(file)
    } catch (error) {
      db?.close()
      this.unlock()
      throw explained(error, String(file))
    }
  }

  close(): void {
    if (this.closed) return
    this.closed = true
    this.checkpoints?.close()
    this.db.close()
    this.unlock()
  }

  /** Whether the database answers. */
  ping(): boolean {
    return !this.closed && this.db.prepare('SELECT 1 AS one').get()?.['one'] === 1
  }

  transaction<T>(work: () => T): T {
    return transaction(this.db, work)
  }

  // ---- sessions ----

  countRooms(): number {
    return this.rooms.count()
  }
  createRoom(room: NewRoom): void {
    this.rooms.create(room)
  }
  getRoom(id: string): RoomRecord | null {
    return this.rooms.get(id)
  }
  /** Much faster than the whole record: a Set's samples come by the thousand. */
  roomKeys(id: string): RoomKeys | null {
    return this.rooms.keys(id)
  }
  /** Notes a use of the session, by which its expiry goes. */
  touchRoom(id: string, at: number): void {
    this.rooms.touch(id, at)
  }
  /** The sessions that nobody used since `before`, the longest unused first. */
  staleRooms(before: number, limit = 100): { id: string; updatedAt: number }[] {
    return this.rooms.stale(before, limit)
  }
  setKeys(roomId: string, editorKeyHash: string, viewerKeyHash: string): void {
    this.rooms.setKeys(roomId, editorKeyHash, viewerKeyHash, this.clock.now())
  }
  /** Whether the session had this key before it got new ones. */
  wasKey(roomId: string, keyHash: string): boolean {
    return this.rooms.wasKey(roomId, keyHash)
  }

  /** The files that no other session needs. */
  filesOnlyOf(id: string): string[] {
    return this.files.onlyUsedBy(id)
  }

  /** Returns the files that no other session needs, for the caller to delete. */
  deleteRoom(id: string): string[] {
    return this.transaction(() => {
      const unneeded = this.files.onlyUsedBy(id)
      this.files.noteDeletion(unneeded)
      for (const table of ['batches', 'room_blobs', 'versions', 'room_bans', 'room_old_keys']) {
        this.db.prepare(`DELETE FROM ${table} WHERE room_id = ?`).run(id)
      }
      this.db.prepare('DELETE FROM meta WHERE key = ?').run(peerWordsKey(id))
      this.db.prepare('DELETE FROM rooms WHERE id = ?').run(id)
      return unneeded
    })
  }

  /** What `deleteRoom` returned and `endDeletion` hasn't had: a relay may be killed in between. */
  deletions(): string[][] {
    return this.files.deletions()
  }
  endDeletion(files: readonly string[]): void {
    this.files.endDeletion(files)
  }

  // ---- people ----

  loadBans(roomId: string): BanEntry[] {
    return this.people.loadBans(roomId)
  }
  saveBans(roomId: string, bans: readonly BanEntry[]): void {
    this.people.saveBans(roomId, bans)
  }
  /** Each installation's id with its secret. */
  loadPeerWords(roomId: string): Map<string, string> {
    return this.people.loadPeerWords(roomId)
  }
  savePeerWords(roomId: string, words: ReadonlyMap<string, string>): void {
    this.people.savePeerWords(roomId, words)
  }

  // ---- batches ----

  appendBatch(roomId: string, record: BatchRecord): void {
    this.batches.append(roomId, record)
    this.checkpoints?.batchWritten()
  }
  batchesAfter(roomId: string, seq: number, limit = WHOLE_LOG): BatchRecord[] {
    return this.logAfter(roomId, seq, limit).map(({ batch }) => batch)
  }
  /** As `batchesAfter`, with what else is known of each batch. */
  logAfter(roomId: string, seq: number, limit = WHOLE_LOG): LoggedBatch[] {
    return this.batches.after(roomId, seq, limit)
  }
  firstBatchSeq(roomId: string): number | null {
    return this.batches.firstSeq(roomId)
  }
  /** The number that a batch got when it was first sent. */
  findBatch(roomId: string, batchId: string): number | null {
    return this.batches.find(roomId, batchId)
  }

  // ---- snapshots ----

  loadSnapshot(id: string): StoredSnapshot {
    return this.snapshots.load(id)
  }
  /** In bytes, without loading it. */
  snapshotSize(id: string): number {
    return this.snapshots.size(id)
  }
  loadDoc(id: string): { doc: Doc; seq: number } {
    const { snapshot, seq } = this.loadSnapshot(id)
    return { doc: snapshot ? Doc.fromSnapshot(snapshot) : Doc.empty(), seq }
  }
  saveSnapshotNow(id: string, doc: Doc, seq: number, keepAfterSeq: number): boolean {
    return this.saveSnapshot(id, encodeSnapshot(doc.snapshotView()), seq, keepAfterSeq)
  }
  /** Saves the document as it is now, and compresses it in the background. */
  async saveSnapshotAsync(
    id: string,
    doc: Doc,
    seq: number,
    keepAfterSeq: number,
  ): Promise<boolean> {
    const data = await encodeSnapshotAsync(snapshotJson(doc))
    return this.saveSnapshot(id, data, seq, keepAfterSeq)
  }
  /**
   * Stores an encoded snapshot unless there is one as new, and forgets the batches up to
   * `keepAfterSeq`. Returns whether it did.
   */
  saveSnapshot(id: string, data: Uint8Array, seq: number, keepAfterSeq: number): boolean {
    if (this.closed) return false
    const written = this.snapshots.save(id, data, seq, keepAfterSeq, this.clock.now())
    this.checkpoints?.snapshotWritten()
    return written
  }

  // ---- files ----

  /** Lets the session read a stored file. */
  linkBlob(roomId: string, sha256: string, size: number): void {
    this.files.link(roomId, sha256, size, this.clock.now())
  }
  /** The size of a file that the session may read. */
  roomHasBlob(roomId: string, sha256: string): number | null {
    return this.files.size(roomId, sha256)
  }
  /** Whether any session or saved version still needs the file. */
  isBlobUsed(sha256: string): boolean {
    return this.files.isUsed(sha256)
  }
  addVersion(version: VersionRecord): void {
    this.files.addVersion(version)
  }
  /** The newest first. */
  listVersions(roomId: string, limit = 50): VersionRecord[] {
    return this.files.versions(roomId, limit)
  }

  private unlock(): void {
    if (this.lock !== null) unlockDataDir(this.lock)
  }
}

function readEpoch(db: DatabaseSync): string {
  const row = db.prepare("SELECT value FROM meta WHERE key = 'epoch'").get()
  if (row) return row['value'] as string
  const epoch = newId()
  db.prepare("INSERT INTO meta (key, value) VALUES ('epoch', ?)").run(epoch)
  return epoch
}
