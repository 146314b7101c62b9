// The `create` of a Live object. The document refuses an envelope of a device that it lacks, and some
// devices come late (they wait for their id or their preset): their envelopes follow them.
import type { CreateOp, Props } from '@vantoro/core'
import { copiedSound, pluginIdOf, textProp } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

export class Creates {
  /** Live ids of objects that the first upload left for later. They are no edit, and no step to undo. */
  readonly ofUpload = new Set<string>()
  private readonly scope: CaptureScope
  /** By a device's Live id: the Live ids of the envelopes that wait for it. */
  private readonly waiting = new Map<string, Set<string>>()

  constructor(scope: CaptureScope) {
    this.scope = scope
  }

  opFor(live: LiveNode, order?: string): CreateOp | null {
    const op = this.scope.createOp(live, order)
    const pluginId = live.type === 'device' && pluginIdOf(live)
    if (op && pluginId) op.props.pluginId ??= pluginId
    if (op) Object.assign(op.props, copiedSound(this.scope.ctx, live, this.scope.doc))
    return op
  }

  /** Says whether the document has the object now. */
  submit(live: LiveNode, order?: string, more?: Props): boolean {
    const { scope } = this
    const op = this.opFor(live, order)
    if (!op) return false
    Object.assign(op.props, more)
    scope.ctx.submit(op, this.ofUpload.delete(live.id) ? 'sync' : 'edit')
    if (!scope.doc.has(op.id)) return false
    scope.ctx.localOnly.delete(live.id)
    // An undone delete brings the id back: whatever the object holds now, the session hasn't got.
    scope.ctx.clipsFromSession.delete(op.id)
    this.shareWaitingEnvelopes(live.id)
    return true
  }

  /** The device whose knob the object moves, when it is an envelope. */
  deviceOf({ type, props }: LiveNode): LiveNode | undefined {
    if (type !== 'envelope') return undefined
    const owner = this.scope.ctx.shadow.get(textProp({ props }, 'target')?.split(':', 1)[0] ?? '')
    return owner?.type === 'device' ? owner : undefined
  }

  /** Holds an envelope whose device `isLate`, until that is created. */
  holdEnvelope(envelope: LiveNode, isLate: (device: LiveNode) => boolean): boolean {
    const device = this.deviceOf(envelope)
    if (!device || !isLate(device)) return false
    this.waiting.set(device.id, (this.waiting.get(device.id) ?? new Set<string>()).add(envelope.id))
    return true
  }

  shareWaitingEnvelopes(deviceLiveId: string): void {
    const { scope } = this
    const envelopes = this.waiting.get(deviceLiveId)
    if (!envelopes) return
    this.forget(deviceLiveId)
    for (const id of envelopes) {
      const envelope = scope.ctx.shadow.get(id)
      if (envelope && scope.hasParentOf(envelope) && !scope.nodeOf(envelope)) this.submit(envelope)
    }
  }

  forget(liveId: string): void {
    this.waiting.delete(liveId)
  }
}
