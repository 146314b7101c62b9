// The files of sounds that clips name and nobody has any more: their maker left before the relay had them.
// Whoever can make such a sound makes it anew.
import type { FileRef } from '@vantoro/core'
import type { Samples } from '../../capture/index.ts'

export class LostFiles {
  private readonly samples: Pick<Samples, 'cachedPath'>
  /** By SHA-256: what neither the relay nor this computer had at the last look. */
  private absent: ReadonlySet<string> = new Set()
  /** A peer who has a file sends it between two looks. */
  private lost: ReadonlySet<string> = new Set()

  constructor(samples: Pick<Samples, 'cachedPath'>) {
    this.samples = samples
  }

  look(absent: ReadonlySet<string>): void {
    this.lost = absent.intersection(this.absent)
    this.absent = absent
  }

  get none(): boolean {
    return this.lost.size === 0
  }

  /** Not one that was made again meanwhile. */
  has(ref: FileRef): boolean {
    return this.lost.has(ref.sha256) && this.samples.cachedPath(ref) === null
  }
}
