// The person's edits in what a collaborator has deleted. It stays in Live until their pause, and goes with
// whatever they still did in it. If the app ends before that, their return asks them about it: so a
// resume point must not take these edits for something that the session agreed to.
import {
  clipSpan,
  diffPoints,
  envelopeId,
  inTakeLane,
  isClipSetting,
  laneId,
  nearlyEqual,
  targetRef,
  valuesEqual,
} from '@vantoro/core'
import type { CreateOp, DocOp, Props } from '@vantoro/core'
import { editLost, samePoint } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { LaneRecord } from '../../sets/index.ts'
import { isLivesOwnName } from '../judging/build-echoes.ts'
import type { BatchFacts } from '../judging/report.ts'
import type { CaptureScope } from '../scope.ts'

/** How the envelope changed. */
function drawnOps(
  node: Omit<CreateOp, 'op'>,
  now: LaneRecord | null,
  before: LaneRecord | null,
): DocOp[] {
  const { id, props } = node
  if (!now) return [{ op: 'delete', id }]
  const { points, loop = null } = now
  if (!before) return [{ op: 'create', ...node, props: { ...props, points } }]
  const splice = diffPoints(before.points, points, samePoint)
  const ops: DocOp[] = splice ? [{ op: 'splice', id, ...splice }] : []
  return valuesEqual(loop, before.loop ?? null) ? ops : [...ops, { op: 'set', id, props: { loop } }]
}

export class LateEdits {
  private readonly scope: CaptureScope
  /** By document id. */
  private readonly edits = new Map<string, Props>()

  constructor(scope: CaptureScope) {
    this.scope = scope
    scope.holdsBack(() => this.ops())
  }

  note(live: LiveNode, up: LiveNode, { before, moved }: BatchFacts): void {
    const { scope } = this
    const docId = scope.docIdOf(live)
    const inMaking = scope.ctx.changedInMaking.get(live.id)
    const changed = Object.entries(up.props).filter(
      ([key, value]) =>
        before?.[key] !== undefined &&
        (!valuesEqual(value, before[key]) || inMaking?.has(key)) &&
        !(key === 'name' && isLivesOwnName(live.type, value)),
    )
    const props = scope.docProps({ ...up, props: Object.fromEntries(changed) })
    // Undo of the delete brings back all of it, and not the other part.
    if (this.isCutInTwo(live)) delete props.length
    const set: DocOp = { op: 'set', id: docId, props }
    if (this.doneInTakeLane(live, before ? set : undefined)) return
    if (!scope.reconcile.deletedBySession(docId)) return this.noteNew(live)
    if (live.type === 'clip' && moved)
      scope.ctx.client.submitLate({
        op: 'move',
        id: docId,
        parent: scope.ctx.ids.toDoc(live.parent!),
      })
    if (Object.keys(props).length === 0) return
    this.edits.set(docId, { ...this.edits.get(docId), ...props })
    if (live.type === 'clip' || live.type === 'note') scope.ctx.client.submitLate(set)
    if (live.type !== 'clip') return this.tellLost(live)
    const isLost = Object.keys(props).some(isClipSetting) && !inTakeLane(scope.doc, set)
    if (isLost) scope.ctx.problem(editLost(docId))
  }

  /** What is behind the cut goes with the clip. */
  private isCutInTwo({ type, parent, props }: LiveNode): boolean {
    if (type !== 'clip' || props.view === 'session') return false
    const { shadow, unpaired } = this.scope.ctx
    const end = clipSpan({ props })[1]
    return shadow
      .children(parent!, 'clip')
      .some((other) => unpaired.has(other.id) && nearlyEqual(Number(other.props.start), end))
  }

  /** The person removed what is in a clip that the session has lost. */
  noteRemoved(live: LiveNode): void {
    const op: DocOp = { op: 'delete', id: this.scope.docIdOf(live) }
    if (!this.doneInTakeLane(live, op)) this.tellLost(live)
  }

  /** Live's automation is told apart from its objects. Null is an envelope that isn't there. */
  noteDrawn(now: LaneRecord | null, before: LaneRecord | null): void {
    const { doc, reconcile, ctx } = this.scope
    const { parent, target = '', type } = now ?? before ?? {}
    if (now && !type) return this.noteLane(now, before)
    const device = targetRef(target)
    // Live drops the envelopes of a deleted device by itself.
    if (parent === undefined || !type || (!now && device !== null && !doc.has(device))) return
    const id = envelopeId(parent, target)
    const node = { id, type: 'envelope', parent, props: { target } } as const
    const ops = drawnOps(node, now, before)
    const there = ops.flatMap((op) => inTakeLane(doc, op, node) ?? [])
    if (there.length > 0) reconcile.submitOwn(there)
    else if (ops.length > 0 && this.isLost(parent)) ctx.problem(editLost(parent))
  }

  /** Live may tell of what is drawn only after it has deleted what that was in. */
  private isLost(docId: string): boolean {
    const { reconcile } = this.scope
    return reconcile.deletedBySession(docId) || reconcile.hasJustGone?.(docId) === true
  }

  /** The track has gone: Undo of that brings back what was drawn in it, too. */
  private noteLane(now: LaneRecord, before: LaneRecord | null): void {
    const { ctx } = this.scope
    const { parent, target, kind } = now
    if (!this.isLost(parent)) return
    const id = laneId(parent, target)
    const ops = drawnOps({ id, type: 'lane', parent, props: { target, kind } }, now, before)
    for (const op of ops) ctx.client.submitLate(op)
    if (ops.length > 0) ctx.problem(editLost(parent, 'track'))
  }

  /** The clip is in a take lane by now, and this Live is yet to show it there. Without `op`, the object is new. */
  private doneInTakeLane(live: LiveNode, op?: DocOp): boolean {
    const { scope } = this
    const node = scope.hasParentOf(live) ? null : scope.createOp(live)
    const there = node && inTakeLane(scope.doc, op ?? node, node)
    if (there) scope.reconcile.submitOwn([there])
    return Boolean(there)
  }

  private tellLost({ type, parent }: LiveNode): void {
    const { reconcile, ctx } = this.scope
    const clip = ctx.ids.toDoc(parent ?? '')
    if (type === 'note' && reconcile.deletedBySession(clip)) ctx.problem(editLost(clip))
  }

  private ops(): DocOp[] {
    for (const id of this.edits.keys())
      if (!this.scope.reconcile.deletedBySession(id)) this.edits.delete(id)
    return Array.from(this.edits, ([id, props]) => ({ op: 'set', id, props }))
  }

  /** What is made in such an object has no place in the session either. */
  private noteNew(live: LiveNode): void {
    const { id, type, parent } = live
    const { reconcile, ctx } = this.scope
    if (parent === null) return
    this.tellLost(live)
    const owner = ctx.ids.toDoc(parent)
    const isLeaving = reconcile.deletedBySession(owner)
    // Undo of the delete brings it back, too.
    const note = isLeaving && type === 'note' && this.scope.createOp(live)
    if (note) ctx.client.submitLate(note)
    if (isLeaving && (type === 'clip' || type === 'device')) ctx.problem(editLost(owner, 'track'))
    if (isLeaving || ctx.localOnly.has(parent)) ctx.localOnly.add(id)
  }
}
