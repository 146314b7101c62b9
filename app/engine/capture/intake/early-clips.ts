// Arrangement clips that the person made while Live carried out a batch. The batch's answer tells of them, and Live's
// next report of the rest of that gesture: the clip from which a piece was cut is shorter, others have moved. The session
// takes or refuses a gesture whole, so all of it is shared at once.
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

export class EarlyClips {
  private readonly scope: CaptureScope
  private readonly share: (live: LiveNode) => void
  /** Live ids of the clips and of what is in them. */
  private held = new Set<string>()

  constructor(scope: CaptureScope, share: (live: LiveNode) => void) {
    this.scope = scope
    this.share = share
  }

  /** False for what is shared at once. */
  hold(live: LiveNode): boolean {
    const isClip = live.type === 'clip' && live.props.view === 'arrangement'
    if (!isClip && !this.has(live.parent ?? '')) return false
    if (this.held.size === 0) void this.shareUnreported(this.held)
    this.held.add(live.id)
    return true
  }

  has(liveId: string): boolean {
    return this.held.has(liveId)
  }

  get all(): LiveNode[] {
    return [...this.held].flatMap((id) => this.scope.ctx.shadow.get(id) ?? [])
  }

  /** They are held no longer. */
  take(): LiveNode[] {
    const { all } = this
    this.held = new Set()
    return all.filter((live) => !this.scope.nodeOf(live))
  }

  /** There may be no more to the gesture. */
  private async shareUnreported(held: ReadonlySet<string>): Promise<void> {
    await this.scope.ctx.bridge.heardAll()
    if (this.held === held && this.scope.mayShare) for (const live of this.take()) this.share(live)
  }
}
