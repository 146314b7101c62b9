// The six switches by which the peers decide what else they share: solo, the loop, playing, recording,
// launches and the metronome. Each peer publishes every flip it knows, and the latest wins everywhere.
import { MAX_SWITCH_FLIPS, SYNC_SWITCHES } from '@vantoro/core'
import type { Focus, NodeType, PeerInfo, SyncSwitch, SyncSwitchName } from '@vantoro/core'
import type { HeldKeys } from '../live/index.ts'

/** The node types that have keys which a switch governs. */
export const SWITCH_NODES: Record<SyncSwitchName, readonly NodeType[]> = {
  solo: ['track', 'return'],
  transport: ['song'],
  play: [],
  record: [],
  launch: [],
  metronome: ['song'],
}

/** The switch that keeps a document key local while it is off. */
const SHARES: ReadonlyMap<string, SyncSwitchName> = new Map([
  ['solo', 'solo'],
  ['loop', 'transport'],
  ['loopStart', 'transport'],
  ['loopLength', 'transport'],
  ['metronome', 'metronome'],
])

export type SwitchesView = Record<SyncSwitchName, { on: boolean; by?: string }>

export interface SwitchChange {
  name: SyncSwitchName
  was: boolean
}

function switchOf(type: NodeType, key: string): SyncSwitchName | undefined {
  const name = SHARES.get(key)
  return name && SWITCH_NODES[name].includes(type) ? name : undefined
}

/** After the highest number that a relay lets through comes 0: else whoever says that one has the last word. */
const NUMBERS = MAX_SWITCH_FLIPS + 1

/** An order, so that flips made at the same time end alike on every peer. */
function later(a: SyncSwitch, b: SyncSwitch): boolean {
  if (a.n !== b.n) return (a.n - b.n + NUMBERS) % NUMBERS < NUMBERS / 2
  if (a.on !== b.on) return a.on
  return (a.by ?? '') > (b.by ?? '')
}

export class SharedSwitches {
  private readonly flips = new Map<SyncSwitchName, SyncSwitch>()
  private extra: HeldKeys | undefined

  on(name: SyncSwitchName): boolean {
    return this.flips.get(name)?.on ?? false
  }

  launches(): boolean {
    return this.on('play') || this.on('launch')
  }

  alsoHold(test: HeldKeys): void {
    this.extra = test
  }

  /** Whether the key is neither shared from this Live nor written into it. Bound, to be passed on. */
  readonly held: HeldKeys = (type, key) => {
    const name = switchOf(type, key)
    return (name !== undefined && !this.on(name)) || (this.extra?.(type, key) ?? false)
  }

  shares(name: SyncSwitchName, type: NodeType, key: string): boolean {
    return switchOf(type, key) === name
  }

  /** Holds every key that the switch doesn't govern. */
  only(name: SyncSwitchName): HeldKeys {
    return (type, key) => !this.shares(name, type, key)
  }

  flip(name: SyncSwitchName, on: boolean, by?: string): SyncSwitch {
    const flip = { on, n: ((this.flips.get(name)?.n ?? 0) + 1) % NUMBERS, ...(by && { by }) }
    this.flips.set(name, flip)
    return flip
  }

  /** Takes each switch's winning flip from the editors' presence, and lists those it replaced. */
  learn(peers: readonly PeerInfo[]): SwitchChange[] {
    const changes: SwitchChange[] = []
    for (const name of SYNC_SWITCHES) {
      const own = this.flips.get(name)
      let winner = own
      for (const { role, focus } of peers) {
        const flip = role === 'viewer' ? undefined : focus?.sync?.[name]
        if (flip && (!winner || later(flip, winner))) winner = flip
      }
      if (!winner || winner === own) continue
      this.flips.set(name, winner)
      changes.push({ name, was: own?.on ?? false })
    }
    return changes
  }

  words(): Focus['sync'] {
    return this.flips.size > 0 ? Object.fromEntries(this.flips) : undefined
  }

  view(): SwitchesView {
    const entries = SYNC_SWITCHES.map((name) => {
      const { on = false, by } = this.flips.get(name) ?? {}
      return [name, { on, ...(by && { by }) }]
    })
    return Object.fromEntries(entries) as SwitchesView
  }
}
