// The sending side of a peer's socket: the queue is bounded for a peer that doesn't read, and a peer
// that misses its heartbeat is disconnected.
import type { Clock, LogFields, Logger } from '@vantoro/core'
import type { Metrics } from '../metrics.ts'
import type { ConnectionLimits } from '../rate-limits.ts'
import { type PeerSocket, SOCKET_OPEN, closeReason } from './peer-socket.ts'

// A broadcast gives every peer the same text: its bytes are made once.
let lastText = ''
let lastBytes = Buffer.alloc(0)

function utf8(text: string): Buffer {
  if (text !== lastText) {
    lastText = text
    lastBytes = Buffer.from(text)
  }
  return lastBytes
}

/** How old a measured round trip may be when something is sent. */
const MEASURED_MS = 100

export class PeerLink {
  /** The relay has begun to close it: what still arrives is ignored. */
  closing = false
  private readonly ws: PeerSocket
  private readonly log: Logger
  private readonly metrics: Metrics
  private readonly limits: ConnectionLimits
  private readonly clock: Clock
  /** Names the peer in the log. */
  private readonly who: () => LogFields
  private closed = false
  /** Bytes queued so far, and those queued after the welcome. */
  private queued = 0
  private queuedSinceWelcome = 0
  /** Whether a ping was answered since the last heartbeat. */
  private alive = true
  private pingedAt = -Infinity
  /** When those left that wait for their answer. */
  private readonly pings: number[] = []
  private answeredMs = 0
  private lastRound = { unsent: 0, written: 0, received: 0 }

  constructor(
    ws: PeerSocket,
    log: Logger,
    metrics: Metrics,
    limits: ConnectionLimits,
    clock: Clock,
    who: () => LogFields,
  ) {
    this.ws = ws
    this.log = log
    this.metrics = metrics
    this.limits = limits
    this.clock = clock
    this.who = who
    ws.on('pong', () => {
      this.alive = true
      this.answeredMs = this.unansweredMs
      this.pings.shift()
    })
    ws.on('close', () => {
      this.closed = true
    })
  }

  get roundTripMs(): number {
    return Math.max(this.answeredMs, this.unansweredMs)
  }

  send(text: string): void {
    if (!this.isOpen) return
    // The welcome may be larger than the bound: a slow connection must be able to take it in its own
    // time.
    const buffered = Math.min(this.ws.bufferedAmount, this.queuedSinceWelcome)
    if (buffered > this.limits.maxBufferedBytes) {
      this.log.warn('client is not keeping up; disconnecting', { ...this.who(), buffered })
      this.metrics.inc('kestrin_slow_consumers_total')
      this.ws.terminate()
      return
    }
    this.queue(utf8(text), false)
    // The connection may have become slow since.
    if (this.clock.monotonic() - this.pingedAt > MEASURED_MS) this.ping()
  }

  sendWelcome(pieces: Iterable<Uint8Array>): void {
    if (this.isOpen) this.ws.sendText(this.counted(pieces))
  }

  private *counted(pieces: Iterable<Uint8Array>): Generator<Uint8Array> {
    for (const piece of pieces) {
      this.queued += piece.length
      yield piece
    }
  }

  sendDirect(frame: Uint8Array): boolean {
    if (!this.isOpen || this.closing) return false
    if (this.ws.bufferedAmount > this.limits.maxDirectBufferedBytes) return false
    this.queue(frame, true)
    return true
  }

  close(code: number, reason: string): void {
    if (this.closed) return
    this.closing = true
    this.ws.close(code, closeReason(reason))
  }

  terminate(): void {
    this.ws.terminate()
  }

  /**
   * One round of the relay's heartbeat: cuts off a peer that was silent since the last. A ping waits
   * behind everything unsent, and its answer behind what the peer is sending: a peer that still reads
   * its backlog or is in the middle of a large message counts as alive.
   */
  beat(): void {
    const unsent = this.ws.bufferedAmount
    const written = this.queued - unsent
    const reads = this.lastRound.unsent > 0 && written > this.lastRound.written
    const received = this.ws.bytesReceived
    const writes = received > this.lastRound.received
    if (!this.alive && !reads && !writes) return this.ws.terminate()
    this.alive = false
    this.lastRound = { unsent, written, received }
    this.ping()
  }

  private get unansweredMs(): number {
    const now = this.clock.monotonic()
    return now - (this.pings[0] ?? now)
  }

  private ping(): void {
    this.pingedAt = this.clock.monotonic()
    this.pings.push(this.pingedAt)
    this.ws.ping()
  }

  private get isOpen(): boolean {
    return !this.closed && this.ws.readyState === SOCKET_OPEN
  }

  private queue(data: Uint8Array, binary: boolean): void {
    this.queued += data.length
    this.queuedSinceWelcome += data.length
    this.ws.send(data, { binary })
  }
}
