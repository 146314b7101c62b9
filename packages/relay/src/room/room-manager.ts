// The relay's one owner of sessions: makes them, tells which role a key grants, and keeps a session in
// memory for as long as someone uses it.
import {
  type Clock,
  HOST_LEFT_CLOSE,
  type Logger,
  type RelayMessage,
  type Role,
  type SessionKind,
  newSecret,
} from '@vantoro/core'
import { createHash, timingSafeEqual } from 'node:crypto'
import { StatusError } from '../errors.ts'
import { errorText } from '../logger.ts'
import { LongWork } from '../long-work.ts'
import type { Metrics } from '../metrics.ts'
import type { RoomKeys, RoomRecord, Store } from '../store/index.ts'
import { DEFAULT_ROOM_OPTIONS, HEAP_BYTES, type RoomOptions } from './options.ts'
import { generateRoomId } from './room-ids.ts'
import { Room } from './room.ts'

export interface RoomManagerOptions extends RoomOptions {
  /** How long a loaded room may stay without peers and activity. */
  idleUnloadMs: number
  /** Sessions the store may hold. */
  maxRooms: number
  newRoomId: (digits?: number) => string
}

export interface CreatedRoom {
  record: RoomRecord
  editorKey: string
  viewerKey: string
  ownerKey: string
}

export interface SessionKeys {
  editor: string
  viewer: string
}

export type ShutdownReason = 'restart' | 'host-left'

const DEFAULT_OPTIONS: RoomManagerOptions = {
  ...DEFAULT_ROOM_OPTIONS,
  idleUnloadMs: 300_000,
  maxRooms: 10_000,
  newRoomId: generateRoomId,
}
const SWEEP_MS = 30_000
// A Set with 300 tracks and 200,000 notes takes 80 MB.
const MOST_OF_ONE = Math.min(HEAP_BYTES / 5, 256 * 2 ** 20)
const MOST_OF_ALL = HEAP_BYTES / 3
const SMALL_DOCUMENT = 4 * 2 ** 20
/** When memory is short, a session that everybody left isn't kept for longer. */
const LEFT_MS = 30_000
const ID_DRAWS = 21
const SESSION_GONE_CLOSE = 4404

const FAREWELLS: Record<ShutdownReason, { code: number; reason: string; notice: RelayMessage }> = {
  'host-left': {
    code: HOST_LEFT_CLOSE,
    reason: 'the host left',
    notice: {
      t: 'error',
      code: 'host_left',
      message: 'The host left the session',
      fatal: false,
    },
  },
  restart: {
    code: 1012,
    reason: 'relay restarting',
    notice: {
      t: 'error',
      code: 'shutdown',
      message: 'The session server is restarting; reconnecting shortly',
      fatal: false,
    },
  },
}

export class RoomManager {
  private readonly store: Store
  private readonly log: Logger
  private readonly metrics: Metrics
  private readonly opts: RoomManagerOptions
  /** The time and the ids that everything around the rooms uses as well. */
  readonly clock: Clock
  readonly newId: () => string
  /** In the order they were loaded. */
  private readonly loaded = new Map<string, Room>()
  private stopSweep = (): void => {}

  constructor(store: Store, log: Logger, metrics: Metrics, opts: Partial<RoomManagerOptions> = {}) {
    this.store = store
    this.log = log
    this.metrics = metrics
    const { clock = DEFAULT_OPTIONS.clock } = opts
    const mayGrow = (from: number, to: number): boolean => this.mayGrow(from, to)
    this.opts = { ...DEFAULT_OPTIONS, work: new LongWork(clock), mayGrow, ...opts }
    this.clock = this.opts.clock
    this.newId = this.opts.newId
    metrics.gauge(
      'kestrin_rooms_loaded',
      'Rooms currently loaded in memory',
      () => this.stats().loaded,
    )
    metrics.gauge('kestrin_peers', 'Connected peers across all rooms', () => this.stats().peers)
  }

  start(): void {
    this.stopSweep()
    this.stopSweep = this.clock.every(SWEEP_MS, () => this.sweep())
  }

  stats(): { loaded: number; peers: number } {
    let peers = 0
    for (const room of this.loaded.values()) peers += room.peerCount
    return { loaded: this.loaded.size, peers }
  }

  // ---- sessions and their keys ----

  /** The keys are given out here and never again. */
  create(name: string, kind: SessionKind = 'full', liveMajor: number | null = null): CreatedRoom {
    const { maxRooms } = this.opts
    if (this.store.countRooms() >= maxRooms) {
      throw new StatusError(
        503,
        `This session server has reached its limit of ${maxRooms} sessions.`,
      )
    }
    const id = this.freeRoomId()
    const keys = { editorKey: newSecret(), viewerKey: newSecret(), ownerKey: newSecret() }
    const createdAt = this.clock.now()
    const record: RoomRecord = {
      id,
      name,
      createdAt,
      updatedAt: createdAt,
      editorKeyHash: hashKey(keys.editorKey),
      viewerKeyHash: hashKey(keys.viewerKey),
      ownerKeyHash: hashKey(keys.ownerKey),
      kind,
      liveMajor,
      seq: 0,
      snapshotSeq: 0,
    }
    this.store.createRoom(record)
    this.log.info('room created', { room: id, name, kind, liveMajor })
    return { record, ...keys }
  }

  record(id: string): RoomRecord | null {
    return this.store.getRoom(id)
  }

  authenticate(keys: RoomKeys, key: string): Role | null {
    const hash = hashKey(key)
    if (safeEqualHex(hash, keys.editorKeyHash)) return 'editor'
    if (safeEqualHex(hash, keys.viewerKeyHash)) return 'viewer'
    return null
  }

  /** The editor key owns a session from before owner keys. */
  isOwner(record: RoomRecord, key: string): boolean {
    return safeEqualHex(hashKey(key), record.ownerKeyHash ?? record.editorKeyHash)
  }

  isHostKey(record: RoomRecord, key: string): boolean {
    return record.ownerKeyHash !== null && safeEqualHex(hashKey(key), record.ownerKeyHash)
  }

  /** Whether the key opened the session before the host made new ones. */
  wasKey(record: RoomRecord, key: string): boolean {
    return this.store.wasKey(record.id, hashKey(key))
  }

  rekey(record: RoomRecord): SessionKeys {
    const keys = { editor: newSecret(), viewer: newSecret() }
    this.store.setKeys(record.id, hashKey(keys.editor), hashKey(keys.viewer))
    this.log.info('session keys made anew by the host', { room: record.id })
    return keys
  }

  // ---- rooms in memory ----

  /** Null when there is no such session; throws when it can't be loaded. */
  get(id: string): Room | null {
    const current = this.loaded.get(id)
    if (current && !current.isBroken) return current
    const record = this.record(id)
    if (!record) {
      this.loaded.delete(id)
      return null
    }
    // A session in use doesn't expire.
    try {
      this.store.touchRoom(id, this.clock.now())
    } catch (error) {
      this.log.warn('noting the use of a session failed', { room: id, error: errorText(error) })
    }
    this.makeRoomFor(id)
    const room = Room.load(record, this.store, this.log, this.metrics, this.opts)
    // The sender of a batch that broke the room will resend it.
    for (const b of current?.refusedBatches ?? []) room.refuseBatch(b)
    this.loaded.set(id, room)
    return room
  }

  inUse(id: string): boolean {
    return (this.loaded.get(id)?.peerCount ?? 0) > 0
  }

  sweep(now = this.clock.now()): void {
    for (const [id, room] of this.loaded) {
      room.sweepLeases()
      if (room.peerCount > 0 || now - room.lastActivity <= this.opts.idleUnloadMs) continue
      room.snapshotSoon()
      this.loaded.delete(id)
      this.log.debug('room unloaded', { room: id })
    }
  }

  /** For a session that is being deleted. */
  remove(id: string): void {
    this.loaded.get(id)?.closeAll(SESSION_GONE_CLOSE, 'session removed')
    this.loaded.delete(id)
  }

  /** For a session that expired: one that has peers stays. */
  forget(id: string): void {
    if (!this.inUse(id)) this.loaded.delete(id)
  }

  shutdown(why: ShutdownReason = 'restart'): void {
    this.stopSweep()
    const { code, reason, notice } = FAREWELLS[why]
    for (const room of this.loaded.values()) {
      if (why === 'host-left') room.hostLeft()
      room.closeAll(code, reason, notice)
      room.persistSnapshot()
    }
    this.loaded.clear()
  }

  /** When all sessions together take what they may, only small ones still grow. */
  private mayGrow(from: number, to: number): boolean {
    // Also for small ones: the latest batches of many take as much as large songs.
    const hasMemory = this.hasMemoryFor(to - from)
    return to <= SMALL_DOCUMENT || to <= from || (to <= MOST_OF_ONE && hasMemory)
  }

  /** The latest batches make way for what people have in their songs. */
  private hasMemoryFor(bytes: number): boolean {
    const isFull = (): boolean => this.memory + bytes > MOST_OF_ALL
    if (!isFull()) return true
    for (const room of this.loaded.values()) room.forgetBatches()
    return !isFull()
  }

  private get memory(): number {
    return this.loaded.values().reduce((bytes, room) => bytes + room.memory, 0)
  }

  /** Throws when a large session has to wait until others are left. */
  private makeRoomFor(id: string): void {
    const size = this.store.snapshotSize(id)
    const isFull = (): boolean => size > SMALL_DOCUMENT && !this.hasMemoryFor(size)
    if (isFull()) this.sweep(this.clock.now() + this.opts.idleUnloadMs - LEFT_MS)
    if (isFull()) throw new Error('too many large sessions are open')
  }

  private freeRoomId(): string {
    for (let draw = 0; draw < ID_DRAWS; draw++) {
      const id = this.opts.newRoomId()
      if (!this.store.getRoom(id)) return id
    }
    throw new StatusError(503, 'Could not find a free session ID; try again.')
  }
}

/** The form in which the relay keeps a key: SHA-256 in 64 lowercase hex digits. */
const hashKey = (key: string): string => createHash('sha256').update(key).digest('hex')

/** A constant-time comparison. */
function safeEqualHex(a: string, b: string): boolean {
  const left = Buffer.from(a, 'hex')
  const right = Buffer.from(b, 'hex')
  return left.length === right.length && timingSafeEqual(left, right)
}
