// An estimate of the relay's clock, from the round trips of pings: the shortest one is the most
// accurate.

const SAMPLES = 8
const LONGEST_ROUND_TRIP_MS = 10_000

export class RelayClock {
  private samples: { rtt: number; offset: number }[] = []

  /** `sent` and `now` are times of this computer, `relayNow` is the relay's between them. */
  sample(sent: number, relayNow: unknown, now: number): void {
    const rtt = now - sent
    if (!(rtt >= 0 && rtt <= LONGEST_ROUND_TRIP_MS) || !Number.isFinite(relayNow)) return
    const offset = (relayNow as number) + rtt / 2 - now
    // Two samples never differ so much, unless this computer's clock was set between them.
    this.samples = this.samples.filter(
      (other) => Math.abs(other.offset - offset) <= LONGEST_ROUND_TRIP_MS,
    )
    this.samples.push({ rtt, offset })
    if (this.samples.length > SAMPLES) this.samples.shift()
  }

  /** Relay time minus local time; null before any sample. */
  get offset(): number | null {
    let best = this.samples[0]
    for (const sample of this.samples) if (sample.rtt < best!.rtt) best = sample
    return best?.offset ?? null
  }

  toRelay(localMs: number): number | null {
    return this.offset === null ? null : Math.round(localMs + this.offset)
  }

  fromRelay(relayMs: number): number | null {
    return this.offset === null ? null : Math.round(relayMs - this.offset)
  }
}
