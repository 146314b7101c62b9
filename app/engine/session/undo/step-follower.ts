// Keeps the person's steps true as others rearrange the song: they go on to mean the same objects and places.
import {
  cutClips,
  isArrangementClip,
  movedLanes,
  nearlyEqual,
  valuesEqual,
  zeroOf,
} from '@vantoro/core'
import type { Clock, Cut, DocChange, DocNode, DocOp, SyncChange, SyncClient } from '@vantoro/core'
import { changedTime, changedTimes, movedAsOne } from '../../context/index.ts'
import type { ChangedTime } from '../../context/index.ts'
import { idOfChange, isDoneBy } from './changes.ts'
import { followCut } from './cut-clips.ts'
import { noteCuts } from './cut-ends.ts'
import { followKeys, followLanes, movedKeys } from './moved-keys.ts'
import {
  drawnIn,
  followDrawn,
  followPlaced,
  followTime,
  placeKey,
  placesClip,
} from './moved-time.ts'
import type { Splice } from './moved-time.ts'
import { forgetRefused, isDrawnBy, isForgotten } from './refused-steps.ts'
import type { UndoScope } from './scope.ts'
import { append } from './step-lists.ts'
import type { HistoryStep, StepChange, StepLists } from './step-lists.ts'
import { TheirTime } from './their-time.ts'

/** Until it is looked up which steps others' drawing concerns, which takes a while in large Sets. */
const MOST_DRAWN = 1000
/** Until the app has sent again what others kept it from. */
const AGAIN_MS = 50
/** Until what others drew without having heard of moved time has followed it. */
const DRAWN_FOLLOWS_MS = 1000

/** Whether several clips have moved while others were deleted or cut. */
const replacesClips = (changes: readonly DocChange[]): boolean =>
  changes.filter(placesClip).length > 1 &&
  changes.some((change) =>
    change.kind === 'set'
      ? change.key === 'length'
      : change.kind === 'delete' && isArrangementClip(change.node),
  )

const isSameChange = (one: DocChange, other: DocChange): boolean =>
  one.kind === 'set' && other.kind === 'set'
    ? one.key === other.key && valuesEqual(one.value, other.value)
    : one.kind === other.kind

/** What others did to clips in time. */
interface Arranged {
  time: ChangedTime | null
  cuts: Cut[]
  /** What they put somewhere else by itself. */
  placed: DocNode[]
}

export class StepFollower {
  private readonly client: SyncClient
  private readonly clock: Clock
  private readonly reconciler: UndoScope['workers']['reconciler']
  private readonly lists: StepLists
  private readonly theirTime: TheirTime
  /** What others have drawn, until the steps know. */
  private drawn: Splice[] = []
  private drawnAt = -Infinity
  /** What they have put somewhere since the person moved time, until the steps know of that. */
  private readonly placedLately = new Set<string>()
  /** By lane: the step that had moved it with time, until the app has moved it again. */
  private readonly movedAgain = new Map<string, { step: HistoryStep; until: number }>()

  constructor({ ctx, workers, lists }: UndoScope) {
    this.client = ctx.client
    this.clock = ctx.clock
    this.reconciler = workers.reconciler
    this.lists = lists
    this.theirTime = new TheirTime(ctx.clock)
  }

  /** How long what others drew may still take to follow time that the step has moved. */
  drawnFollowsIn({ changes }: HistoryStep): number {
    const hasDrawn =
      changes.some(({ isOthers }) => isOthers) ||
      (this.drawn.length > 0 && movedAsOne(changes, this.client.doc) !== null)
    return hasDrawn ? this.drawnAt + DRAWN_FOLLOWS_MS - this.clock.monotonic() : 0
  }

  clear(): void {
    this.drawn.length = 0
    this.placedLately.clear()
  }

  follow(event: SyncChange): void {
    if (event.origin !== 'local' || !event.isShown) this.followRacks(event)
    if (event.origin === 'remote') {
      this.noteSame(event.committed)
      this.followArranging(event.committed)
    }
    if (event.origin === 'resync' && event.missed) this.followArranging(event.changes)
    // Also what the app itself moves after time that others moved at once.
    if (event.origin === 'remote') this.noteDrawn(this.withoutOwn(event.changes))
    else if (event.origin === 'local' && (event.kind === 'decision' || this.isForClip)) {
      this.takeCuts(event.changes)
      this.followMovedOn(event.changes)
      this.noteDrawn(event.changes.filter((change) => !this.isOwnMove(change)))
    }
  }

  /** Where the person did it, as the session has the song by then. */
  followTheirTime(change: StepChange): StepChange {
    return this.theirTime.follow(change)
  }

  /** Unless what may be moved time still waits for its step. */
  followDrawing(since: readonly DocChange[] = []): void {
    if (this.lists.live?.awaitsMoves) return
    const { client, lists } = this
    const placed = [...this.placedLately].flatMap((id) => client.doc.get(id) ?? [])
    const drawn = this.drawn.splice(0)
    this.placedLately.clear()
    for (const steps of [lists.undo, lists.redo]) {
      if (placed.length > 0) followPlaced(steps, placed, client.doc)
      if (drawn.length > 0) followDrawn(steps, drawn, since, client.doc)
    }
  }

  /** True when a step may have changed. */
  forgetRefused(busy: readonly DocOp[]): boolean {
    if (!busy.some(isForgotten)) return false
    const { client, lists } = this
    this.lists.live?.placeAll()
    const until = this.clock.monotonic() + AGAIN_MS
    for (const [lane, step] of forgetRefused(lists, busy, client.doc))
      this.movedAgain.set(lane, { step, until })
    return true
  }

  /** What others have done first is theirs, though the person's own is on its way: Undo leaves it. */
  private noteSame(committed: readonly DocChange[]): void {
    const ids = new Set(committed.map(idOfChange))
    const own = this.client.unconfirmedEdits().filter(({ id }) => ids.has(id))
    const edits = Map.groupBy(own, ({ id }) => id)
    const isSame = (change: DocChange): boolean =>
      change.kind !== 'create' &&
      edits.get(idOfChange(change))?.some((op) => isDoneBy(op, change)) === true
    const same = edits.size > 0 ? committed.filter(isSame) : []
    if (same.length === 0) return
    this.lists.live?.placeAll()
    const theirs = Map.groupBy(same, idOfChange)
    const isTheirs = (change: StepChange): boolean =>
      theirs.get(idOfChange(change))?.some((one) => isSameChange(one, change)) === true
    const step = this.lists.undo.findLast(({ changes }) => changes.some(isTheirs))
    if (step)
      step.changes = step.changes.map((change) =>
        isTheirs(change) ? { ...change, isTheirs: true } : change,
      )
  }

  /** Whether the app does at this instant what belongs to an earlier step. */
  get isForClip(): boolean {
    return this.reconciler.cutsFor !== null
  }

  /** They belong to the step that made or deleted the clip. */
  private takeCuts(changes: readonly DocChange[]): void {
    const clip = this.reconciler.cutsFor
    if (clip === null) return
    this.lists.live?.placeAll()
    const step = this.lists.undo.findLast((one) =>
      one.changes.some((change) => 'node' in change && change.node.id === clip),
    )
    const cuts = changes.map((change): StepChange => ({ ...change, isUnshown: true }))
    if (step) append(step, cuts, step.last)
  }

  /** Others had put it there without having heard of the person's time, and the app has moved it on. */
  private followMovedOn(changes: readonly DocChange[]): void {
    const { client, lists } = this
    const moved = changes.flatMap((change) => {
      const node = change.kind === 'set' && client.doc.get(change.id)
      return node && change.key === placeKey(node) ? node : []
    })
    for (const steps of [lists.undo, lists.redo]) {
      const placed = moved.filter(({ id }) => steps.some(({ later }) => later?.has(id)))
      if (placed.length > 0) followPlaced(steps, placed, client.doc)
    }
  }

  private followRacks(event: SyncChange): void {
    const moved = movedKeys(event, this.client)
    const lanes = event.origin === 'remote' ? movedLanes(event.changes) : new Map<string, never>()
    if (moved.size + lanes.size === 0) return
    this.lists.live?.placeAll()
    for (const step of [...this.lists.undo, ...this.lists.redo]) {
      followKeys(step, moved)
      followLanes(step, lanes)
    }
  }

  /** What others have done while the step was taken back, which the session has refused. */
  followLate(step: HistoryStep, committed: readonly DocChange[]): void {
    this.followIn([[step]], committed, this.arrangedBy(committed))
  }

  /** What others do to clips in time: earlier steps go on to mean the same place in the song. */
  private followArranging(committed: readonly DocChange[]): void {
    const { client, lists } = this
    const arranged = this.arrangedBy(committed)
    const { time, cuts, placed } = arranged
    if (time || cuts.length > 0) {
      this.lists.live?.placeAll()
      this.followDrawing(committed)
    } else this.lists.live?.placeOverdue()
    if (time) this.theirTime.note(time, client.doc)
    this.theirTime.noteLanes(committed)
    if (this.lists.live?.awaitsMoves)
      for (const { id } of placed.splice(0)) this.placedLately.add(id)
    this.followIn([lists.undo, lists.redo], committed, arranged)
  }

  private arrangedBy(committed: readonly DocChange[]): Arranged {
    const { doc, confirmedDoc } = this.client
    const time =
      changedTime(committed, confirmedDoc) ??
      (replacesClips(committed) ? changedTimes(committed, confirmedDoc) : null)
    const cuts = cutClips(committed, confirmedDoc)
    // A take that has followed time comes in parts, of which one may lie in place again.
    const apart = new Set(
      cuts.flatMap(({ clip, piece }) => (nearlyEqual(zeroOf(clip), zeroOf(piece)) ? [] : clip.id)),
    )
    const pieces = cuts.flatMap(({ clip, piece }) => (apart.has(clip.id) ? [] : piece.id))
    const followed = new Set([...(time?.ids ?? []), ...pieces])
    const placed = committed.flatMap((change) => {
      const id = idOfChange(change)
      const node = followed.has(id) ? undefined : doc.get(id)
      const key = placeKey(node)
      // Locators go along with time.
      const isPlaced = change.kind === 'set' && change.key === key && !(time && key === 'time')
      // A take's first part counts as new: whoever had moved time lacked the take.
      const isNew = change.kind === 'create' || (!time && apart.has(id))
      return node && key && (isPlaced || isNew) ? node : []
    })
    return { time, cuts, placed }
  }

  private followIn(
    lists: readonly HistoryStep[][],
    committed: readonly DocChange[],
    { time, cuts, placed }: Arranged,
  ): void {
    const { client } = this
    const { doc, confirmedDoc } = client
    const edits = cuts.length > 0 ? client.unconfirmedEdits() : []
    const isUnconfirmed = (id: string, key: string): boolean =>
      edits.some((op) => op.op === 'set' && op.id === id && key in op.props)
    for (const steps of lists) {
      noteCuts(steps, committed, doc)
      if (time) followTime(steps, time, committed, doc)
      for (const cut of cuts) followCut(steps, cut, confirmedDoc, isUnconfirmed)
      if (placed.length > 0) followPlaced(steps, placed, doc)
    }
  }

  /** The app moves automation once more with the person's time, after the session had refused it. */
  private isOwnMove(change: DocChange): boolean {
    const again = change.kind === 'splice' && this.movedAgain.get(change.id)
    if (!again || again.until < this.clock.monotonic()) return false
    // What others had drawn there by then moves along.
    const moved = new Set(change.removed.map(String))
    const { before = [], others = [] } = Object.groupBy(this.drawn, ({ id, points }) =>
      id === change.id && points.some((point) => moved.has(String(point))) ? 'before' : 'others',
    )
    this.drawn = others
    for (const steps of [this.lists.undo, this.lists.redo]) {
      const at = steps.indexOf(again.step)
      followDrawn(at < 0 ? steps : steps.slice(0, at), before, [], this.client.doc)
    }
    // Live's own Undo would bring the lane back without what others had just drawn.
    const move: StepChange = { ...change, isUnshown: true }
    append(again.step, [move], again.step.last)
    return true
  }

  /** What the session is yet to answer comes again after each change of others'. */
  private withoutOwn(changes: readonly DocChange[]): readonly DocChange[] {
    if (!changes.some(({ kind }) => kind === 'splice')) return changes
    const edits = this.client.unconfirmedEdits().filter(({ op }) => op === 'splice')
    return changes.filter((change) => change.kind !== 'splice' || !isDrawnBy(change, edits))
  }

  private noteDrawn(changes: readonly DocChange[]): void {
    if (!this.lists.isOn) return
    const drawn = drawnIn(changes, this.clock.monotonic(), this.client.doc)
    if (drawn.length === 0) return
    this.drawnAt = this.clock.monotonic()
    for (const splice of drawn) if (!this.theirTime.hasMoved(splice)) this.drawn.push(splice)
    if (this.drawn.length > MOST_DRAWN) this.followDrawing()
  }
}
