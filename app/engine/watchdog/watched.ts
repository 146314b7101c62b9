// What is known of each device and clip.
import { HOUR_MS } from '@vantoro/core'
import type { WatchPresence } from '@vantoro/core'
import type { WatchMember, WatchNorm } from './normalize/index.ts'
import type { Signatures, WatchClaim } from './signatures.ts'

export interface WatchLook extends Signatures {
  members: WatchMember[]
  at: number
  /** Of a device: the samples and patches that it names, by whether this computer has them. */
  present?: ReadonlySet<string>
  missing?: ReadonlySet<string>
}

export interface WatchHeal {
  is: 'healing'
  claim: WatchClaim
  before: WatchLook | undefined
  who: string
  decidedAt: number
  appliedAt?: number
  /** Of a clip, once it is prepared. `expect`: what Live should sign as afterwards. */
  copy?: { path: string; expect: string | undefined }
  /** Of a device, once its samples were checked: when it was last seen to hold what it held `before`. */
  unchangedAt?: number
}

/** `own`: this Live's copy is the newest. `refused`: this Live can't load one. */
export type Settled = 'alike' | 'own' | 'refused' | 'stuck'

/** What becomes here of the session's claim on an object. */
export type ClaimState =
  /** For a look. */
  | { is: 'waiting'; claim: WatchClaim; since: number }
  | { is: 'postponed'; claim: WatchClaim; until: number }
  | WatchHeal
  | { is: 'settled'; claim: WatchClaim; as: Settled }

export interface Watched {
  look?: WatchLook
  /** What the document holds of it, by its checksum there. */
  signed?: { sum: string; dx: string }
  /** The last copy that Live wrote: the hash of its text, and what was read from it. */
  copy?: { text: string; norm: WatchNorm | null }
  /** What was known when Live was started again. It stands if the next look sees the same: that was saved. */
  before?: Watched
  /** What the others were last told of it. */
  told?: WatchPresence['d'][number]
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

  /** Replaced by `WatchScope.setClaim` only. */
  claim?: ClaimState
  /** When this Live's copy last counted for more than the one loaded into it, and what it held. */
  overridden?: { at: number; untracked: string }

  /** Changed here while away, and this Live's copy was taken as the one. */
  returnEdit?: true
  /** A conflict record keeps this Live's copy. */
  recorded?: true
  recordAgain?: true
}

/** The claim's copy didn't make it alike. */
export const isStuck = ({ claim }: Watched): boolean =>
  claim?.is === 'settled' && claim.as === 'stuck'

/** Outlives what is known of an object, so that nothing lifts the cap. */
export class HourlyCap {
  private stamps: { id: string; at: number }[] = []
  private readonly most: number

  constructor(most: number) {
    this.most = most
  }

  count(id: string, now: number): void {
    this.stamps = this.stamps.filter(({ at }) => now - at < HOUR_MS)
    this.stamps.push({ id, at: now })
  }

  /** When the hour has room for the action. */
  freeAt(id: string): number {
    const stamps = this.stamps.filter((stamp) => stamp.id === id)
    return (stamps.at(-this.most)?.at ?? -Infinity) + HOUR_MS
  }
}
