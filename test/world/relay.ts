// The relay of a test world: the real rooms, connections and store, without HTTP and real sockets.
import { Doc, noopLogger } from '@vantoro/core'
import type { DocSnapshot, Logger } from '@vantoro/core'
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
      for (const connection of [...this.connections]) connection.beat()
    })
  }

  get room(): Room {
    return this.rooms.get(this.session.record.id)!
  }

  /** A copy of the session's document. */
  get doc(): Doc {
    const { snapshot } = JSON.parse(this.room.snapshotJson()) as { snapshot: DocSnapshot }
    return Doc.fromSnapshot(snapshot)
  }

  accept(socket: PeerSocket): void {
    const limits = { ...DEFAULT_CONNECTION_LIMITS, ...this.options.limits }
    const connection = new Connection(socket, this.rooms, this.log, new Metrics(), 'world', limits)
    this.connections.add(connection)
    socket.on('close', () => this.connections.delete(connection))
  }

  /** The process is gone from one moment to the next: only what it stored remains. */
  kill(): void {
    this.isUp = false
    for (const connection of [...this.connections]) connection.terminate()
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
      // Snapshots are packed in the background, which a clock that jumps doesn't wait for.
      snapshotEvery: Infinity,
      ...this.options.rooms,
    })
  }
}
