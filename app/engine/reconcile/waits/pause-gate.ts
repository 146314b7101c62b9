// Whether collaborators' changes of devices and tracks wait because the person is busy in Live.
import type { Clock } from '@vantoro/core'
import type { LiveInput } from '../../live/index.ts'

const PAUSE_SOFT_MS = 3000
const PAUSE_HARD_MS = 10_000
/** Contents that were let go are prepared first: they would find the gate closed again. */
const LET_GO_MS = 1000

export interface PauseOptions {
  /** The longest wait for a busy person. */
  softMs?: number
  /** The longest wait while their hand is on a control. */
  hardMs?: number
}

export class PauseGate {
  on = true
  private readonly input: () => LiveInput | null | undefined
  private readonly clock: Clock
  private readonly softMs: number
  private readonly hardMs: number
  private since: number | null = null
  private letGoAt = -Infinity

  constructor(input: () => LiveInput | null | undefined, clock: Clock, options: PauseOptions = {}) {
    this.input = input
    this.clock = clock
    this.softMs = options.softMs ?? PAUSE_SOFT_MS
    this.hardMs = options.hardMs ?? PAUSE_HARD_MS
  }

  holds(): boolean {
    const input = this.input()
    if (!this.on || !input?.says || !input.busy) return false
    if (this.clock.monotonic() - this.letGoAt < LET_GO_MS) return false
    const waited = this.waited()
    return waited === null || (waited < this.hardMs && (waited < this.softMs || input.held))
  }

  /** A track is never removed while the person works on it, however long that takes. */
  holdsRemoval(): boolean {
    const input = this.input()
    return Boolean(input?.says && input.busy && input.held) || this.holds()
  }

  noteWaiting(any: boolean): void {
    if (!any && (this.waited() ?? 0) >= this.softMs) this.letGoAt = this.clock.monotonic()
    this.since = any ? (this.since ?? this.clock.monotonic()) : null
  }

  /** Milliseconds until time alone may change the answer; null when nothing waits. */
  nextCeiling(): number | null {
    const waited = this.waited()
    if (waited === null) return null
    return waited < this.softMs ? this.softMs - waited : Math.max(0, this.hardMs - waited)
  }

  private waited(): number | null {
    return this.since === null ? null : this.clock.monotonic() - this.since
  }
}
