// The entry point for Live's changes: applies a batch of them to the mirror, then turns its deletes,
// objects and orders into operations.
import {
  SONG_ID,
  clipSpan,
  deriveId,
  isFileRef,
  isNodeType,
  laneOf,
  listOf,
  parseInnerId,
  takeLaneIds,
  tracksKeepingKind,
  valuesEqual,
} from '@vantoro/core'
import type { DocOp, Json, Props } from '@vantoro/core'
import { SAME_BEAT, TOLD_MS, audioOutCame, isPlayedOn, tracksMoved } from '../../context/index.ts'
import type { OwnMoves } from '../../context/index.ts'
import { CONTENT_DEVICES, docProps, isRackClass } from '../../live/index.ts'
import type { LiveChanges, LiveFocus, LiveNode, LiveUpsert, Shadow } from '../../live/index.ts'
import { isWithoutHelper } from '../../setup/index.ts'
import { OUTSIDE_A_BATCH, firstSights } from '../judging/report.ts'
import type { BatchFacts } from '../judging/report.ts'
import type { Trackers } from '../judging/rules.ts'
import type { CaptureScope } from '../scope.ts'
import { noteKept, noteUnshared } from '../sharing/device-notices.ts'
import type { Copies } from './copies.ts'
import { copyAwaited } from './duplicated-scene.ts'
import { EarlyClips } from './early-clips.ts'
import type { LateEdits } from './late-edits.ts'
import type { LaunchedCopies } from './launched-copies.ts'
import type { NewObjects } from './new-objects.ts'
import type { NodeEdits } from './node-edits.ts'
import { inJudgingOrder, syncOrder } from './order.ts'
import { ownTime } from './own-time.ts'
import { TakeGrowth } from './take-growth.ts'
import { piecesAsShown, placeAsShown } from './unshown-edges.ts'
import { clipsAsShown, repeatUnshown, takenBack } from './unshown-edits.ts'

/** A viewer's edits are undone this soon. */
const VIEWER_UNDO_MS = 50
const VIEWER_UNDONE = 'Vantoro: you view this session, so your change was undone'
/** A busy Live may have begun a take so long before it tells of that. */
const TOLD_LATE_MS = 2000
/** Live-side props that stand for contents which are saved with the Set. */
const CONTENT_WORDS: ReadonlySet<string> = new Set(['_digest', '_pstate', '_blobsig'])
/** Objects whose coming or changing may free a place that another node waits for. */
const PLACED_TYPES: ReadonlySet<string> = new Set(['clip', 'device', 'take'])

export interface IntakeDeps extends Pick<Trackers, 'person' | 'holds' | 'echoes'> {
  newObjects: Pick<NewObjects, 'share'>
  edits: Pick<NodeEdits, 'share'>
  lateEdits: Pick<LateEdits, 'note' | 'noteRemoved'>
  launched: Pick<LaunchedCopies, 'keepCovered'>
  copies: Pick<Copies, 'complete'>
  /** Every focus that Live reports, before anything else of its batch. */
  heardFocus: (focus: LiveFocus) => void
  publishFocus: (focus: LiveFocus) => void
  /** Live's own Undo has just taken back what others did. */
  isOthersTaken: () => boolean
  /** The object is gone from Live. */
  forget: (liveId: string, docId: string) => void
}

interface Deleted {
  liveId: string
  docId: string
  live: LiveNode | undefined
  /**
   * A take has covered the clip, which a collaborator put or moved elsewhere meanwhile; or its track was
   * flattened, which the session can't follow.
   */
  stays: boolean
  /** The session had lost it already, and this Live was yet to follow. */
  isLate: boolean
  isBehind: boolean
}

interface Prior {
  was: LiveNode
  /** As the document would have them: converted once, as a rack's new chains ask for hundreds. */
  props?: Props
}

interface Take {
  since: number
  /** The clips that were on their way to its track as it began, by document id. */
  movedUnder: ReadonlySet<string>
}

type Upsert = BatchFacts & { up: LiveUpsert; recordedOver?: boolean; isBehind?: boolean }

export class Intake {
  private readonly scope: CaptureScope
  private readonly deps: IntakeDeps
  /** By document id: the nodes of the last batch as they were before it. */
  private readonly prior = new Map<string, Prior>()
  /** By document id: what clips and notes were before they left their take lane, or came back. */
  private readonly formerIds = new Map<string, string>()
  /** By Live id: the takes that began in this session. */
  private readonly takes = new Map<string, Take>()
  /** By document id: the clips, as Live had them, that went under a take and stayed in the session. */
  private readonly covered = new Map<string, LiveNode>()
  /** By Live id of a track: the clips into which Live was recording before the last batch. */
  private readonly running = new Map<string, LiveNode[]>()
  private readonly growth: TakeGrowth
  readonly early: EarlyClips

  constructor(scope: CaptureScope, deps: IntakeDeps) {
    this.scope = scope
    this.deps = deps
    const takesOn = (track: string): LiveNode[] => this.runningOn(track)
    this.growth = new TakeGrowth(scope.ctx.shadow, takesOn, scope.ctx.clock)
    this.early = new EarlyClips(scope, (live) => this.onLiveUpsert(live, live))
  }

  onLiveChanges(changes: LiveChanges): void {
    this.running.clear()
    this.applyAndShare(this.growth.hold(changes, (track) => this.mayShowTake(track)))
  }

  /** Running takes as they are now: an Undo takes all of them back, and a Live that has gone tells no more. */
  shareTakes(): void {
    this.running.clear()
    const upserts = this.growth.release()
    if (upserts.length > 0) this.applyAndShare({ upserts, deletes: [], orders: {} })
  }

  /**
   * Others have moved nothing meanwhile, and have all plug-ins of the track. For whoever lacks one, all of the part would be
   * rendered and uploaded at each step, as its player plays.
   */
  private mayShowTake(track: string): boolean {
    const { ctx, doc, reconcile } = this.scope
    if (reconcile.places?.().staysForTake) return false
    const needed = ctx.client.peers.flatMap(({ focus }) => focus?.render?.need ?? [])
    const devices = needed.flatMap((id) => doc.get(parseInnerId(id)?.rackId ?? id) ?? [])
    return devices.every(({ parent }) => parent !== ctx.ids.toDoc(track))
  }

  private applyAndShare(changes: LiveChanges): void {
    const { scope, deps } = this
    const { shadow, status } = scope.ctx
    deps.person.heardInput()
    if (changes.focus) deps.heardFocus(changes.focus)
    if (modifiesSet(changes)) status.changedAt = scope.ctx.clock.now()
    if (shadow.isOutdated) return

    // All that compares the batch with the mirror comes before the mirror moves.
    const deleted = changes.deletes.map((liveId) => this.identify(liveId))
    const upserts = this.compare(changes.upserts)
    const movedTracks = tracksMoved(shadow, changes)
    const places = scope.mayShare ? scope.reconcile.places?.() : undefined
    const moved = this.ownTime(changes.upserts, deleted)
    places?.beginReport(moved)
    const sounding = audioOutCame(shadow, changes.upserts)
    const made = [...this.early.all, ...upserts.filter(isNewClip).map(({ up }) => up)]
    const shown = scope.mayShare ? clipsAsShown(scope, changes, made) : []
    const touched = shadow.apply(changes)

    for (const { up, before } of upserts) {
      if (before && '_automated' in up.props) releaseAutomation(shadow, up, before)
    }
    // A MIDI track has sends and an audio output only once it has an instrument.
    for (const liveId of sounding) scope.giveBack(scope.ctx.ids.toDoc(liveId))
    if (!scope.ready) return
    const isOthers = !scope.viewer && changes.hist && deps.isOthersTaken()
    if (isOthers) this.loadAgain(touched, changes)
    if (scope.viewer || isOthers)
      return this.undo(touched.difference(echoesIn(changes, upserts)), deleted)

    deps.launched.keepCovered(made, upserts, deleted)
    const early = changes.isBegun ? [] : this.early.take()
    const reported = [
      ...early.map((up): Upsert => ({ ...OUTSIDE_A_BATCH, up })),
      ...upserts.filter(({ up, before }) => before || !changes.isBegun || !this.early.hold(up)),
    ]
    const gone = deleted.flatMap(({ live, isBehind }) =>
      live ? { up: live, before: live.props, isBehind } : [],
    )
    const pieces = piecesAsShown(scope, [...reported, ...gone], moved.time?.by)
    this.keepFlattened(upserts, deleted)
    const inPlace = this.keepRacks(upserts, deleted)
    const goneNodes = deleted.length > 0 ? this.forgetGone(touched) : []
    // The document deletes all that is inside: what Live has elsewhere must leave first.
    const waiting = new Set(deleted.filter(({ docId }) => survivorsOf(scope, docId).length > 0))
    const isReplaced = made.length > 0
    const unseen = new Map(shown.map((one) => [one.clip.id, takenBack(one, isReplaced)]))
    for (const one of deleted) if (!waiting.has(one)) this.shareDelete(one, unseen.get(one.docId))
    this.shareOvertaken(upserts)
    for (const upsert of inJudgingOrder(scope, reported))
      this.shareUpsert(upsert, pieces.get(upsert.up.id))
    repeatUnshown(scope, made, shown)
    const added = upserts.flatMap(({ up, before }) => (before ? [] : (shadow.get(up.id) ?? [])))
    // What Undo brings back is new in Live, and known here.
    const isBack = added.some(({ id }) => scope.ctx.ids.toDoc(id) !== id)
    if (!isBack) this.completeCopies(added)
    // Only now has a copy what this Live lacks of it.
    for (const live of added) {
      if (inPlace.has(live.id)) noteKept(scope, live)
      else if (!isBack && live.type === 'device' && !isFileRef(scope.nodeOf(live)?.props.preset))
        noteUnshared(scope, live, tookPlace(live, deleted))
    }
    scope.ctx.changedInMaking.clear()
    for (const one of waiting) {
      for (const live of survivorsOf(scope, one.docId)) this.sharePlace(live)
      this.shareDelete(one)
    }
    // A collaborator had moved these out of what was deleted, and Live was yet to follow.
    for (const id of goneNodes) if (scope.doc.has(id) && !scope.liveOf(id)) scope.giveBack(id)
    for (const { up, first } of upserts) {
      const node = first.readSign && scope.nodeOf(up)
      if (node) scope.giveBack(node.id)
    }
    this.shareOrders(changes)
    for (const id of places?.endReport(isBack) ?? []) scope.giveBack(id)
    if (changes.focus) deps.publishFocus(changes.focus)
    this.wake(upserts, deleted.length > 0, movedTracks)
  }

  private completeCopies(added: readonly LiveNode[]): void {
    for (const live of added) if (live.type === 'scene') copyAwaited(this.scope, live)
    this.deps.copies.complete(added)
  }

  /** One object: `live` is the mirror's node, `up` holds the props that changed. */
  onLiveUpsert(live: LiveNode, up: LiveNode, facts: BatchFacts = OUTSIDE_A_BATCH): void {
    if (live.type === 'lane') return
    if (live.type === 'clip' && 'take' in up.props && this.changedLane(live)) return
    const node = this.scope.nodeOf(live)
    if (node) this.deps.edits.share(node, live, up, facts)
    else {
      this.deps.lateEdits.note(live, up, facts)
      this.deps.newObjects.share(live)
    }
  }

  priorValue(docId: string, key: string): Json | undefined {
    const prior = this.prior.get(docId)
    if (!prior || !isNodeType(prior.was.type)) return undefined
    const { id: liveId, type, props } = prior.was
    return (prior.props ??= docProps(this.scope.ctx.ids, type, props, false, { liveId }))[key]
  }

  /** Whether Live was recording into the clip before the last batch. */
  wasRecording(docId: string): boolean {
    const was = this.prior.get(docId)?.was ?? this.scope.liveOf(docId)
    return was?.props._recording === true
  }

  /** Into which Arrangement clips of the track it was. */
  takesOn(track: string): string[] {
    const { ids } = this.scope.ctx
    return this.runningOn(ids.toLive(track)).map(({ id }) => ids.toDoc(id))
  }

  /** In the session a clip keeps its take lane: dragged out of it, or back by an undo, it is another clip. */
  private changedLane(clip: LiveNode): boolean {
    const { scope, formerIds } = this
    const { ids, shadow, submit } = scope.ctx
    const node = scope.nodeOf(clip)
    const lane = laneOf({ props: ids.props('clip', clip.props, 'toDoc') })
    if (!node || laneOf(node) === lane || !scope.hasParentOf(clip)) return false
    submit({ op: 'delete', id: node.id })
    const parts = [clip, ...shadow.children(clip.id)]
    for (const { id: liveId, type } of parts) {
      if (type === 'envelope') continue
      const id = ids.toDoc(liveId)
      // Back in its lane it is the clip that it was, which earlier steps to undo know.
      const other = formerIds.get(id) ?? deriveId(id, 'out-of-lane')
      formerIds.set(other, id)
      ids.bind(liveId, other)
    }
    for (const part of parts) this.deps.newObjects.share(part)
    return true
  }

  private identify(liveId: string): Deleted {
    const { ids, shadow } = this.scope.ctx
    const live = shadow.get(liveId)
    const docId = live ? this.scope.docIdOf(live) : ids.toDoc(liveId)
    const isLate = live?.type === 'clip' && this.scope.reconcile.deletedBySession(docId)
    const stays = this.isRecordedOver(docId, live)
    return { liveId, docId, live, stays, isLate, isBehind: this.isBehind(docId, live) }
  }

  private isBehind(docId: string, live: LiveNode | undefined): boolean {
    const { doc, reconcile } = this.scope
    if (live?.type !== 'clip') return false
    const isGone = reconcile.deletedBySession(docId) && !doc.has(takeLaneIds(docId).clip)
    return isGone || reconcile.isBehind?.(docId) === true
  }

  private isRecordedOver(docId: string, clip: LiveNode | undefined): boolean {
    const { shadow } = this.scope.ctx
    if (clip?.props.view !== 'arrangement' || clip.props._recording === true) return false
    const takes = this.runningOn(clip.parent!).filter((take) => this.hasReached(take, clip))
    if (takes.length === 0) return false
    if (isPlayedOn(this.scope.doc, docId, clip.props)) return true
    // It has another place beside the take in the session, and only waited for the take's end to go there.
    const by = this.shift(clip)
    if (takes.every((take) => Math.abs(this.shift(take) - by) > SAME_BEAT)) return true
    if (takes.some(({ id }) => this.takes.get(id)?.movedUnder.has(docId))) return true
    const inTrack = shadow.children(clip.parent!, 'clip').map(({ id }) => id)
    // Any other clip behind the take is the person's own, or what the take had cut off before the app came.
    return this.scope.fromSession(docId) && inTrack.indexOf(takes[0]!.id) < inTrack.indexOf(clip.id)
  }

  /** How far others have moved the clip, which this Live has yet to follow: its edges may only have been trimmed. */
  private shift(clip: LiveNode): number {
    const zeroOf = ({ props }: Pick<LiveNode, 'props'>): number =>
      Number(props.start) - Number(props.startMarker)
    const node = this.scope.nodeOf(clip)
    return node ? zeroOf(node) - zeroOf(clip) : 0
  }

  /** Undo of a take has Live bring back what that covered. This Live is about to get it from the session. */
  private isRestoredByUndo({ parent, props }: LiveNode): boolean {
    const { covered, scope } = this
    for (const docId of covered.keys())
      if (!scope.doc.has(docId) || scope.liveOf(docId)) covered.delete(docId)
    return covered
      .values()
      .some(
        (was) =>
          was.parent === parent &&
          ['start', 'length', 'take', '_path'].every((key) => was.props[key] === props[key]),
      )
  }

  /** Searched once for each batch, as that may delete thousands of clips. */
  private runningOn(track: string): LiveNode[] {
    const { running, scope } = this
    const known = running.get(track) ?? scope.ctx.shadow.children(track, 'clip').filter(isTake)
    running.set(track, known)
    return known
  }

  /** Elsewhere on the track the person may edit clips while recording. */
  private hasReached(take: LiveNode, clip: LiveNode): boolean {
    const { clock } = this.scope.ctx
    const { since = -Infinity } = this.takes.get(take.id) ?? {}
    const tempo = Number(this.scope.doc.get(SONG_ID)?.props.tempo)
    const [from, [start, end]] = [clipSpan(take)[0], clipSpan(clip)]
    // The song may have been faster until now.
    const to = from + (2 * tempo * (clock.monotonic() - since + TOLD_LATE_MS)) / 60_000
    return end > from && !(start > to)
  }

  private noteTake({ id, parent }: LiveUpsert): void {
    const { scope } = this
    const clips = scope.doc.children(scope.ctx.ids.toDoc(parent ?? ''), 'clip')
    const moving = clips.filter((clip) => {
      const live = scope.liveOf(clip.id)
      return live && (live.parent !== parent || live.props.start !== clip.props.start)
    })
    const movedUnder = new Set(moving.map((clip) => clip.id))
    this.takes.set(id, { since: scope.ctx.clock.monotonic(), movedUnder })
  }

  private compare(upserts: readonly LiveUpsert[]): Upsert[] {
    const inBuild = this.deps.echoes.beginBatch()
    this.prior.clear()
    return upserts.map((up) => {
      const known = this.scope.ctx.shadow.get(up.id)
      const was = known && { ...known, props: { ...known.props } }
      if (was) this.prior.set(this.scope.docIdOf(was), { was })
      const before = was?.props
      if (isTake(up) && before?._recording !== true) this.noteTake(up)
      const moved = was !== undefined && was.parent !== up.parent
      const isCut = 'length' in up.props && up.props.length !== before?.length
      const docId = this.scope.docIdOf(up)
      const recordedOver = 'length' in up.props && this.isRecordedOver(docId, was)
      const isBehind = isCut && !inBuild && this.isBehind(docId, was)
      return { up, before, first: firstSights(up, before), moved, inBuild, recordedOver, isBehind }
    })
  }

  private ownTime(upserts: readonly LiveUpsert[], deleted: readonly Deleted[]): OwnMoves {
    const { scope } = this
    return ownTime(
      upserts,
      this.early.all,
      deleted.flatMap(({ live, isLate }) => (live && !isLate ? live : [])),
      scope.ctx.shadow,
      (up) => scope.placeBefore(up, scope.ctx.shadow.get(up.id)?.props),
      // The person may have moved time before it came.
      ({ id, props }) =>
        props._recording === true ||
        scope.since(scope.ctx.clipsFromSession.get(scope.ctx.ids.toDoc(id))) < TOLD_MS,
    )
  }

  private undo(touched: ReadonlySet<string>, deleted: readonly Deleted[]): void {
    const { reconcile, ctx, doc } = this.scope
    let isByHand = false
    const takeBack = (docId: string, live?: LiveNode): void => {
      reconcile.dirty(docId, live)
      reconcile.dontPauseFor?.(docId)
      isByHand ||= this.deps.person.holds(docId)
    }
    for (const liveId of touched) {
      const { docId, live } = this.identify(liveId)
      takeBack(docId, live?.type === 'envelope' && !doc.has(docId) ? live : undefined)
    }
    for (const { docId } of deleted) takeBack(docId)
    if (isByHand && this.scope.viewer) ctx.notify(VIEWER_UNDONE)
    reconcile.soon(VIEWER_UNDO_MS)
  }

  /** Devices that are gone, or hold something else now, get the session's contents once more. */
  private loadAgain(touched: ReadonlySet<string>, { upserts }: LiveChanges): void {
    const { ctx, managers, doc } = this.scope
    const { plugins, presets, blobs, loops } = managers
    const gone = [...touched].filter((liveId) => !ctx.shadow.has(liveId))
    const unlike = upserts.filter(({ props }) => holdsContents(props)).map(({ id }) => id)
    for (const docId of [...gone, ...unlike].map((liveId) => ctx.ids.toDoc(liveId)))
      if (doc.get(docId)?.type === 'device')
        for (const manager of [plugins, presets, blobs, loops]) manager?.forget(docId)
  }

  /** Live names only the top of what it deleted; the mirror knew what was inside. Gives their nodes. */
  private forgetGone(touched: ReadonlySet<string>): string[] {
    const { ids, shadow } = this.scope.ctx
    const gone = [...touched].filter((liveId) => !shadow.has(liveId))
    for (const liveId of gone) this.forget(liveId)
    return gone.map((liveId) => ids.toDoc(liveId))
  }

  /** A collaborator's clip is on its way into a track that was flattened. */
  private keepFlattened(upserts: readonly Upsert[], deleted: readonly Deleted[]): void {
    const { scope } = this
    const kinds = upserts.flatMap(({ up, before }): DocOp[] => {
      const { kind = before?.kind } = up.props
      return up.type !== 'track' || !before || kind === undefined || kind === before.kind
        ? []
        : [{ op: 'set', id: scope.docIdOf(up), props: { kind } }]
    })
    const deletes = deleted.map(({ docId }): DocOp => ({ op: 'delete', id: docId }))
    const keeping = tracksKeepingKind(scope.doc, [...kinds, ...deletes])
    for (const one of deleted) one.stays ||= keeping.has(scope.doc.get(one.docId)?.parent ?? '')
  }

  /**
   * Without the helper nobody gets what is in a new rack. Where it takes another's place, as the next preset does, the
   * others keep what they have in theirs. Gives the Live ids of such racks.
   */
  private keepRacks(upserts: readonly Upsert[], deleted: readonly Deleted[]): ReadonlySet<string> {
    const { ctx, doc } = this.scope
    const inPlace = new Set<string>()
    if (!isWithoutHelper(ctx.bridge.welcome)) return inPlace
    const isDevice = (one: LiveNode | undefined): boolean => one?.type === 'device'
    const gone = deleted.filter(({ live }) => isDevice(live))
    const made = upserts.filter(({ up, before }) => !before && isDevice(up))
    for (const [parent, [one, another]] of Map.groupBy(gone, ({ live }) => live!.parent)) {
      // Whoever groups or ungroups devices has more of them.
      const [other, more] = made.filter(({ up }) => up.parent === parent)
      const { className } = one!.live!.props
      if (!other || another || more || other.up.props.className !== className) continue
      if (CONTENT_DEVICES.get(className)?.holds !== 'chains' || !doc.has(one!.docId)) continue
      ctx.ids.bind(other.up.id, one!.docId)
      inPlace.add(other.up.id)
    }
    return inPlace
  }

  /** `unseen`: takes back what others have done to it and its person hasn't seen. */
  private shareDelete(
    { liveId, docId, live, stays, isLate, isBehind }: Deleted,
    unseen: readonly DocOp[] = [],
  ): void {
    const { ctx, managers, doc } = this.scope
    // A node that a reload paired with a new object outlives the object whose id it bears.
    const isTheNode = live?.type === 'envelope' || ctx.ids.toLive(docId) === liveId
    const node = doc.get(docId)
    if (isTheNode && node && !stays) {
      if (isBehind) placeAsShown(this.scope, node, { before: live!.props })
      for (const op of [...unseen, { op: 'delete', id: docId } as const]) ctx.submit(op)
    } else if (isLate) ctx.client.submitLate({ op: 'delete', id: docId })
    else if (live) this.deps.lateEdits.noteRemoved(live)
    // After the delete, of which an Undo must know whether Live had all that the session has in the device.
    if (isTheNode && live?.type === 'device') {
      managers.presets.forget(docId)
      managers.plugins.forget(docId)
    }
    ctx.ids.forgetLive(liveId)
    if (!stays) return
    if (live?.type === 'clip') this.covered.set(docId, live)
    this.scope.giveBack(docId)
  }

  /** A collaborator moved the object into what the person has deleted: it stays where Live has it. */
  private sharePlace(live: LiveNode): void {
    // The move there may still have waited for the person's pause.
    this.scope.ctx.pauseWaits.delete(this.scope.docIdOf(live))
    const place = Object.entries(live.props).filter(([key]) => key === 'scene' || key === 'start')
    const up = { ...live, props: Object.fromEntries(place) }
    this.shareUpsert({ ...OUTSIDE_A_BATCH, up, moved: true })
  }

  private forget(liveId: string): void {
    const { ids, localOnly, unpaired } = this.scope.ctx
    this.deps.forget(liveId, ids.toDoc(liveId))
    this.takes.delete(liveId)
    localOnly.delete(liveId)
    unpaired.delete(liveId)
  }

  /**
   * A collaborator put a clip's edge where the person now puts it, and this Live had yet to follow. That says nothing
   * new, but the rest of the person's gesture, such as a piece that they cut off, may stand in the session already.
   */
  private shareOvertaken(upserts: readonly Upsert[]): void {
    for (const { up, before } of upserts) {
      const node = up.type === 'clip' && before && this.scope.nodeOf(up)
      if (!node) continue
      const same = ['start', 'length'].filter((key) => {
        const value = up.props[key]
        return value !== undefined && value !== before[key] && value === node.props[key]
      })
      const props = Object.fromEntries(same.map((key) => [key, up.props[key]!]))
      if (same.length > 0) this.scope.ctx.client.submitLate({ op: 'set', id: node.id, props })
    }
  }

  /** The mirror holds the whole batch and Live won't repeat it: one failure must not lose the rest. */
  private shareUpsert(upsert: Upsert, piece?: Props): void {
    const { scope } = this
    const live = scope.ctx.shadow.get(upsert.up.id)
    if (!live) return
    if (upsert.recordedOver) return this.scope.giveBack(this.scope.docIdOf(live))
    if (!upsert.before && this.isRestoredByUndo(live)) {
      scope.reconcile.dirty(scope.docIdOf(live), live)
      return scope.reconcile.soon()
    }
    try {
      const { up, isBehind, before } = upsert
      const node = isBehind && scope.nodeOf(live)
      const place =
        piece ?? (node && placeAsShown(scope, node, { before: before!, after: live.props }))
      if (!place) return this.onLiveUpsert(live, up, upsert)
      const others = Object.entries(up.props).filter(([key]) => !(key in place))
      this.onLiveUpsert(live, { ...up, props: Object.fromEntries(others) }, upsert)
      scope.set(scope.docIdOf(live), place)
      scope.giveBack(scope.docIdOf(live))
    } catch (error) {
      const node = scope.docIdOf(live)
      const fields = { node, type: live.type, error: String(error) }
      scope.ctx.log.error('could not share what changed in an object of Live', fields)
      // Planning a node that the document lacks would remove the person's new object.
      if (scope.doc.has(node)) scope.reconcile.dirty(node)
    }
  }

  private shareOrders({ orders }: LiveChanges): void {
    for (const list of Object.values(orders)) syncOrder(this.scope, list)
    const { scenes, tracks, returns } = orders
    if (scenes || tracks || returns) this.deps.holds.askNotTakenAgain()
    if (returns) this.deps.holds.completeTracks()
    if (scenes || tracks) this.scope.reconcile.wakeLast?.()
  }

  private wake(upserts: readonly Upsert[], anyDeleted: boolean, movedTracks: boolean): void {
    const { reconcile } = this.scope
    const added = (type: string): string[] =>
      upserts.filter(({ up, before }) => up.type === type && !before).map(({ up }) => up.id)
    const leftSlot = ({ up, before, moved }: Upsert): boolean =>
      up.type === 'clip' && before !== undefined && (moved || 'scene' in up.props)
    // A new scene has a free slot on every track.
    const anyFreed = anyDeleted || added('scene').length > 0 || upserts.some(leftSlot)
    if (anyFreed || upserts.some(({ up }) => PLACED_TYPES.has(up.type))) {
      reconcile.wakeKinds?.(anyFreed)
    }
    if (movedTracks) reconcile.wakeRoutes?.()
    if (added('groove').length > 0) reconcile.wakeGrooves?.()
    const devices = added('device')
    if (devices.length > 0) reconcile.wakeEnvelopes?.(devices)
  }
}

/** Live records into it in the Arrangement. */
const isTake = ({ props }: Pick<LiveNode, 'props'>): boolean =>
  props._recording === true && props.view === 'arrangement'

/**
 * Whether the person has grouped devices into the rack, or picked it in Hot-Swap mode in place of one. As a rack is
 * ungrouped, those that were in it come anew, too.
 */
const tookPlace = ({ parent, props }: LiveNode, deleted: readonly Deleted[]): boolean =>
  isRackClass(props.className) &&
  deleted.some(
    ({ live }) =>
      live?.type === 'device' && live.parent === parent && !isRackClass(live.props.className),
  )

const isNewClip = ({ up, before }: Pick<Upsert, 'up' | 'before'>): boolean =>
  up.type === 'clip' && !before

/** The clips and devices that the document has in this track or scene, and that Live still has. */
function survivorsOf(scope: CaptureScope, docId: string): LiveNode[] {
  const { doc } = scope
  const inside =
    doc.get(docId)?.type === 'scene'
      ? doc.children(SONG_ID, 'track').flatMap(({ id }) => doc.sessionClipAt(id, docId) ?? [])
      : [...doc.children(docId, 'clip'), ...doc.children(docId, 'device')]
  return inside.flatMap(({ id }) => scope.liveOf(id) ?? [])
}

const holdsContents = (props: Props): boolean =>
  Object.keys(props).some((key) => CONTENT_WORDS.has(key))

const modifiesSet = ({ deletes, orders, upserts }: LiveChanges): boolean =>
  deletes.length > 0 ||
  Object.keys(orders).length > 0 ||
  upserts.some(
    (up) =>
      up.new || Object.keys(up.props).some((key) => !key.startsWith('_') || CONTENT_WORDS.has(key)),
  )

/** Live doesn't say where automation left a key, so the mirror's old value of it must not count. */
function releaseAutomation(shadow: Shadow, up: LiveNode, before: Props): void {
  const still = listOf(up.props._automated)
  for (const key of listOf(before._automated)) {
    if (typeof key === 'string' && !still.includes(key) && !(key in up.props))
      shadow.forgetProp(up.id, key)
  }
}

/** Live ids that a batch only repeats. Planning them would write again what Live can't take, without end. */
function echoesIn({ orders, deletes }: LiveChanges, upserts: readonly Upsert[]): Set<string> {
  if (deletes.length > 0 || Object.keys(orders).length > 0) return new Set()
  const repeats = ({ up, before, moved }: Upsert): boolean =>
    before !== undefined &&
    !moved &&
    Object.entries(up.props).every(([key, value]) => valuesEqual(value, before[key] ?? null))
  return new Set(upserts.filter(repeats).map(({ up }) => up.id))
}
