// What is known of each device and clip.
import { HOUR_MS } from '@vantoro/core'
import type { WatchMember } from './normalize/index.ts'
import type { Signatures, WatchClaim } from './signatures.ts'

export interface WatchLook extends Signatures {
  members: WatchMember[]
  at: number
  /** Of a device: the samples and patches that it names, by whether this computer has them. */
  present?: ReadonlySet<string>
  missing?: ReadonlySet<string>
}

export interface WatchHeal {
  claim: WatchClaim
  before: WatchLook | undefined
  who: string
  decidedAt: number
  appliedAt?: number
  /** Of a clip, once it is prepared. `expect`: what Live should sign as afterwards. */
  copy?: { path: string; expect: string | undefined }
}

export interface Watched {
  look?: WatchLook
  costMs?: number
  /** When a look failed that wasn't merely untimely. */
  failedAt?: number
  unwatched?: true
  /** Relay time of the last change made here that no key carried. */
  edited?: number
  editTimes?: number[]
  /** It changes in Live by itself. */
  volatile?: true
  changedAt?: number
  remoteAt?: number
  swappedAt?: number
  /** The look that a later return compares with, and the claim that it agreed with. */
  agreed?: Signatures & { claim: string }

  /** The `live` signatures of the copy last claimed from here, and last withheld for missing samples. */
  claimed?: string
  missingSaid?: string
  /** The session's preset that this Live was given once more. */
  retaken?: string
  mismatch?: { live: string; seen: number }

  /** `frozen`: taken as it is only because the clip's track is frozen. */
  decided?: { claim: string; as: 'taken' | 'frozen' | 'check' | 'heal' }
  /** A claim that waits for a look. */
  pending?: { claim: string; at: number }
  heal?: WatchHeal
  /** The claim whose copy didn't make it alike. */
  stuck?: string
  overriddenAt?: number

  /** Changed here while away, and this Live's copy was taken as the one. */
  returnEdit?: true
  /** A conflict record keeps this Live's copy. */
  recorded?: true
  recordAgain?: true
}

/** Outlives what is known of an object, so that nothing lifts the cap. */
export class HourlyCap {
  private stamps: { id: string; at: number }[] = []
  private readonly most: number

  constructor(most: number) {
    this.most = most
  }

  /** Counts the action if the hour has room for it. */
  take(id: string, now: number): boolean {
    this.stamps = this.stamps.filter(({ at }) => now - at < HOUR_MS)
    if (this.stamps.filter((stamp) => stamp.id === id).length >= this.most) return false
    this.stamps.push({ id, at: now })
    return true
  }
}
