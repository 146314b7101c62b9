// Presence arrives with every mouse move; the others receive each peer's latest at most every 100 ms.
import type { Cancel, Clock } from '@vantoro/core'

const FOCUS_INTERVAL_MS = 100

export class FocusThrottle {
  private readonly clock: Clock
  private readonly send: (clientId: string) => void
  private readonly sentAt = new Map<string, number>()
  private readonly pending = new Map<string, Cancel>()

  constructor(clock: Clock, send: (clientId: string) => void) {
    this.clock = clock
    this.send = send
  }

  changed(clientId: string): void {
    // A pending send will carry the latest presence.
    if (this.pending.has(clientId)) return
    const sentAt = this.sentAt.get(clientId) ?? -Infinity
    const wait = sentAt + FOCUS_INTERVAL_MS - this.clock.monotonic()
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
    this.sentAt.delete(clientId)
  }

  private sendNow(clientId: string): void {
    this.sentAt.set(clientId, this.clock.monotonic())
    this.send(clientId)
  }
}
