// While Live records into the Arrangement, it writes there what the launched clips play. When launches and Record
// are shared, every Live does: only that of the person who pressed Record then shares it.
import { isPlainObject } from '@vantoro/core'
import type { LiveFocus, LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

/** Live writes the last clips once the recording has ended. */
const AFTER_END_MS = 5000

export class LaunchedCopies {
  private readonly scope: CaptureScope
  /** Live's count of the person's own presses, as last heard. */
  private presses: unknown
  private isRecording = false
  /** A collaborator pressed Record. */
  private isFollowed = false
  private endedAt = -Infinity

  constructor(scope: CaptureScope) {
    this.scope = scope
  }

  heardFocus({ recording = false, rec }: LiveFocus): void {
    const press = isPlainObject(rec) ? rec : undefined
    if (recording && !this.isRecording) this.isFollowed = !press?.on || press.n === this.presses
    if (!recording && this.isRecording) this.endedAt = this.scope.ctx.clock.monotonic()
    this.isRecording = recording
    this.presses = press?.n
  }

  /** Takes a new clip out of Live that comes from whoever pressed Record, and mends what it has covered. */
  makesWay(clip: LiveNode): boolean {
    if (!this.comesFromOthers(clip)) return false
    const { doc, ctx } = this.scope
    this.scope.giveBack(this.scope.docIdOf(clip))
    for (const { id, props } of doc.children(ctx.ids.toDoc(clip.parent!), 'clip'))
      if (props.view === 'arrangement') this.scope.giveBack(id)
    return true
  }

  private comesFromOthers(clip: LiveNode): boolean {
    const { ctx } = this.scope
    const isTime = this.isRecording || ctx.clock.monotonic() - this.endedAt < AFTER_END_MS
    if (!this.isFollowed || !isTime || !ctx.switches.launches() || !this.isPresserHere())
      return false
    const { type, parent, props } = clip
    if (type !== 'clip' || props.view !== 'arrangement' || props._recording === true) return false
    return ctx.shadow
      .children(parent!, 'clip')
      .some((other) => other.props.view === 'session' && this.isCopy(clip, other))
  }

  /** Once they have left, nobody else would share it. */
  private isPresserHere(): boolean {
    const { clientId, peers } = this.scope.ctx.client
    return peers.some((peer) => peer.clientId !== clientId && peer.focus?.rec)
  }

  private isCopy(clip: LiveNode, original: LiveNode): boolean {
    const pitchesIn = ({ id }: LiveNode): Set<unknown> =>
      new Set(this.scope.ctx.shadow.children(id, 'note').map(({ props }) => props.pitch))
    return (
      ['kind', 'name', '_path'].every((key) => clip.props[key] === original.props[key]) &&
      pitchesIn(clip).isSubsetOf(pitchesIn(original))
    )
  }
}
