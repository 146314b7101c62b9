// Detects a dead connection while a response is awaited, with one ping. A slow connection on which
// bytes still move counts as alive.
import type { Cancel, Clock } from '../base/index.ts'

const CHECK_MS = 500
/** More than this is unsent only while a large message leaves. */
const LARGE_BYTES = 64 * 1024

/** What the monitor reads from the connection, and what it can do to it. */
export interface MonitoredConnection {
  /** Whether there is a socket to watch. */
  hasSocket(): boolean
  isSynced(): boolean
  /** Bytes that haven't left yet. */
  unsent(): number
  /** Frames received so far. */
  heard(): number
  lastMessageAt(): number
  /** Whether bytes have arrived since the last call. */
  noteArrivals(now: number): boolean
  /** When the first batch that waits for its answer was sent, if one waits. */
  waitingSince(): number | undefined
  hasPending(): boolean
  ping(): void
  /** The relay didn't respond. */
  giveUp(reason: string): void
}

interface Probe {
  since: number
  reason: string
  heard: number
}

export class LivenessMonitor {
  private readonly connection: MonitoredConnection
  private readonly clock: Clock
  /** How long a batch may wait before the connection is probed, and a probe for any frame. */
  private readonly answerMs: number
  private readonly probeMs: number
  private stopTimer: Cancel | null = null
  private probe: Probe | null = null
  private unsent = 0
  private progressAt = 0

  constructor(connection: MonitoredConnection, clock: Clock, answerMs: number, probeMs: number) {
    this.connection = connection
    this.clock = clock
    this.answerMs = answerMs
    this.probeMs = probeMs
  }

  start(): void {
    if (this.stopTimer) return
    this.unsent = this.connection.unsent()
    this.progressAt = this.clock.monotonic()
    this.stopTimer = this.clock.every(CHECK_MS, () => this.check())
  }

  stop(): void {
    this.stopTimer?.()
    this.stopTimer = null
    this.probe = null
  }

  /** Pings the relay. */
  ask(reason: string): void {
    if (this.probe || !this.connection.hasSocket()) return
    this.start()
    this.probe = { since: this.clock.monotonic(), reason, heard: this.connection.heard() }
    if (this.connection.isSynced()) this.connection.ping()
  }

  private check(): void {
    const { connection } = this
    if (!connection.hasSocket()) {
      this.stop()
      return
    }
    const now = this.clock.monotonic()
    const unsent = connection.unsent()
    // Some sockets count a large message as unsent until its last byte has left. Should the connection
    // be dead meanwhile, the heartbeat notices.
    const isSending = unsent < this.unsent || unsent > LARGE_BYTES
    if (isSending || connection.noteArrivals(now)) this.progressAt = now
    this.unsent = unsent
    if (this.probe) this.judge(this.probe, now)
    else if (connection.isSynced()) {
      const since = connection.waitingSince() ?? Infinity
      const quietSince = Math.max(since, connection.lastMessageAt(), this.progressAt)
      if (now - quietSince >= this.answerMs) this.ask('a change waits for its answer')
    }
    if (!this.probe && !connection.hasPending()) this.stop()
  }

  private judge(probe: Probe, now: number): void {
    if (this.connection.heard() !== probe.heard) this.probe = null
    else if (now - Math.max(probe.since, this.progressAt) >= this.probeMs) {
      this.connection.giveUp(probe.reason)
    }
  }
}
