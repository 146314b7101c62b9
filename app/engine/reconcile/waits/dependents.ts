// When an object comes into Live, the nodes that needed it are planned again. They are in no waiting
// set: the document says which they are.
import { GROOVE_REFS, routingTarget, targetReferences } from '@vantoro/core'
import type { Clock, Doc, DocNode } from '@vantoro/core'
import { isInstrument } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { WAKE_DELAY_MS } from '../dirty-set.ts'
import type { DirtySet, Work } from '../dirty-set.ts'
import { grooveUsersOf, liveOf, stripsOf, tracksOf } from '../lookups.ts'

/** Live gives a MIDI track its audio output a moment after its instrument. */
const OUTPUT_RECHECK_MS = 1500

type Context = Pick<SyncContext, 'client' | 'shadow' | 'ids' | 'failed'>

export class Dependents {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly dirty: DirtySet

  constructor(ctx: Context, clock: Clock, dirty: DirtySet) {
    this.ctx = ctx
    this.clock = clock
    this.dirty = dirty
  }

  private get doc(): Doc {
    return this.ctx.client.doc
  }

  /**
   * A group track can be made only once Live has one of its tracks, and is made again when Live dropped
   * it with the last of them.
   */
  wakeGroup(groupId: unknown): boolean {
    if (typeof groupId !== 'string' || !this.doc.has(groupId)) return false
    if (!this.dirty.isStuck(groupId) && liveOf(this.ctx, groupId)) return false
    this.dirty.wake(groupId)
    return true
  }

  /** All that is in the node; for a scene, the clips in its slots. */
  wakeUnder({ id, type }: DocNode): void {
    const { doc } = this
    const inside =
      type === 'scene'
        ? tracksOf(doc).flatMap((track) => doc.sessionClipAt(track.id, id) ?? [])
        : doc.children(id)
    for (const node of inside) {
      this.dirty.wake(node.id)
      this.wakeUnder(node)
    }
  }

  /**
   * Live has just made the node, empty. Its children follow in this run, unless they were given up or
   * went out with an earlier create that Live refused.
   */
  wakeChildren(docId: string, work: Work): void {
    for (const { id } of this.doc.children(docId)) {
      if (!work.ids.has(id) || this.dirty.isStuck(id)) this.dirty.wake(id)
    }
  }

  wakeSends(returnId: string): void {
    const sends = ({ props }: DocNode): boolean =>
      `send:${returnId}` in props || `sendOn:${returnId}` in props
    this.dirty.markEach(stripsOf(this.doc).filter(sends))
    // Live refused the envelopes of a send that it didn't have.
    for (const id of this.ctx.failed.keys()) {
      if (targetReferences(this.doc.get(id)?.props.target, returnId)) this.dirty.wake(id)
    }
  }

  /** A track that has gone or come back is named by routings that haven't changed. */
  wakeRoutedTo(trackId: string): boolean {
    const routed = stripsOf(this.doc).filter(({ props }) =>
      [props.inType, props.outType].some((type) => routingTarget(type) === trackId),
    )
    for (const { id } of routed) this.dirty.mark(id)
    return routed.length > 0
  }

  wakeLaneClips(take: DocNode): void {
    for (const { id, props } of this.doc.children(take.parent ?? '', 'clip')) {
      if (props.take === take.id) this.dirty.mark(id)
    }
    this.dirty.soon()
  }

  wakeGrooveUsers(groove: DocNode): void {
    for (const { id, type, props } of grooveUsersOf(this.doc)) {
      const keys = GROOVE_REFS[type]!
      const grooveId = props[keys.id]
      const uses =
        typeof grooveId === 'string'
          ? grooveId === groove.id
          : props[keys.name] === groove.props.name
      if (uses) this.dirty.mark(id)
    }
  }

  /** Live's Groove Pool has a new groove. */
  wakeGrooves(): void {
    const waits = ({ id, type, props }: DocNode): boolean =>
      type === 'song'
        ? 'defaultGroove' in props || 'defaultGrooveId' in props
        : typeof props.groove === 'string' && props.groove !== liveOf(this.ctx, id)?.props.groove
    this.replanSoon(
      grooveUsersOf(this.doc)
        .filter(waits)
        .map(({ id }) => id),
    )
  }

  /** The envelopes that move these devices' knobs: only clips of a device's own track can have any. */
  wakeEnvelopes(deviceLiveIds: Iterable<string>): void {
    const { doc } = this
    const devices = [...deviceLiveIds].flatMap((id) => doc.get(this.ctx.ids.toDoc(id)) ?? [])
    for (const [track, onTrack] of Map.groupBy(devices, ({ parent }) => parent ?? '')) {
      for (const clip of doc.children(track, 'clip')) {
        for (const { id, props } of doc.children(clip.id, 'envelope')) {
          const { target } = props
          if (typeof target !== 'string') continue
          if (!onTrack.some((device) => target.startsWith(`${device.id}:`))) continue
          this.dirty.wake(id)
          this.dirty.soon(WAKE_DELAY_MS)
        }
      }
    }
  }

  /** The tracks of new instruments can be routed now. */
  wakeOutputs(deviceLiveIds: Iterable<string>): void {
    const { shadow, ids } = this.ctx
    const tracks = [...deviceLiveIds]
      .map((id) => shadow.get(id))
      .filter(isInstrument)
      .flatMap((device) => ids.toDoc(device!.parent) ?? [])
    if (tracks.length === 0) return
    const replan = (): void => this.replanSoon(tracks.filter((id) => this.doc.has(id)))
    replan()
    this.clock.after(OUTPUT_RECHECK_MS, replan)
  }

  private replanSoon(docIds: readonly string[]): void {
    for (const id of docIds) this.dirty.mark(id)
    if (docIds.length > 0) this.dirty.soon(WAKE_DELAY_MS)
  }
}
