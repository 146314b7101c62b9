// Until a Live shows that a gesture was refused, what its person does builds on it: automation that moves with
// the clips, a cut in one that is about to go. So what follows on the same tracks is refused too.
import type { Doc, DocOp } from '@vantoro/core'
import { isNewClip, sets, tracksOf } from './gesture.ts'
import type { RoomPeer } from './room-peer.ts'

/** Automation that moves with clips is sent a moment after them, and so is the rest of what is too much for one batch. */
const FOLLOWS_MS = 250

interface Refusal {
  /** Who kept them from it. */
  holder: string
  until: number
  tracks: ReadonlySet<string>
  /** Inserted and deleted time moves several clips, on any track. */
  movesTime: boolean
}

export class RefusedGestures {
  /** By client id: the latest. */
  private readonly refusals = new Map<string, Refusal>()

  /** Who refused the gesture that these operations continue. */
  holderOf(clientId: string, ops: readonly DocOp[], doc: Doc, now: number): string | null {
    const refusal = this.refusals.get(clientId)
    if (!refusal || refusal.until <= now) return null
    const continues = (op: DocOp): boolean => {
      // Only what somebody draws elsewhere meanwhile has nothing to do with it.
      if (refusal.movesTime && !isNewClip(op)) return true
      const tracks = tracksOf([op], doc)
      return tracks.size === 0 || !tracks.isDisjointFrom(refusal.tracks)
    }
    return ops.some(continues) ? refusal.holder : null
  }

  add(
    peer: Pick<RoomPeer, 'clientId' | 'roundTripMs'>,
    holder: string,
    ops: readonly DocOp[],
    doc: Doc,
    now: number,
  ): void {
    this.refusals.set(peer.clientId, {
      holder,
      until: now + Math.max(FOLLOWS_MS, peer.roundTripMs),
      tracks: tracksOf(ops, doc),
      movesTime: ops.filter((op) => sets(op, 'start')).length > 1,
    })
  }

  sweep(now: number): void {
    for (const [id, { until }] of this.refusals) if (until <= now) this.refusals.delete(id)
  }
}
