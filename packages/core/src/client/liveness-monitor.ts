// Detects a dead connection while a response is awaited, with one ping. A slow connection on which
// bytes still move counts as alive.
import type { Cancel, Clock } from '../base/index.ts'

const LOOK_MS = 500

/** What the monitor reads from the connection, and what it can do to it. */
export interface MonitoredConnection {
  /** Whether there is a socket to watch. */
  isThere(): boolean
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
  private readonly line: MonitoredConnection
  private readonly clock: Clock
  /** How long a batch may wait before the connection is probed, and a probe for any frame. */
  private readonly answerMs: number
  private readonly probeMs: number
  private stopLooking: Cancel | null = null
  private probe: Probe | null = null
  private unsent = 0
  private progressAt = 0

  constructor(line: MonitoredConnection, clock: Clock, answerMs: number, probeMs: number) {
    this.line = line
    this.clock = clock
    this.answerMs = answerMs
    this.probeMs = probeMs
  }

  start(): void {
    if (this.stopLooking) return
    this.unsent = this.line.unsent()
    this.progressAt = this.clock.monotonic()
    this.stopLooking = this.clock.every(LOOK_MS, () => this.look())
  }

  stop(): void {
    this.stopLooking?.()
    this.stopLooking = null
    this.probe = null
  }

  /** Pings the relay. */
  ask(reason: string): void {
    if (this.probe || !this.line.isThere()) return
    this.start()
    this.probe = { since: this.clock.monotonic(), reason, heard: this.line.heard() }
    if (this.line.isSynced()) this.line.ping()
  }

  private look(): void {
    const { line } = this
    if (!line.isThere()) {
      this.stop()
      return
    }
    const now = this.clock.monotonic()
    const unsent = line.unsent()
    if (unsent < this.unsent || line.noteArrivals(now)) this.progressAt = now
    this.unsent = unsent
    if (this.probe) this.judge(this.probe, now)
    else if (line.isSynced()) {
      const since = line.waitingSince() ?? Infinity
      const quietSince = Math.max(since, line.lastMessageAt(), this.progressAt)
      if (now - quietSince >= this.answerMs) this.ask('a change waits for its answer')
    }
    if (!this.probe && !line.hasPending()) this.stop()
  }

  private judge(probe: Probe, now: number): void {
    if (this.line.heard() !== probe.heard) this.probe = null
    else if (now - Math.max(probe.since, this.progressAt) >= this.probeMs) {
      this.line.giveUp(probe.reason)
    }
  }
}
