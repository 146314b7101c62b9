// The figures of a lent plug-in's sound stream for the log, on either side.
import type { Clock } from '@vantoro/core'
import type { AudioCoding } from './audio-coding.ts'

const SOUND_SAY_MS = 10_000

export const oneDecimal = (value: number): number => Math.round(value * 10) / 10

export class SoundMeter {
  private readonly clock: Clock
  private readonly since: number
  private reportedAt: number
  private blocks = 0
  private silent = 0
  private peak = 0

  constructor(clock: Clock) {
    this.clock = clock
    this.since = this.reportedAt = clock.monotonic()
  }

  /** Whether a report is due. `samples` is null for a block that couldn't be decoded. */
  count(coding: AudioCoding, samples: Float32Array | null): boolean {
    this.blocks++
    if (coding === 'zero') this.silent++
    else for (const sample of samples ?? []) this.peak = Math.max(this.peak, Math.abs(sample) || 0)
    const now = this.clock.monotonic()
    if (now - this.reportedAt < SOUND_SAY_MS) return false
    this.reportedAt = now
    return true
  }

  figures(): { seconds: number; blocks: number; silent: number; peakDb: number | null } {
    const { blocks, silent, peak } = this
    const seconds = oneDecimal((this.clock.monotonic() - this.since) / 1000)
    return { seconds, blocks, silent, peakDb: peak > 0 ? oneDecimal(20 * Math.log10(peak)) : null }
  }
}
