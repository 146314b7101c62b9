// A plug-in's state may change with every note that it plays, so a change that the person didn't make
// is shared only once the song has stood still for a while.
import type { Clock } from '@vantoro/core'
import type { LiveFocus } from '../../live/index.ts'

const SONG_STILL_MS = 10_000

export class SongWait {
  private readonly clock: Clock
  private playing = false
  private stoppedAt = -Infinity

  constructor(clock: Clock) {
    this.clock = clock
  }

  heardFocus(focus: LiveFocus): void {
    const playing = focus.playing === true || focus.recording === true
    if (this.playing && !playing) this.stoppedAt = this.clock.monotonic()
    this.playing = playing
  }

  /** The least time until the song has been still for long enough. */
  remaining(): number {
    if (this.playing) return SONG_STILL_MS
    return Math.max(0, this.stoppedAt + SONG_STILL_MS - this.clock.monotonic())
  }
}
