// The bytes of admitted writes, which count against their volume until a measurement shows them.
import type { SpaceWatch, VolumeReading } from './space-watch.ts'
import type { SpaceGrant } from './write-gate.ts'

const MEASURE_AFTER_RELEASE_MS = 250

interface Admission {
  key: string
  bytes: number
}

export class Admissions {
  private readonly watch: Pick<SpaceWatch, 'clock' | 'soon'>
  /** By volume key. */
  private readonly counted = new Map<string, number>()
  private released: (Admission & { at: number })[] = []

  constructor(watch: Pick<SpaceWatch, 'clock' | 'soon'>) {
    this.watch = watch
  }

  /**
   * Can fall below zero when more was admitted than the last reading shows as free.
   */
  projected({ key, free }: VolumeReading): number {
    return free - (this.counted.get(key) ?? 0)
  }

  /**
   * Counts the bytes at once, so that the next caller already sees less room. Releasing doesn't
   * uncount them: it only queues them for settle, because the stored reading may predate the
   * write. A second release does nothing, so no bytes are subtracted twice.
   */
  grant(key: string, size: number): SpaceGrant {
    const bytes = Math.max(0, size)
    this.count(key, bytes)
    let isReleased = false
    const release = (): void => {
      if (isReleased) return
      isReleased = true
      this.released.push({ key, bytes, at: this.watch.clock.monotonic() })
      this.watch.soon(MEASURE_AFTER_RELEASE_MS)
    }
    return { release }
  }

  /** Stops counting the released writes that a reading shows. */
  settle(shown: (releasedAt: number, key: string) => boolean): void {
    // The filter also does the subtracting: an entry leaves the list in the same step in which its
    // bytes leave the count.
    this.released = this.released.filter(({ key, bytes, at }) => {
      if (!shown(at, key)) return true
      this.count(key, -bytes)
      return false
    })
  }

  private count(key: string, bytes: number): void {
    this.counted.set(key, (this.counted.get(key) ?? 0) + bytes)
  }
}
