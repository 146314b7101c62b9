// Keeps a floor of free disk space: an upload that would break it isn't begun.
import { statfsSync } from 'node:fs'
import { mkdir, statfs } from 'node:fs/promises'
import type { Clock } from '@vantoro/core'

const MEASURED_FOR_MS = 2000

export interface Reservation {
  ok: boolean
  /** Gives the space back, once the upload has ended. */
  done: () => void
}

/** The bytes that the volume of a folder has left for this process. */
export async function statfsFree(dir: string): Promise<number> {
  const { bavail, bsize } = await statfs(dir)
  return bavail * bsize
}

/** Whether a volume keeps its floor when so much more is written to it. One that can't be measured does. */
export function keepsFloor(dir: string, floor: number, bytes: number): boolean {
  try {
    const { bavail, bsize } = statfsSync(dir)
    return bavail * bsize - bytes >= floor
  } catch {
    return true
  }
}

export class FreeSpace {
  private readonly dir: string
  private readonly floor: number
  private readonly measure: (dir: string) => Promise<number>
  private readonly clock: Clock
  private free = Infinity
  private measuredAt = -Infinity
  /** Reserved by uploads in progress. */
  private reserved = 0

  constructor(dir: string, floor: number, measure: (dir: string) => Promise<number>, clock: Clock) {
    this.dir = dir
    this.floor = floor
    this.measure = measure
    this.clock = clock
  }

  async reserve(size: number): Promise<Reservation> {
    if (this.floor <= 0) return { ok: true, done: () => {} }
    if (this.clock.monotonic() - this.measuredAt > MEASURED_FOR_MS) {
      this.free = await this.measureNow()
      this.measuredAt = this.clock.monotonic()
    }
    if (this.free - this.reserved - size < this.floor) return { ok: false, done: () => {} }
    this.reserved += size
    let held = true
    return {
      ok: true,
      done: () => {
        if (!held) return
        held = false
        this.reserved -= size
        this.measuredAt = -Infinity
      },
    }
  }

  private async measureNow(): Promise<number> {
    try {
      await mkdir(this.dir, { recursive: true })
      return await this.measure(this.dir)
    } catch {
      // A volume that can't be measured is no reason to refuse files.
      return Infinity
    }
  }
}
