// A collaborator's contents of a device wait until what the person has changed inside it is shared: loaded
// before, they would undo that.
import { AFTER_LEASE_MS } from '@vantoro/core'
import { KeyedTimers } from '../../context/index.ts'
import type { CaptureScope } from '../scope.ts'
import type { InnerSoundShares } from './inner-sound-shares.ts'
import type { Target } from './share-flow.ts'

const LOOK_MS = 250
/** Whoever goes on changing the device or a sound in it doesn't keep a collaborator's contents out for longer. */
const LONGEST_EXPORT_MS = 10_000
const LONGEST_SOUNDS_MS = 6000

export class LoadWaits {
  private readonly scope: CaptureScope
  private readonly isExporting: (target: Target) => boolean
  private readonly sounds: InnerSoundShares
  /** By the device's document id, with the time since when a collaborator's contents wait for that. */
  private readonly exportSince = new Map<string, number>()
  private readonly soundsSince = new Map<string, number>()
  private readonly looks: KeyedTimers

  constructor(
    scope: CaptureScope,
    isExporting: (target: Target) => boolean,
    sounds: InnerSoundShares,
  ) {
    this.scope = scope
    this.isExporting = isExporting
    this.sounds = sounds
    this.looks = new KeyedTimers(scope.ctx.clock)
  }

  delaysLoad(docId: string): boolean {
    const { scope } = this
    const live = scope.mayShare ? scope.liveOf(docId) : undefined
    const node = live && scope.nodeOf(live)
    if (!node) return false
    const target = { live, node }
    const isDelayed = this.awaitsExport(target) || this.awaitsSounds(target)
    if (isDelayed) this.looks.set(docId, LOOK_MS, () => scope.giveBack(docId))
    return isDelayed
  }

  /** A collaborator's contents were loaded. Gives whether a sound that was changed inside wasn't shared by then. */
  loaded(docId: string): boolean {
    return this.soundsSince.delete(docId)
  }

  forget(docId: string): void {
    this.exportSince.delete(docId)
    this.soundsSince.delete(docId)
    this.looks.cancel(docId)
  }

  stop(): void {
    this.looks.clear()
  }

  /** Once the person's own contents are exported, they can read what is undone. */
  private awaitsExport(target: Target): boolean {
    const { id } = target.node
    const now = this.scope.ctx.clock.monotonic()
    const since = this.exportSince.get(id) ?? now
    const isAwaited = this.isExporting(target) && now - since <= LONGEST_EXPORT_MS
    if (isAwaited) this.exportSince.set(id, since)
    else this.exportSince.delete(id)
    return isAwaited
  }

  private awaitsSounds({ live, node }: Target): boolean {
    const { scope, sounds } = this
    const unshared = sounds.unshared(live, node)
    if (unshared.length === 0) {
      this.soundsSince.delete(node.id)
      return false
    }
    const now = scope.ctx.clock.monotonic()
    const since = this.soundsSince.get(node.id)
    this.soundsSince.set(node.id, since ?? now)
    // Plug-ins have changed places: shared now, the sounds would go to others.
    if (unshared.some((target) => sounds.isReplaced(target))) return false
    if (since !== undefined && now - since > LONGEST_SOUNDS_MS) return false
    // The contents came with the sounds of the whole rack, whose leases would have these refused.
    for (const target of since === undefined ? unshared : []) {
      sounds.flow.cancel(target)
      sounds.flow.settle(target, AFTER_LEASE_MS)
    }
    return true
  }
}
