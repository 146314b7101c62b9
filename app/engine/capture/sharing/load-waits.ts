// A collaborator's contents wait until the sounds that were changed inside the rack are shared: loaded
// before, they would undo them.
import { AFTER_LEASE_MS } from '@vantoro/core'
import { KeyedTimers } from '../../context/index.ts'
import type { CaptureScope } from '../scope.ts'
import type { InnerSoundShares } from './inner-sound-shares.ts'

const LOOK_MS = 250
/** Whoever goes on changing a sound doesn't keep a collaborator's contents out for longer. */
const LONGEST_WAIT_MS = 6000

export class LoadWaits {
  private readonly scope: CaptureScope
  private readonly sounds: InnerSoundShares
  /** By the rack's document id, with the time since when a collaborator's contents wait. */
  private readonly since = new Map<string, number>()
  private readonly looks: KeyedTimers

  constructor(scope: CaptureScope, sounds: InnerSoundShares) {
    this.scope = scope
    this.sounds = sounds
    this.looks = new KeyedTimers(scope.ctx.clock)
  }

  delaysLoad(docId: string): boolean {
    const { scope, sounds } = this
    const live = scope.mayShare ? scope.liveOf(docId) : undefined
    const node = live && scope.nodeOf(live)
    const unshared = node ? sounds.unshared(live, node) : []
    if (unshared.length === 0) {
      this.since.delete(docId)
      return false
    }
    const now = scope.ctx.clock.monotonic()
    const since = this.since.get(docId)
    this.since.set(docId, since ?? now)
    // Plug-ins have changed places: shared now, the sounds would go to others.
    if (unshared.some((target) => sounds.isReplaced(target))) return false
    if (since !== undefined && now - since > LONGEST_WAIT_MS) return false
    // The contents came with the sounds of the whole rack, whose leases would have these refused.
    for (const target of since === undefined ? unshared : []) {
      sounds.flow.cancel(target)
      sounds.flow.settle(target, AFTER_LEASE_MS)
    }
    this.looks.set(docId, LOOK_MS, () => scope.giveBack(docId))
    return true
  }

  /** Contents were loaded although a sound that was changed inside the rack wasn't shared. */
  lostSound(docId: string): boolean {
    return this.since.has(docId)
  }

  loaded(docId: string): void {
    this.since.delete(docId)
  }

  forget(docId: string): void {
    this.since.delete(docId)
    this.looks.cancel(docId)
  }

  stop(): void {
    this.looks.clear()
  }
}
