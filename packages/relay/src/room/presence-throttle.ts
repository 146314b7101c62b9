// Presence arrives with every mouse move; the others receive each peer's latest at most every 100 ms, a viewer's as often
// as its length allows, and a new name, picture or Live once a second.
import type { Cancel, Clock } from '@vantoro/core'

const FOCUS_INTERVAL_MS = 100

export class PresenceThrottle {
  private readonly clock: Clock
  /** Answers how long the next has to wait. */
  private readonly send: (clientId: string) => number
  private readonly nextAt = new Map<string, number>()
  private readonly pending = new Map<string, Cancel>()

  constructor(clock: Clock, send: (clientId: string) => number) {
    this.clock = clock
    this.send = send
  }

  changed(clientId: string): void {
    // A pending send will carry the latest presence.
    if (this.pending.has(clientId)) return
    const wait = (this.nextAt.get(clientId) ?? -Infinity) - this.clock.monotonic()
    if (wait <= 0) return this.sendNow(clientId)
    const cancel = this.clock.after(wait, () => {
      this.pending.delete(clientId)
      this.sendNow(clientId)
    })
    this.pending.set(clientId, cancel)
  }

  forget(clientId: string): void {
    this.pending.get(clientId)?.()
    this.pending.delete(clientId)
    this.nextAt.delete(clientId)
  }

  private sendNow(clientId: string): void {
    const wait = Math.max(FOCUS_INTERVAL_MS, this.send(clientId))
    this.nextAt.set(clientId, this.clock.monotonic() + wait)
  }
}
