// From changes of the document to dirty nodes: the changed ones, those that Live treats differently
// because of them, and those that waited for them.
import {
  MASTER_ID,
  SONG_ID,
  isArrangementClip,
  laneOf,
  messageOf,
  needsOf,
  targetRef,
} from '@vantoro/core'
import type { Clock, DocChange, DocNode, DocOp, MoveOp, SetOp, SyncChange } from '@vantoro/core'
import { LANES_TOLD_MS, isInstrument, isViewer, textProp } from '../context/index.ts'
import type { SyncContext } from '../context/index.ts'
import type { LiveNode } from '../live/index.ts'
import { ReplacedClips } from './clashes/replaced-clips.ts'
import type { FormerKnobs } from './corrections/former-knobs.ts'
import { grooveNameCorrections, touchesGrooveNames } from './corrections/groove-names.ts'
import type { NoteCorrections } from './corrections/note-corrections.ts'
import type { DirtySet } from './dirty-set.ts'
import { isStructural, removalOf } from './lookups.ts'
import type { Managers, ReconcilerEvents } from './options.ts'
import type { InFlight } from './run/batches.ts'
import type { Dependents } from './waits/dependents.ts'
import type { Retries } from './waits/retries.ts'
import type { WaitingSets } from './waits/waiting-sets.ts'

const LANE_KEYS = ['start', 'length', 'take']

const placeOf = (live: LiveNode | undefined): string =>
  [live?.parent, textProp(live, 'scene'), textProp(live, 'take')].join('/')

type Context = Pick<
  SyncContext,
  'client' | 'shadow' | 'ids' | 'localOnly' | 'failed' | 'status' | 'submit' | 'log'
>

interface LeavingObject {
  liveId: string
  /** Where the session had it. */
  place: string
  /** An operation deleted it, and not only what it was in. */
  byItself: boolean
}

interface Parts {
  clock: Clock
  managers: Pick<Managers, 'presets' | 'plugins'>
  events: Pick<ReconcilerEvents, 'shareNew'>
  dirty: DirtySet
  waiting: WaitingSets
  dependents: Dependents
  retries: Pick<Retries, 'wakeThawed'>
  inFlight: InFlight
  notes: NoteCorrections
  formerKnobs: FormerKnobs
}

export class DocChanges {
  private readonly ctx: Context
  private readonly parts: Parts
  /** Objects that the session deleted and Live still has, by document id. */
  private readonly sessionDeletes = new Map<string, LeavingObject>()
  /** What Live has just deleted for the session. */
  private readonly gone = new Set<string>()
  private readonly replaced: ReplacedClips
  private correcting = false

  constructor(ctx: Context, parts: Parts) {
    this.replaced = new ReplacedClips(ctx, parts.clock)
    this.ctx = ctx
    this.parts = parts
  }

  handle(change: SyncChange): void {
    const { origin, changes } = change
    const { dirty, notes, inFlight, formerKnobs } = this.parts
    this.grooveNamesFollow(changes)
    let woke = false
    for (const change of changes) woke = this.wakeFor(change) || woke
    // The upload's notes stand in Live together already: planning them all would only hold the loop.
    if (origin !== 'local' || this.ctx.status.ready) notes.noteNeighbours(changes)
    for (const change of changes) inFlight.noteChange(change)
    if (origin === 'local') {
      // A local change comes from Live, which therefore has it. Except for a track's place: in or out of
      // a group, its order key can put it somewhere else.
      this.replaced.noteOwn(changes)
      const regrouped = changes.filter((change) => change.kind === 'set' && change.key === 'group')
      this.mark(regrouped)
      woke ||= regrouped.length > 0
    } else {
      formerKnobs.noteChanges(changes)
      const ops = origin === 'remote' ? change.batch.ops : []
      this.mark(changes, new Set(ops.flatMap((op) => (op.op === 'delete' ? op.id : []))))
      const restored = origin === 'remote' ? this.replaced.restore(change) : []
      if (restored.length > 0) this.parts.clock.after(0, () => this.submitOwn(restored))
    }
    if (woke || origin !== 'local') dirty.soon()
  }

  /** Changes of the document that this peer makes and Live is still to get. */
  submitOwn(ops: DocOp[]): void {
    const { client, log } = this.ctx
    if (isViewer(this.ctx)) return
    try {
      const results = client.submit(ops, { sync: true })
      this.mark(results.flatMap((result) => (result.status === 'applied' ? result.changes : [])))
      this.parts.dirty.soon()
    } catch (error) {
      log.warn('could not submit a change', { error: messageOf(error) })
    }
  }

  /** Whether the object is on its way out of Live, and not one that the person still has. */
  deletedBySession(docId: string): boolean {
    const liveId = this.sessionDeletes.get(docId)?.liveId
    if (liveId === undefined) return false
    const { client, localOnly } = this.ctx
    const isInLive = this.isInLive(docId, liveId)
    const leaving = !client.doc.has(docId) && !localOnly.has(liveId) && isInLive
    if (!isInLive) this.forgetDelete(docId)
    else if (!leaving) this.sessionDeletes.delete(docId)
    return leaving
  }

  noteDelete(docId: string, liveId: string, byItself = true): void {
    const place = placeOf(this.ctx.shadow.get(liveId))
    this.sessionDeletes.set(docId, { liveId, place, byItself })
  }

  forgetDelete(docId: string): void {
    this.sessionDeletes.delete(docId)
    this.gone.add(docId)
    this.parts.clock.after(LANES_TOLD_MS, () => this.gone.delete(docId))
  }

  /** Live may tell only now what was drawn in it. */
  hasJustGone(docId: string): boolean {
    return this.gone.has(docId)
  }

  /** The session refused the person's move of the object, since it had already lost that, or what it was in. */
  noteDraggedOut(op: MoveOp | SetOp): void {
    const docId = op.id
    const kept = this.replaced.draggedOut(op)
    if (kept.length > 0) return this.submitOwn(kept)
    const entry = this.sessionDeletes.get(docId)
    if (entry && !entry.byItself) entry.place = ''
    const { ids, shadow, localOnly } = this.ctx
    const live = shadow.get(ids.toLive(docId))
    // It was made in there, too late for the session.
    if (live && localOnly.has(live.id)) this.shareAnew(live)
  }

  /**
   * What is in a deleted track or scene gets no delete of its own. When the person drags it out before
   * that goes, it is shared anew; and all of it needs one once something deleted `cameBack` without it.
   */
  reviewDeletes(cameBack = false): void {
    for (const [docId, entry] of this.sessionDeletes) {
      const live = this.deletedBySession(docId) ? this.ctx.shadow.get(entry.liveId) : undefined
      if (!live || (!cameBack && placeOf(live) === entry.place)) continue
      entry.place = placeOf(live)
      const removal = removalOf(this.ctx, live)
      if (cameBack || entry.byItself || isViewer(this.ctx) || !this.hasPlaceFor(removal))
        this.parts.dirty.mark(docId, removal)
      else this.shareAnew(live)
    }
  }

  private hasPlaceFor(node: DocNode): boolean {
    return needsOf(node).every((id) => typeof id !== 'string' || this.ctx.client.doc.has(id))
  }

  private shareAnew(live: LiveNode): void {
    const { shadow, localOnly } = this.ctx
    // Until the session has it, nothing may remove it.
    localOnly.add(live.id)
    this.parts.events.shareNew(live, live)
    for (const inside of shadow.children(live.id)) this.shareAnew(inside)
  }

  private grooveNamesFollow(changes: readonly DocChange[]): void {
    const { ctx } = this
    const { doc } = ctx.client
    if (isViewer(ctx) || this.correcting) return
    if (!changes.some((change) => touchesGrooveNames(doc, change))) return
    // Each correction comes back here as a change of its own.
    this.correcting = true
    try {
      for (const op of grooveNameCorrections(doc)) ctx.submit(op, 'sync')
    } finally {
      this.correcting = false
    }
  }

  /** True when the change woke anything. */
  private wakeFor(change: DocChange): boolean {
    const { waiting, dependents, retries } = this.parts
    const node = 'node' in change ? change.node : this.ctx.client.doc.get(change.id)
    if (!node) return false
    const woken: boolean[] = []
    if (change.kind === 'delete') {
      this.ctx.failed.delete(node.id)
      waiting.forgetRoom(node.id)
      if (waiting.has('freeze', node.parent ?? '')) woken.push(waiting.wake('freeze'))
      if (isStructural(node.type)) woken.push(waiting.wake(`room:${node.type}`))
      if (node.type === 'lane') woken.push(this.wakeDriven(node))
    }
    // One that an Undo of Live's own brings back is never made by the app.
    if (node.type === 'track' && (change.kind === 'delete' || change.kind === 'create'))
      woken.push(dependents.wakeRoutedTo(node.id))
    const leaves = change.kind === 'delete' || change.kind === 'move'
    const key = change.kind === 'set' ? change.key : ''
    if (key === 'frozen' && node.props.frozen !== true) retries.wakeThawed()
    if (leaves && isInstrument(node)) woken.push(waiting.wake('instrument', 'instrumentLeaves'))
    if (key === 'group' || change.kind === 'create') {
      woken.push(dependents.wakeGroup(node.props.group))
    }
    if ((leaves || LANE_KEYS.includes(key)) && isArrangementClip(node)) {
      woken.push(waiting.wake('lane'))
    }
    if (node.type === 'locator' && (leaves || key === 'time'))
      woken.push(this.wakeDisplacedLocators())
    return woken.includes(true)
  }

  /** The value that a lane drove wasn't written into Live while the document had the lane. */
  private wakeDriven(lane: DocNode): boolean {
    const song = lane.parent === MASTER_ID ? SONG_ID : null
    const nodes = [lane.parent, song, targetRef(lane.props.target)].flatMap(
      (id) => (id && this.ctx.client.doc.get(id)) || [],
    )
    this.parts.dirty.markEach(nodes)
    return nodes.length > 0
  }

  /** Live holds one locator at a beat: one that lost its place to another may have it back now. */
  wakeDisplacedLocators(): boolean {
    const { client, shadow, ids } = this.ctx
    const displaced = client.doc
      .children(SONG_ID, 'locator')
      .filter(({ id, props }) => shadow.prop(ids.toLive(id), 'time') !== props.time)
    this.parts.dirty.markEach(displaced)
    return displaced.length > 0
  }

  /** `named`: what was deleted by itself; all of it when absent. */
  mark(changes: readonly DocChange[], named?: ReadonlySet<string>): void {
    const { doc } = this.ctx.client
    const { dirty } = this.parts
    const freedLanes = new Map<string, DocNode>()
    let cameBack = false
    for (const change of changes) {
      if (change.kind === 'create') {
        dirty.markCreated(change.node.id)
        cameBack = this.sessionDeletes.delete(change.node.id) || cameBack
      } else if (change.kind === 'delete') {
        const { node } = change
        this.markDeleted(node, named?.has(node.id) ?? true)
        if (isArrangementClip(node)) freedLanes.set(`${node.parent}/${laneOf(node)}`, node)
      } else dirty.mark(change.id)

      if (change.kind === 'set' && change.key === 'group' && typeof change.value === 'string') {
        dirty.mark(change.value)
      }
      if (change.kind === 'move' && doc.get(change.id)?.type === 'device') {
        dirty.markEach(doc.children(change.parent, 'device'))
      }
    }
    if (cameBack) this.reviewDeletes(true)
    for (const gone of freedLanes.values()) this.mainLaneFreed(gone)
  }

  /** The clips that Live cut for a deleted one get their length back. */
  private mainLaneFreed(gone: DocNode): void {
    const clips = this.ctx.client.doc.children(gone.parent!, 'clip').filter(isArrangementClip)
    this.parts.dirty.markEach(clips.filter((clip) => laneOf(clip) === laneOf(gone)))
  }

  private markDeleted(node: DocNode, byItself: boolean): void {
    const { ids } = this.ctx
    const { dirty, managers } = this.parts
    const { id, type } = node
    dirty.mark(id, node)
    if (type === 'device') {
      managers.presets.forget(id)
      managers.plugins.forget(id)
    }
    const liveId = ids.liveIdOf(node)
    if (this.isInLive(id, liveId)) this.noteDelete(id, liveId, byItself)
  }

  private isInLive(docId: string, liveId: string): boolean {
    return this.ctx.shadow.has(liveId) || this.parts.inFlight.isMaking(docId)
  }
}
