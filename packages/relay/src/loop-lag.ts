// How long the relay's event loop keeps its work waiting.
import { monitorEventLoopDelay } from 'node:perf_hooks'

const RESOLUTION_MS = 20

export class LoopLag {
  /** Made by the first call of `read`: its samples wake the process up 50 times a second. */
  private histogram: ReturnType<typeof monitorEventLoopDelay> | undefined

  /** The 99th percentile in milliseconds since the last call. */
  read(): number {
    if (!this.histogram) {
      this.histogram = monitorEventLoopDelay({ resolution: RESOLUTION_MS })
      this.histogram.enable()
    }
    if (this.histogram.count === 0) return 0
    // What is measured is the time between two samples, which the resolution is part of.
    const lag = Math.max(0, this.histogram.percentile(99) / 1e6 - RESOLUTION_MS)
    this.histogram.reset()
    return Math.round(lag * 10) / 10
  }

  stop(): void {
    this.histogram?.disable()
  }
}
