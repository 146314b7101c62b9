// Notices within seconds that the computer woke up or changed its network: the live connection is then
// probed immediately, without waiting for its timeout.
import { networkInterfaces } from 'node:os'
import { systemClock } from '@vantoro/core'
import type { Cancel, Clock } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'

const EVERY_MS = 3000
/** A check that is this late means that the computer slept. */
const SLEEP_MS = 15_000

/** A `Computer` fits. */
export interface NetWatchOptions {
  everyMs?: number
  sleepMs?: number
  /** This computer's addresses as one text. */
  addresses?: () => string
  clock?: Clock
  networkInterfaces?: Computer['networkInterfaces']
  /** Wall time: other clocks may stand still while the computer sleeps. */
  now?: () => number
}

export class NetWatch {
  private readonly onChange: (what: 'wake' | 'network') => void
  private readonly everyMs: number
  private readonly sleepMs: number
  private readonly addresses: () => string
  private readonly clock: Clock
  private readonly now: () => number
  private timer: Cancel | null = null
  private last = ''
  private lastLook = 0

  constructor(onChange: (what: 'wake' | 'network') => void, options: NetWatchOptions = {}) {
    this.onChange = onChange
    this.everyMs = options.everyMs ?? EVERY_MS
    this.sleepMs = options.sleepMs ?? SLEEP_MS
    this.addresses = options.addresses ?? (() => addresses(options.networkInterfaces))
    this.clock = options.clock ?? systemClock
    this.now = options.now ?? (() => this.clock.now())
  }

  start(): void {
    if (this.timer) return
    this.last = this.read()
    this.lastLook = this.now()
    this.timer = this.clock.every(this.everyMs, () => this.look(), true)
  }

  stop(): void {
    this.timer?.()
    this.timer = null
  }

  private look(): void {
    const now = this.now()
    const late = now - this.lastLook - this.everyMs
    this.lastLook = now
    const before = this.last
    this.last = this.read()
    // When the look comes much too early, the clock was set back. The probe measures it anew, too.
    if (Math.abs(late) > this.sleepMs) this.onChange('wake')
    else if (this.last !== before) this.onChange('network')
  }

  private read(): string {
    try {
      return this.addresses()
    } catch {
      return this.last
    }
  }
}

export function addresses(interfaces = networkInterfaces): string {
  const found = Object.entries(interfaces()).flatMap(([name, list = []]) =>
    list.filter(({ internal }) => !internal).map(({ address }) => `${name}/${address}`),
  )
  return found.toSorted().join('|')
}
