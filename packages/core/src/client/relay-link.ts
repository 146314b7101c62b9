// The connection to the relay: one socket at a time, its heartbeat, and reconnection. It knows nothing
// of documents.
import { backoffDelay, messageOf } from '../base/index.ts'
import type { Cancel, Clock, Logger } from '../base/index.ts'
import { REPLACED_CLOSE } from '../protocol/index.ts'
import { FrameReader } from './frame-reader.ts'
import type { FrameHooks } from './frame-reader.ts'
import { LivenessMonitor } from './liveness-monitor.ts'
import type { ClientSocket, StatusInfo, SyncStatus } from './types.ts'

const PING_GAP_IDLE_MS = 300_000
const PING_GAP_SENDING_MS = 30_000
const SENDING_MS = 5000
const MAX_KEEPALIVE_TEXT = 256
const MAX_CLOSE_REASON = 100
const DROPPED_CLOSE = 4000

export interface LinkOptions {
  url: string
  createSocket: (url: string) => ClientSocket
  clock: Clock
  random: () => number
  logger: Logger
  reconnect: { enabled: boolean; initialMs: number; maxMs: number }
  heartbeatMs: number
  timeoutMs: number
  answerMs: number
  probeMs: number
}

/** How the link talks to its client. */
export interface LinkHooks extends FrameHooks {
  status(status: SyncStatus, info: StatusInfo): void
  opened(): void
  /** Sends a `ping`, which is also a sample of the relay's clock. */
  ping(): void
  /** The socket is gone, whether another follows or not. */
  lost(): void
  /** The same installation joined again elsewhere. */
  replaced(): void
  /** When the first batch that waits for its answer was sent, if one waits. */
  waitingSince(): number | undefined
  hasPending(): boolean
}

export class RelayLink {
  status: SyncStatus = 'idle'
  lastClose: { code: number; reason: string } | null = null
  /** The close code of the last socket that had been welcomed, until the next welcome. */
  closeCode: number | null = null
  /** One delay that replaces the next back-off, once. */
  nextRetryMs: number | null = null

  private readonly options: LinkOptions
  private readonly hooks: LinkHooks
  private readonly frames: FrameReader
  private readonly liveness: LivenessMonitor
  private socket: ClientSocket | null = null
  private stopped = false
  private welcomed = false
  private attempt = 0
  private keepalive: { ping: string; pong: string } | null = null
  private lastMessageAt = 0
  private heard = 0
  private arrived = 0
  /** Of the socket's bytes, those up to its last whole message; its handshake is none. */
  private delivered = Infinity
  private sentAt = -Infinity
  private pingedAt = -Infinity
  private stopHeartbeat: Cancel | null = null
  private stopRetry: Cancel | null = null

  constructor(options: LinkOptions, hooks: LinkHooks) {
    this.options = options
    this.hooks = hooks
    this.frames = new FrameReader(hooks)
    this.liveness = new LivenessMonitor(
      {
        hasSocket: () => this.socket !== null,
        isSynced: () => this.status === 'synced',
        unsent: () => this.buffered,
        heard: () => this.heard,
        lastMessageAt: () => this.lastMessageAt,
        noteArrivals: (now) => this.noteArrivals(now),
        waitingSince: () => hooks.waitingSince(),
        hasPending: () => hooks.hasPending(),
        ping: () => hooks.ping(),
        giveUp: (reason) => this.giveUp(reason),
      },
      options.clock,
      options.answerMs,
      options.probeMs,
    )
  }

  get isOpen(): boolean {
    return this.socket?.readyState === 1
  }

  get buffered(): number {
    return this.socket?.bufferedAmount ?? 0
  }

  /** Bytes that have arrived of a message that isn't whole yet. */
  get arriving(): number {
    return Math.max(0, (this.socket?.bytesReceived ?? 0) - this.delivered)
  }

  get isStopped(): boolean {
    return this.stopped
  }

  connect(): void {
    if (this.status !== 'idle' && this.status !== 'closed') return
    this.stopped = false
    this.open()
  }

  /** Ends the link permanently, until `connect`. */
  close(): void {
    this.stopped = true
    this.stopTimers()
    this.stopRetry?.()
    this.stopRetry = null
    const socket = this.release()
    if (socket) closeQuietly(socket, 1000, 'client closed')
    this.setStatus('closed')
  }

  /** The relay accepted this client; its documents are in sync. */
  synced(keepalive: unknown): void {
    this.keepalive = readKeepalive(keepalive)
    this.setStatus('synced')
  }

  markWelcomed(): void {
    this.welcomed = true
    this.closeCode = null
  }

  /** Whether the socket that brought the last welcome is still the current one. */
  get isWelcomed(): boolean {
    return this.welcomed
  }

  resetAttempts(): void {
    this.attempt = 0
  }

  /** Sends a message; false when it could not be handed to the socket. */
  send(data: string | Uint8Array<ArrayBuffer>, what: 'message' | 'ping' = 'message'): boolean {
    const now = this.options.clock.monotonic()
    if (what === 'ping') this.pingedAt = now
    else this.sentAt = now
    return this.transmit(data)
  }

  /** Watches for the answer of a batch that was just sent. */
  watch(): void {
    this.liveness.start()
  }

  /** Drops the socket and reconnects. */
  drop(reason: string): void {
    const socket = this.release()
    this.lastClose = { code: DROPPED_CLOSE, reason }
    if (socket) closeQuietly(socket, DROPPED_CLOSE, reason.slice(0, MAX_CLOSE_REASON))
    this.lose(reason)
  }

  /** A hint from outside: the computer woke up, or its network changed. */
  check(reason: string): void {
    if (this.stopped) return
    if (this.status === 'offline' && this.stopRetry) {
      this.attempt = 0
      this.options.logger.info('trying the relay again now', { reason })
      this.open()
    } else if (this.status === 'connecting' && this.socket?.readyState === 0) {
      this.attempt = 0
      this.drop(`reconnecting (${reason})`)
    } else if (this.status === 'synced') {
      this.liveness.ask(reason)
    }
  }

  private setStatus(status: SyncStatus, info: StatusInfo = {}): void {
    this.status = status
    this.hooks.status(status, info)
  }

  private open(): void {
    this.stopRetry?.()
    this.stopRetry = null
    this.setStatus('connecting')
    // A status listener may have closed the client.
    if (this.stopped || this.socket) return
    let socket: ClientSocket
    try {
      socket = this.options.createSocket(this.options.url)
    } catch (error) {
      this.scheduleRetry(messageOf(error))
      return
    }
    this.socket = socket
    this.welcomed = false
    this.keepalive = null
    this.arrived = 0
    this.delivered = Infinity
    this.lastMessageAt = this.options.clock.monotonic()
    try {
      socket.binaryType = 'arraybuffer'
    } catch {
      // Binary frames then arrive as blobs, which are read as well.
    }
    const current = (): boolean => this.socket === socket
    socket.onopen = () => {
      if (!current()) return
      this.lastMessageAt = this.options.clock.monotonic()
      this.delivered = socket.bytesReceived ?? 0
      this.hooks.opened()
    }
    socket.onmessage = ({ data }) => {
      if (!current()) return
      this.lastMessageAt = this.options.clock.monotonic()
      this.heard++
      this.delivered = socket.bytesReceived ?? 0
      this.frames.read(data, current)
    }
    socket.onclose = ({ code, reason }) => {
      if (current()) this.closedByItself(code, reason)
    }
    // Every failure also ends in a close.
    socket.onerror = () => {}
    this.stopHeartbeat = this.options.clock.every(this.options.heartbeatMs, () => this.beat())
  }

  private closedByItself(code: number, reason: string): void {
    if (this.welcomed) this.closeCode = code
    this.lastClose = { code, reason: reason || '' }
    if (code === REPLACED_CLOSE) {
      this.release()
      this.hooks.replaced()
      return
    }
    this.release()
    this.lose(reason ? `connection closed (${code}: ${reason})` : `connection closed (${code})`)
  }

  /** Forgets the socket: none of its handlers acts from now on. */
  private release(): ClientSocket | null {
    const socket = this.socket
    this.socket = null
    this.welcomed = false
    if (socket) {
      socket.onclose = null
      socket.onmessage = null
    }
    return socket
  }

  private lose(reason: string): void {
    this.stopTimers()
    this.hooks.lost()
    if (this.stopped) this.setStatus('closed')
    else this.scheduleRetry(reason)
  }

  private scheduleRetry(reason: string): void {
    const { reconnect, clock, random } = this.options
    if (!reconnect.enabled) {
      this.stopped = true
      this.setStatus('closed', { error: reason })
      return
    }
    const retryInMs =
      this.nextRetryMs ?? backoffDelay(this.attempt++, reconnect.initialMs, reconnect.maxMs, random)
    this.nextRetryMs = null
    this.stopRetry?.()
    this.stopRetry = clock.after(retryInMs, () => {
      this.stopRetry = null
      if (!this.stopped) this.open()
    })
    this.setStatus('offline', { error: reason, retryInMs })
  }

  private stopTimers(): void {
    this.stopHeartbeat?.()
    this.stopHeartbeat = null
    this.liveness.stop()
  }

  /** A large message on a slow connection is no silence: bytes that arrived count as life. */
  private noteArrivals(now: number): boolean {
    const arrived = this.socket?.bytesReceived ?? 0
    if (arrived <= this.arrived) return false
    this.arrived = arrived
    this.lastMessageAt = now
    return true
  }

  private beat(): void {
    if (!this.socket) return
    const now = this.options.clock.monotonic()
    this.noteArrivals(now)
    if (now - this.lastMessageAt > this.options.timeoutMs) {
      this.options.logger.warn('relay timed out; reconnecting')
      this.drop('relay timed out')
    } else if (this.status === 'synced') {
      const sincePing = now - this.pingedAt
      const sending = now - this.sentAt <= SENDING_MS
      const due =
        !this.keepalive ||
        sincePing >= PING_GAP_IDLE_MS ||
        (sending && sincePing >= PING_GAP_SENDING_MS)
      if (due) this.hooks.ping()
      else this.transmit(this.keepalive!.ping)
    }
  }

  private giveUp(reason: string): void {
    this.options.logger.warn("the relay doesn't answer; connecting again", { reason })
    this.attempt = 0
    this.drop(`no answer from the relay (${reason})`)
  }

  private transmit(data: string | Uint8Array<ArrayBuffer>): boolean {
    if (!this.socket || this.socket.readyState !== 1) return false
    try {
      this.socket.send(data)
      return true
    } catch (error) {
      this.options.logger.warn('send failed', { error: messageOf(error) })
      return false
    }
  }
}

function readKeepalive(value: unknown): { ping: string; pong: string } | null {
  const { ping, pong } = (value ?? {}) as { ping?: unknown; pong?: unknown }
  return typeof ping === 'string' && typeof pong === 'string' && ping.length <= MAX_KEEPALIVE_TEXT
    ? { ping, pong }
    : null
}

function closeQuietly(socket: ClientSocket, code: number, reason: string): void {
  try {
    socket.close(code, reason)
  } catch {
    // It is gone either way.
  }
}
