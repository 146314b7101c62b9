// This peer's identity and position in the Set: sent while connected, and again after a reconnect.
import type { Cancel, Clock } from '../base/index.ts'
import type { Focus, Identity, LiveInfo } from '../protocol/index.ts'

const PRESENCE_MS = 100
const LIVE_KEYS = ['version', 'edition', 'helper', 'format'] as const

export class OwnPresence {
  identity: Identity
  private readonly clock: Clock
  /** Sends a message if the client is in the session. */
  private readonly send: (message: object) => void
  private focus: Focus | null = null
  private stopTimer: Cancel | null = null

  constructor(identity: Identity, clock: Clock, send: (message: object) => void) {
    this.identity = identity
    this.clock = clock
    this.send = send
  }

  /** A colour or picture not given stays; a picture of null is removed. */
  setIdentity(name: string, color?: string, picture?: string | null): void {
    const { picture: old, ...rest } = this.identity
    const kept = picture === undefined ? old : picture
    const colored = color && { color }
    this.identity = { ...rest, name, ...colored, ...(kept && { picture: kept }) }
    this.send({ t: 'identity', name, ...colored, ...(picture !== undefined && { picture }) })
  }

  setLive(live: LiveInfo): void {
    const old = this.identity.live
    if (LIVE_KEYS.every((key) => old?.[key] === live[key])) return
    this.identity = { ...this.identity, live }
    this.send({ t: 'identity', name: this.identity.name, live })
  }

  /** Throttled: each message carries the latest state. */
  setFocus(focus: Focus | null): void {
    this.focus = focus
    this.stopTimer ??= this.clock.after(PRESENCE_MS, () => {
      this.stopTimer = null
      this.send({ t: 'presence', focus: this.focus })
    })
  }

  /** The relay forgot where this peer was. */
  resend(): void {
    if (this.focus) this.send({ t: 'presence', focus: this.focus })
  }

  stop(): void {
    this.stopTimer?.()
    this.stopTimer = null
  }
}
