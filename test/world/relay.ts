// The relay of a test world: the real rooms, connections and store, without HTTP and real sockets.
import { Doc, noopLogger } from '@vantoro/core'
import type { DocOp, DocSnapshot, Logger, OpsMessage } from '@vantoro/core'
import type { ManualClock } from '@vantoro/core/testing'
import { Connection, DEFAULT_CONNECTION_LIMITS, Metrics, RoomManager, Store } from '@vantoro/relay'
import type {
  ConnectionLimits,
  CreatedRoom,
  PeerSocket,
  Room,
  RoomManagerOptions,
} from '@vantoro/relay'

const HEARTBEAT_MS = 30_000

export interface RelayOptions {
  /** Batches that the session has no room for, as a hosted relay says it. */
  hasNoRoomFor?: (ops: DocOp[]) => boolean
  rooms?: Partial<RoomManagerOptions>
  limits?: Partial<ConnectionLimits>
  log?: Logger
}

export class WorldRelay {
  readonly session: CreatedRoom
  isUp = true
  private readonly clock: ManualClock
  private readonly options: RelayOptions
  private readonly log: Logger
  private readonly store: Store
  private readonly connections = new Set<Connection>()
  private rooms: RoomManager

  constructor(clock: ManualClock, options: RelayOptions) {
    this.clock = clock
    this.options = options
    this.log = options.log ?? noopLogger
    this.store = new Store(':memory:', { clock })
    this.rooms = this.startRooms()
    this.session = this.rooms.create('World')
    clock.every(HEARTBEAT_MS, () => {
      for (const connection of this.connections) connection.beat()
    })
  }

  get room(): Room {
    return this.rooms.get(this.session.record.id)!
  }

  /** A copy of the session's document. */
  get doc(): Doc {
    const { snapshot } = JSON.parse([...this.room.snapshotJson()].join('')) as {
      snapshot: DocSnapshot
    }
    return Doc.fromSnapshot(snapshot)
  }

  accept(socket: PeerSocket): void {
    // It was still on its way when the process ended.
    if (!this.isUp) {
      socket.terminate()
      return
    }
    const limits = { ...DEFAULT_CONNECTION_LIMITS, ...this.options.limits }
    const { hasNoRoomFor } = this.options
    if (hasNoRoomFor) socket = refusing(socket, hasNoRoomFor)
    const connection = new Connection(socket, this.rooms, this.log, new Metrics(), 'world', limits)
    this.connections.add(connection)
    socket.on('close', () => this.connections.delete(connection))
  }

  /** The process is gone from one moment to the next: only what it stored remains. */
  kill(): void {
    this.isUp = false
    for (const connection of this.connections) connection.terminate()
  }

  /** The next batch finds the disk full. */
  failNextSave(): void {
    this.failSaves(1)
  }

  /** Finds the disk full so often; answers how often that was tried. */
  failSaves(times: number): () => number {
    const { store } = this
    let tries = 0
    store.appendBatch = () => {
      if (++tries >= times) Reflect.deleteProperty(store, 'appendBatch')
      throw new Error('disk full')
    }
    return () => tries
  }

  /** A power cut took what wasn't on disk yet, or older data was put back. Gives a call that adds the lost batches. */
  loseBatchesAfter(seq: number): () => void {
    const db = this.store['db']
    const rows = db.prepare('SELECT * FROM batches WHERE seq > ?').all(seq)
    db.exec(`DELETE FROM batches WHERE seq > ${seq}`)
    return () => {
      for (const row of rows.map((one) => Object.values(one)))
        db.prepare(`INSERT INTO batches VALUES (${row.map(() => '?').join()})`).run(...row)
    }
  }

  start(): void {
    this.rooms = this.startRooms()
    this.isUp = true
  }

  close(): void {
    this.kill()
    this.store.close()
  }

  private startRooms(): RoomManager {
    return new RoomManager(this.store, this.log, new Metrics(), {
      clock: this.clock,
      // Snapshots are packed in the background, which a simulated clock doesn't wait for.
      snapshotEvery: Infinity,
      ...this.options.rooms,
    })
  }
}

/** Rejects batches over the quota before the relay sees them. */
function refusing(socket: PeerSocket, hasNoRoomFor: (ops: DocOp[]) => boolean): PeerSocket {
  const on = socket.on.bind(socket) as (event: string, listener: unknown) => unknown
  return Object.assign(Object.create(socket) as PeerSocket, {
    on(event: string, listener: (data: Uint8Array, isBinary: boolean) => void) {
      if (event !== 'message') return on(event, listener)
      return on(event, (data: Uint8Array, isBinary: boolean) => {
        const message = isBinary ? null : (JSON.parse(new TextDecoder().decode(data)) as OpsMessage)
        if (message?.t !== 'ops' || !hasNoRoomFor(message.ops)) return listener(data, isBinary)
        const refusal = { t: 'reject', b: message.b, code: 'too_large', message: 'no room' }
        socket.send(new TextEncoder().encode(JSON.stringify(refusal)), { binary: false })
      })
    },
  })
}
