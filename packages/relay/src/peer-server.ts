// The relay's WebSocket endpoint: who may open one, and how long a silent one stays.
import type { IncomingMessage, Server } from 'node:http'
import type { Duplex } from 'node:stream'
import { type Cancel, LIMITS, type Logger } from '@vantoro/core'
import { type WebSocket, WebSocketServer } from 'ws'
import type { RelayConfig } from './config.ts'
import { Connection, WsSocket } from './connection/index.ts'
import { clientAddress, originAllowed, refuseUpgrade } from './http/index.ts'
import type { Metrics } from './metrics.ts'
import type { ConnectionLimits } from './rate-limits.ts'
import type { RoomManager } from './room/index.ts'
import { settle } from './settle.ts'

const HEARTBEAT_MS = 30_000
const CAP_WARNING_MS = 10_000
// A character takes up to three bytes, and a message may come in pieces with heads of their own.
const BYTES_PER_CHARACTER = 4

export interface PeerServerDeps {
  config: RelayConfig
  rooms: RoomManager
  metrics: Metrics
  log: Logger
  limits: ConnectionLimits
}

export class PeerServer {
  private readonly deps: PeerServerDeps
  private readonly sockets = new WebSocketServer({
    noServer: true,
    maxPayload: LIMITS.maxMessageBytes,
    perMessageDeflate: false,
  })
  private readonly connections = new Set<Connection>()
  /** Open sockets by client address. */
  private readonly openFrom = new Map<string, number>()
  private readonly stopHeartbeat: Cancel
  private draining = false
  private warnedAt = -Infinity

  constructor(server: Server, deps: PeerServerDeps) {
    this.deps = deps
    server.on('upgrade', (request, socket, head) => this.onUpgrade(request, socket, head))
    this.stopHeartbeat = deps.rooms.clock.every(HEARTBEAT_MS, () => {
      for (const connection of this.connections) connection.beat()
    })
    deps.metrics.gauge(
      'kestrin_connections_open',
      'Open WebSocket connections',
      () => this.connections.size,
    )
  }

  /** From now on no connection is accepted, and none is closed for silence. */
  drain(): void {
    this.draining = true
    this.stopHeartbeat()
  }

  /** Gives the peers `ms` to go, then cuts off those who stayed. */
  async close(ms: number): Promise<void> {
    this.drain()
    await settle(() => this.connections.size === 0, ms, this.deps.rooms.clock)
    if (this.connections.size === 0) return
    this.deps.log.info('cutting off clients that did not disconnect', { n: this.connections.size })
    for (const connection of this.connections) connection.terminate()
  }

  private onUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // The HTTP server no longer listens to it, and an unhandled error event ends the process.
    socket.on('error', (error) => this.deps.log.debug('socket error', { error: error.message }))
    const remote = clientAddress(request, this.deps.config.trustProxy)
    const refusal = this.refusal(request, remote)
    if (refusal !== null) return refuseUpgrade(socket, refusal)

    this.openFrom.set(remote, (this.openFrom.get(remote) ?? 0) + 1)
    socket.once('close', () => {
      const left = this.openFrom.get(remote)! - 1
      if (left > 0) this.openFrom.set(remote, left)
      else this.openFrom.delete(remote)
    })
    this.sockets.handleUpgrade(request, socket, head, (ws) => this.admit(ws, socket, remote))
  }

  private refusal(request: IncomingMessage, remote: string): string | null {
    const { config, metrics } = this.deps
    const url = URL.parse(request.url ?? '', 'http://relay')
    if (!url) return '400 Bad Request'
    if (url.pathname !== '/ws') return '404 Not Found'
    if (!originAllowed(request, config.allowedOrigins)) return '403 Forbidden'
    const open = this.openFrom.get(remote) ?? 0
    const full = config.maxConnectionsPerIp > 0 && open >= config.maxConnectionsPerIp
    if (!this.draining && !full) return null
    metrics.inc('kestrin_connections_refused_total')
    if (this.draining) return '503 Service Unavailable'
    this.warnOfCap(remote, open)
    return '429 Too Many Requests'
  }

  private warnOfCap(remote: string, open: number): void {
    const { config, log, rooms } = this.deps
    const now = rooms.clock.monotonic()
    if (now - this.warnedAt < CAP_WARNING_MS) return
    this.warnedAt = now
    log.warn('too many connections from one address; refusing more', {
      remote,
      open,
      ...(!config.trustProxy && { hint: 'behind a reverse proxy? set KESTRIN_TRUST_PROXY=1' }),
    })
  }

  private admit(ws: WebSocket, socket: Duplex, remote: string): void {
    const { limits, log, metrics, rooms } = this.deps
    const connection = new Connection(new WsSocket(ws, socket), rooms, log, metrics, remote, limits)
    this.connections.add(connection)
    ws.on('close', () => this.connections.delete(connection))

    // A first message may hold 16 MiB, and a stranger could leave that much half sent on every
    // connection. So a peer that hasn't joined may send only as much as a hello needs.
    let heard = 0
    const listen = (chunk: Buffer): void => {
      heard += chunk.length
      if (connection.joined) socket.off('data', listen)
      else if (heard > limits.maxHelloBytes * BYTES_PER_CHARACTER) {
        connection.refuseLongHello()
        ws.pause()
      }
    }
    socket.on('data', listen)
  }
}
