// The relay refused operations of this peer: Live gets the session's state back, or keeps an object
// that the session won't have, and the person is told.
import {
  AFTER_LEASE_MS,
  SONG_ID,
  copiedClips,
  dropOldest,
  editsOf,
  hasPoints,
  inTakeLane,
  isClipSetting,
  isFileRef,
  isNestedSoundKey,
  needsOf,
  textOf,
} from '@vantoro/core'
import type {
  Clock,
  CreateOp,
  Doc,
  DocChange,
  DocNode,
  DocOp,
  DroppedOp,
  MissedBatch,
  SetOp,
  SyncChange,
} from '@vantoro/core'
import { editLost, sameValue, textProp } from '../context/index.ts'
import type { SyncContext } from '../context/index.ts'
import type { LiveNode } from '../live/index.ts'
import type { CrossedTime } from './corrections/crossed-time.ts'
import type { RefusedCuts } from './corrections/refused-cuts.ts'
import type { ValueRechecks } from './corrections/value-rechecks.ts'
import type { DirtySet } from './dirty-set.ts'
import type { DocChanges } from './doc-changes.ts'
import { isStrip } from './lookups.ts'
import type { ReconcilerEvents } from './options.ts'

/** The delete of the parent may reach this peer after the refusal. */
const PARENT_LOOK_MS = 1500
const PARENT_GONE_MS = 60_000
/** So long after a change a busy Live may still tell that its person replaced the clip as it was before. */
const UNSEEN_MS = 2500
/** Whoever goes on losing the same, as where a Max LFO moves a knob in two Lives, without such a pause has read that. */
const LOSES_AGAIN_MS = 3000
const MOST_LOST = 1000
/** A connection may be down for so long before anybody notices, and a Live so far behind. */
const LATEST_MS = 60_000

type Context = Pick<
  SyncContext,
  'client' | 'shadow' | 'ids' | 'localOnly' | 'notify' | 'problem' | 'log' | 'submit'
>

type RefusalTest = (node: DocNode, op: SetOp, keys: readonly string[]) => boolean

/**
 * It asked for what the document holds anyway. Not so the start of clips: whoever inserted time as somebody else did
 * finds it there once.
 */
const saidTheSame: RefusalTest = (node, { props }, keys) =>
  keys.every(
    (key) => key !== 'start' && key in props && sameValue(props[key], node.props[key] ?? null, key),
  )

/** A rack's new contents were taken. The sound that somebody picked inside meanwhile will follow them. */
const onlyOthersSounds: RefusalTest = (_, { props }, keys) =>
  'preset' in props && keys.every(isNestedSoundKey)

/** It asked only for a name that Live derived by itself. */
const livesOwnName: RefusalTest = (node, { props }, keys) =>
  isStrip(node.type) &&
  !('nameOwn' in props) &&
  textProp(node, 'nameOwn') !== undefined &&
  keys.every((key) => key === 'name')

const IN_CLIPS: ReadonlySet<string> = new Set(['note', 'envelope'])

const hasValues = ({ props }: DocNode, op: SetOp): boolean =>
  Object.entries(op.props).every(([key, value]) => sameValue(value, props[key] ?? null, key))

/** Whoever deletes a clip that their Live has yet to show as it is takes that back first. */
const takesBack = (theirs: DocOp, own: DocOp, { id, type }: DocNode): boolean =>
  theirs.id === id &&
  (theirs.op === 'set'
    ? own.op === 'set' && Object.keys(theirs.props).some((key) => key in own.props)
    : IN_CLIPS.has(type))

const isLonger = (change: DocChange): boolean =>
  change.kind === 'set' && change.key === 'length' && Number(change.value) > Number(change.prev)

/** Without its beat, which a new clip may change. */
const contentText = ({ type, props }: DocNode): string =>
  type === 'note'
    ? JSON.stringify([props.pitch, Math.fround(Number(props.duration)), props.velocity])
    : `${type} ${textOf(props.target)}`

const SCENE_GONE = 'the scene that this clip is in was deleted'

const isInScene = ({ type, props }: CreateOp, code: string): boolean =>
  type === 'clip' && props.view === 'session' && code === 'missing'

/** A new scene has a free slot on every track. */
const mayFreeSlot = (change: DocChange): boolean =>
  'node' in change
    ? change.node.type === (change.kind === 'create' ? 'scene' : 'clip')
    : change.kind === 'move' || (change.kind === 'set' && change.key === 'scene')

export class DroppedOps {
  private readonly ctx: Context
  private readonly clock: Clock
  private readonly dirty: DirtySet
  private readonly rechecks: Pick<ValueRechecks, 'retryRefused'>
  private readonly events: Pick<ReconcilerEvents, 'shareNew'>
  private readonly changes: Pick<DocChanges, 'noteDraggedOut' | 'submitOwn'>
  private readonly crossed: Pick<CrossedTime, 'noteRefused' | 'drawAgain'>
  private readonly cuts: Pick<RefusedCuts, 'noteRefused'>
  /** The oldest first. */
  private readonly deletedAt = new Map<string, number>()
  /** By what others kept the person from. */
  private readonly lostAt = new Map<string, number>()
  /** What the person has just done to clips and in them, and to other things of the same settings, in the relay's time. */
  private readonly latest = new Set<{ ops: readonly DocOp[]; at: number }>()

  constructor(
    ctx: Context,
    clock: Clock,
    dirty: DirtySet,
    rechecks: ValueRechecks,
    events: Pick<ReconcilerEvents, 'shareNew'>,
    changes: Pick<DocChanges, 'noteDraggedOut' | 'submitOwn'>,
    crossed: Pick<CrossedTime, 'noteRefused' | 'drawAgain'>,
    cuts: Pick<RefusedCuts, 'noteRefused'>,
  ) {
    this.cuts = cuts
    this.crossed = crossed
    this.events = events
    this.changes = changes
    this.rechecks = rechecks
    this.ctx = ctx
    this.clock = clock
    this.dirty = dirty
  }

  noteDeletes(event: SyncChange): void {
    const { client } = this.ctx
    if (event.origin === 'remote') this.tellLostEdits(event, client.unconfirmedEdits())
    else if (event.origin === 'resync') for (const one of event.missed ?? []) this.noteMissed(one)
    else if (event.kind === 'edit' && client.status === 'synced') {
      const now = this.clock.now()
      this.noteLatest(event.changes, client.doc, client.toRelayTime(now) ?? now)
    }
    const now = this.clock.monotonic()
    for (const [id, at] of this.deletedAt) {
      if (now - at < PARENT_GONE_MS) break
      this.deletedAt.delete(id)
    }
    for (const change of event.changes) {
      if (change.kind !== 'delete') continue
      this.deletedAt.delete(change.node.id)
      this.deletedAt.set(change.node.id, now)
    }
  }

  /** In the session's order. `own`: the session after a batch that this person made. */
  noteMissed(missed: MissedBatch, own?: Doc): void {
    if (own) this.noteLatest(missed.committed, own, missed.batch.at)
    // What the session has yet to take is merged.
    else this.tellLostEdits(missed, [])
  }

  private noteLatest(changes: readonly DocChange[], doc: Doc, at: number): void {
    const ops = editsOf(
      changes.filter((change) => {
        const { type = '' } = ('node' in change ? change.node : doc.get(change.id)) ?? {}
        return IN_CLIPS.has(type) || (change.kind === 'set' && isClipSetting(change.key))
      }),
      doc,
    )
    if (ops.length === 0) return
    for (const one of this.latest) {
      if (at - one.at < LATEST_MS) break
      this.latest.delete(one)
    }
    this.latest.add({ ops, at })
  }

  /** What the person has just changed of a deleted clip, or in it, comes too late. */
  private tellLostEdits({ committed, batch }: MissedBatch, edits: readonly DocOp[]): void {
    const { client } = this.ctx
    const gone = new Map(
      committed.flatMap((change) =>
        change.kind === 'delete' && !client.doc.has(change.node.id)
          ? [[change.node.id, change.node]]
          : [],
      ),
    )
    if (gone.size === 0) return
    const latest = [...this.latest].flatMap(({ ops, at }) =>
      ops.filter((op) => {
        const node = gone.get(op.id)
        if (!node) return false
        const isUnseen = batch.at - at < UNSEEN_MS && (op.op !== 'set' || hasValues(node, op))
        return isUnseen || batch.ops.some((one) => takesBack(one, op, node))
      }),
    )
    // Whoever made them may have changed them at once.
    const made = committed.flatMap((change) =>
      change.kind === 'create' ? (client.confirmedDoc.get(change.node.id) ?? change.node) : [],
    )
    const contents = new Set(made.map(contentText))
    // Nobody misses the colour of a clip without a successor: a new one, or one that is longer, as where a cut is undone.
    const hasSuccessor = made.length > 0 || committed.some(isLonger)
    const lost = (hasSuccessor ? [...edits, ...latest] : edits).filter(
      (op) => gone.get(op.id)?.type === 'clip' && this.isLostSetting(op, made),
    )
    if (lost.length > 0) {
      const copied = new Set(copiedClips(committed, client.confirmedDoc).map(({ clip }) => clip.id))
      for (const { id } of lost) if (!copied.has(id)) this.ctx.problem(editLost(id))
    }
    for (const op of latest) {
      const node = gone.get(op.id)
      if (!node || !IN_CLIPS.has(node.type) || !gone.has(node.parent!)) continue
      const isThere = contents.has(contentText(node)) || inTakeLane(client.doc, op, node) !== null
      if (!isThere) this.ctx.problem(editLost(node.parent!))
    }
    for (const op of edits) {
      const node = gone.get(op.id)
      if (!node || !gone.has(node.parent!)) continue
      const moved = inTakeLane(client.doc, op, node)
      // Of other operations the session says that it lacks what they are on.
      const isSilent = op.op === 'delete' || node.type === 'envelope'
      if (moved && isSilent) this.clock.after(0, () => this.changes.submitOwn([moved]))
      else if (!moved && IN_CLIPS.has(node.type)) this.ctx.problem(editLost(node.parent!))
    }
  }

  /** It isn't lost where a take lane or a new clip has it. */
  private isLostSetting(op: DocOp, made: readonly DocNode[]): boolean {
    return (
      op.op === 'set' &&
      Object.keys(op.props).some(isClipSetting) &&
      !inTakeLane(this.ctx.client.doc, op) &&
      !made.some((node) => node.type === 'clip' && hasValues(node, op))
    )
  }

  /** A node that was refused because something it needs was gone is shared once that is back, or has room. */
  retryLocal(changes: readonly DocChange[]): void {
    const { client, shadow, ids, localOnly } = this.ctx
    if (localOnly.size === 0) return
    const nodes = changes.flatMap((change) => (change.kind === 'create' ? change.node : []))
    const freesSlot = changes.some(mayFreeSlot)
    if (nodes.length === 0 && !freesSlot) return
    // Once a collaborator has shared it after all, their delete removes it here too.
    for (const node of nodes)
      if (client.confirmedDoc.has(node.id)) localOnly.delete(ids.liveIdOf(node))
    const made = new Set(nodes.map(({ id }) => id))
    this.clock.after(0, () => {
      // What was shared just now, though a preview may have it too: a clip whose notes are to follow.
      const edits = client.unconfirmedEdits()
      const shared = new Set(edits.flatMap((op) => (op.op === 'create' ? op.id : [])))
      for (const liveId of Array.from(localOnly)) {
        const live = shadow.get(liveId)
        if (!live) continue
        const needs = needsOf(live).flatMap((id) => (typeof id === 'string' ? ids.toDoc(id) : []))
        // Work in what only a preview has would decide its conflict.
        const isPreviewed = (id: string): boolean =>
          !shared.has(id) && client.holdsTouchedBy({ op: 'set', id, props: {} }).length > 0
        const mayComeNow = needs.some((id) => made.has(id)) || (freesSlot && this.findsSlot(live))
        if (mayComeNow && !needs.some(isPreviewed)) this.events.shareNew(live, live)
      }
    })
  }

  private findsSlot({ type, parent, props }: LiveNode): boolean {
    if (type !== 'clip' || props.view !== 'session' || parent === null) return false
    const { doc } = this.ctx.client
    const track = this.ctx.ids.toDoc(parent)
    return doc.children(SONG_ID, 'scene').some(({ id }) => !doc.sessionClipAt(track, id))
  }

  handle(dropped: readonly DroppedOp[], ops: readonly DocOp[]): void {
    const refused = dropped.flatMap(({ i, code }) => (code === 'busy' && ops[i]) || [])
    const later = this.crossed.noteRefused(refused).union(this.cuts.noteRefused(refused, ops))
    for (const drop of dropped) {
      const op = ops[drop.i]
      if (op && later.has(op)) this.dirty.mark(op.id)
      else if (op) this.handleOne(drop, op)
    }
    this.dirty.soon()
  }

  private handleOne({ code, reason, keys, holder }: DroppedOp, op: DocOp): void {
    const { ctx } = this
    const isGone = code === 'missing' || code === 'parent_missing'
    const moved = isGone && inTakeLane(ctx.client.doc, op)
    if (moved) return this.changes.submitOwn([moved])
    if (code === 'busy') {
      const refused = keys?.length ? keys : Object.keys('props' in op ? op.props : {})
      const unnoticed =
        op.op === 'set' &&
        (this.takeAgain(op, refused) ||
          this.rechecks.retryRefused(op, refused) ||
          this.isHarmless(op, refused))
      if (!unnoticed && this.isNews([op.id, ...refused].join())) {
        const who = holder || 'someone'
        ctx.notify(`Vantoro: ${who} is editing this right now — your change was undone`)
      }
      this.dirty.mark(op.id)
    } else if (
      code === 'missing' &&
      (op.op === 'move' || (op.op === 'set' && 'scene' in op.props))
    ) {
      this.changes.noteDraggedOut(op)
    } else if (op.op === 'delete' && (code === 'last' || code === 'kind_mismatch')) {
      ctx.log.info('the session kept what this Live deleted', { node: op.id, why: reason })
      this.dirty.mark(op.id)
    } else if (op.op === 'create' && hasPoints(op.type) && code === 'exists') {
      this.crossed.drawAgain(op)
    } else if (op.op === 'create' && code !== 'exists') {
      ctx.localOnly.add(ctx.ids.liveIdOf(op))
      // What is in an object that stays local was told with it.
      if (ctx.localOnly.has(ctx.ids.toLive(op.parent))) return
      if (code === 'parent_missing') this.parentRefused(op, reason)
      else this.tellUnshared(op.id, code, isInScene(op, code) ? SCENE_GONE : reason)
    }
  }

  private isNews(lost: string): boolean {
    const now = this.clock.monotonic()
    const last = this.lostAt.get(lost) ?? -Infinity
    this.lostAt.set(lost, now)
    dropOldest(this.lostAt, MOST_LOST)
    return now - last > LOSES_AGAIN_MS
  }

  /**
   * A Looper's take that ended just after somebody else's exists nowhere else. The last one counts, so it is
   * shared again, and theirs can be had back by undo.
   */
  private takeAgain({ id, props }: SetOp, keys: readonly string[]): boolean {
    if (!keys.includes('loop') || !isFileRef(props.loop)) return false
    this.clock.after(AFTER_LEASE_MS, () => {
      this.ctx.submit({ op: 'set', id, props })
      this.dirty.mark(id)
      this.dirty.soon()
    })
    return true
  }

  private parentRefused({ id, type, parent }: CreateOp, reason: string): void {
    this.clock.after(PARENT_LOOK_MS, () => {
      const { doc } = this.ctx.client
      // A conflict keeps the parent here, or it came back: what is in it is shared with it. Or it was dragged out.
      if (doc.has(parent) || doc.has(id)) return
      const isGone = this.goneLately(parent)
      this.tellUnshared(id, isGone ? 'parent_gone' : 'parent_missing', reason)
      if (isGone && IN_CLIPS.has(type)) this.ctx.problem(editLost(parent))
    })
  }

  private tellUnshared(nodeId: string, code: string, reason: string): void {
    this.ctx.problem({ nodeId, code, message: `Not shared with the session: ${reason}` })
  }

  private isHarmless(op: SetOp, keys: readonly string[]): boolean {
    const node = this.ctx.client.doc.get(op.id)
    return (
      node !== undefined &&
      [saidTheSame, onlyOthersSounds, livesOwnName].some((test) => test(node, op, keys))
    )
  }

  private goneLately(docId: string): boolean {
    return this.clock.monotonic() - (this.deletedAt.get(docId) ?? -Infinity) < PARENT_GONE_MS
  }
}
