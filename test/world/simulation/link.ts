// What a computer's connections run over: its line to the network, or its loopback to Live.
import { fnv1a64 } from '@vantoro/core'

/** A connection, as its links see it. */
export interface Carried {
  reset(): void
  resume(): void
  strand(): void
}

export class Link {
  /** One way, in ms: [shortest, longest]. May be changed at any time. */
  latency: [number, number]
  /** For each connection and direction; null is as wide as needed. */
  bytesPerSecond: number | null = null
  state: 'up' | 'down' | 'frozen' = 'up'
  /** How many it has carried, in both directions. */
  bytes = 0
  readonly connections = new Set<Carried>()
  private readonly seed: string

  constructor(seed: string, latency: [number, number]) {
    this.seed = seed
    this.latency = latency
  }

  /**
   * The latency at this moment. It isn't drawn from a sequence, because real I/O within one simulated
   * instant ends in any order, and that order must not change the rest of the run.
   */
  latencyAt(now: number): number {
    const [least, most] = this.latency
    if (least === most) return least
    return least + (Number(fnv1a64(`${now} ${this.seed}`) % 1_000_003n) % (most - least + 1))
  }

  /** Every connection breaks, and both ends learn it; new ones work. */
  drop(): void {
    for (const connection of this.connections) connection.reset()
  }

  /** Every connection breaks, and new ones fail until `restore`. */
  cut(): void {
    this.state = 'down'
    this.drop()
  }

  /** Nothing moves until `restore`, and nobody is told. */
  freeze(): void {
    this.state = 'frozen'
  }

  /** Nothing moves any more on the connections that there are, and nobody is told. */
  strand(): void {
    for (const connection of this.connections) connection.strand()
  }

  restore(): void {
    this.state = 'up'
    for (const connection of this.connections) connection.resume()
  }
}
