// Undo and redo of the person's own changes only: in a shared Set, Live's Undo would take back whoever
// came last. A step goes back through Live when that is safe, else by inverse operations.
import {
  Emitter,
  TimerScope,
  capitalize,
  chainPlaceOf,
  diffDocs,
  hasPoints,
  messageOf,
  noopLogger,
  pause,
  pointsOf,
  pointsWithin,
  targetOwner,
  valuesEqual,
} from '@vantoro/core'
import type {
  ApplyResult,
  Cancel,
  Clock,
  CreateOp,
  DocChange,
  DocNode,
  DocOp,
  Json,
  Logger,
  NodeType,
  Point,
  SyncChange,
  SyncClient,
} from '@vantoro/core'
import { samePoints, sameValue } from '../../context/index.ts'
import type { ChainsClient, InStep } from '../../context/index.ts'
import type { UndoHist, UndoneStep } from '../../live/index.ts'
import { ownPoints } from '../../sets/index.ts'
import { besideLocators, coversClips, moveAside } from './covered-clips.ts'
import { joinParts } from './cut-ends.ts'
import { LackedObjects } from './lacked-objects.ts'
import { LateWork } from './late-work.ts'
import { LiveAlignment, isAutomation } from './live-alignment.ts'
import type { Unplaced } from './live-alignment.ts'
import { editDeleted, placesClip, withDrawn } from './moved-time.ts'
import type { Splice } from './moved-time.ts'
import { idOfChange, isFirstFile, isReading, planInverse } from './plan-inverse.ts'
import type { InversePlan } from './plan-inverse.ts'
import { recordedOver } from './recorded-over.ts'
import type { TakesBegun } from './recorded-over.ts'
import { RefusedUndos } from './refused-undos.ts'
import type { TakenBack } from './refused-undos.ts'
import { StepFollower } from './step-follower.ts'
import { StepLists, append, describe, freshLabel } from './step-lists.ts'
import type { HistoryStep, StepChange, Which } from './step-lists.ts'
import { followTrimmed } from './trimmed-clips.ts'

const DEFAULT_QUIET_MS = 700
const DEFAULT_MAX_STEPS = 200
const DEFAULT_MAX_CHANGES = 100_000
const MISSED_REPORTS = 3
/** Until what is inside a rack has been read, after Live told of the step. */
const LONGEST_SHARE_MS = 5000
const SHARE_LOOK_MS = 100
/** Until others' edit of a clip no longer keeps the person from theirs. */
const AGAIN_MS = 400

/** What Live itself writes of a clip into which it records. */
const RECORDED_KEYS: ReadonlySet<string> = new Set(['length', 'loopEnd', 'endMarker', 'warps'])

/** What may hold files that the session gets later. */
const HOLDS_FILES: ReadonlySet<NodeType> = new Set(['track', 'return', 'device'])

const OFF = 'Undo of your own changes is off.'
const NOT_NOW = "Vantoro can't take that back just now."
const ASIDE = ' What would lie over other clips by now is in a take lane.'
const WAYS = {
  undo: {
    other: 'redo',
    done: 'Undid',
    nothing: 'There is nothing of yours to undo.',
    unreachable:
      "can't be taken back: Vantoro doesn't share it, and Live's own Undo would take a collaborator's change first.",
  },
  redo: {
    other: 'undo',
    done: 'Redid',
    nothing: 'There is nothing to redo.',
    unreachable: "can't be made again: Live's own Redo can't reach it any more.",
  },
} as const

type UndoClient = ChainsClient &
  Pick<SyncClient, 'holdsTouchedBy' | 'isMerging' | 'on' | 'submitLate' | 'unconfirmedEdits'>

export interface UndoOptions {
  /** Applies operations as the person's edits; the client emits their changes during the call. */
  apply(ops: DocOp[]): ApplyResult[]
  /** Shares what Live has done itself, as the person's edits. */
  share?(ops: DocOp[]): void
  enabled?: boolean
  /** Has Live undo or redo its own step with this serial. Ends once Live has told what that changed. */
  passThrough?(which: Which, serial: number): Promise<UndoneStep>
  /** Ends once Live has told all that the person did so far; false when it doesn't answer. */
  heardAll?(): Promise<boolean>
  /** Whether something that the person did is still to reach the session: of `made`, or anything if that is empty. */
  isSharing?(made: readonly string[]): boolean
  /** Whether any of the nodes still has to be written into Live. */
  awaitsLive?(ids: string[]): boolean
  /** Live didn't have all that the session had in this device. */
  holdsLess?(device: DocNode): boolean
  /** The key's value in Live before the person's latest change. */
  priorValue?(id: string, key: string): Json | undefined
  /** The lane's points in Live before that. */
  pointsBefore?(id: string): Point[] | undefined
  /** The layout of the rack's contents in the session. */
  rackLayout?(id: string): string | undefined
  /** By change: as if it had been made now, where others have changed other chains of the rack since. */
  besideOthers?(changes: readonly StepChange[]): Promise<ReadonlyMap<StepChange, StepChange>>
  /** Whether Live was recording into the clip before that. */
  wasRecording?(id: string): boolean
  /** The clip that the person has made or deleted, for which the app cuts or deletes others at this instant. */
  cutsFor?(): string | null
  quietMs?: number
  maxSteps?: number
  maxChanges?: number
  clock: Clock
  logger?: Logger
}

export interface UndoState {
  enabled: boolean
  canUndo: boolean
  canRedo: boolean
  undoLabel?: string
  redoLabel?: string
  /** What a step that carries Live's own name changed. */
  undoDetail?: string
  redoDetail?: string
  liveSteps?: true
}

export interface UndoResult {
  done: boolean
  message: string
  /** Changes of others that were left alone. */
  kept: number
  label?: string
  /** Live's own Undo or Redo did it. */
  live?: true
}

const notDone = (message: string, kept = 0): UndoResult => ({ done: false, message, kept })

const isGone = (code: string): boolean => code === 'parent_missing' || code === 'missing'

/** Somebody else deleted what the operation names, such as the scene that a clip was in. */
const lacksPlace = (result: ApplyResult): boolean =>
  result.status === 'noop' || (result.status === 'dropped' && isGone(result.code))

/** What the person took out of a lane. */
function removedBy(change: DocChange): Pick<Splice, 'id' | 'from' | 'to' | 'removed'> | null {
  if (change.kind === 'splice') return change
  if (change.kind !== 'delete' || !hasPoints(change.node.type)) return null
  return { id: change.node.id, from: -Infinity, to: Infinity, removed: pointsOf(change.node) }
}

const stepOf = (steps: readonly HistoryStep[], serial: number): HistoryStep | undefined =>
  steps.find((step) => step.serial === serial)

function leftAlone(kept: number): string {
  if (kept === 0) return ''
  return kept === 1
    ? ' (1 change that somebody else made since was left alone)'
    : ` (${kept} changes that somebody else made since were left alone)`
}

/** `state`: there is another one. It is described once it is shown: a step may grow by thousands of edits before. */
export class UndoHistory extends Emitter<{ state: [] }> {
  private readonly subscriptions: Cancel[]
  private readonly client: UndoClient
  private readonly options: UndoOptions
  private readonly log: Logger
  private readonly quietMs: number
  private readonly lists: StepLists
  private readonly late = new LateWork()
  /** What the person did in something that a collaborator had just deleted. */
  private readonly refused = new LateWork()
  private readonly lacked = new LackedObjects()
  private readonly refusedUndos = new RefusedUndos()
  private readonly retries: TimerScope
  private readonly follower: StepFollower
  private isOn: boolean
  private live: LiveAlignment | null = null
  /** The step that an undo makes gathers what that changes: by operations, or through Live. */
  private gathering: HistoryStep | null = null
  /** The same one, once Live tells of steps that the person has made before it came to that undo. */
  private overtaken: HistoryStep | null = null
  /** The end of the last Undo or Redo: the next one is planned against what that has changed. */
  private turn: Promise<unknown> = Promise.resolve()
  /** What Live told together with what is being shared at this instant. */
  private told: Unplaced | null = null
  /** What Live's own Undo or Redo brings back, until the person does something else. */
  private broughtBack: readonly CreateOp[] = []
  /** Those of which this Live had only a part. */
  private backInPart: ReadonlySet<string> = new Set()

  constructor(client: UndoClient, options: UndoOptions) {
    super()
    const { maxSteps = DEFAULT_MAX_STEPS, maxChanges = DEFAULT_MAX_CHANGES } = options
    this.client = client
    this.options = options
    this.log = options.logger ?? noopLogger
    this.quietMs = options.quietMs ?? DEFAULT_QUIET_MS
    this.lists = new StepLists(maxSteps, maxChanges)
    this.isOn = options.enabled ?? true
    this.retries = new TimerScope(options.clock)
    this.follower = new StepFollower({
      client,
      lists: this.lists,
      live: () => this.live,
      isOn: () => this.isOn,
      cutsFor: () => options.cutsFor?.() ?? null,
      now: () => this.now,
    })
    this.subscriptions = [
      client.on('change', (change) => this.record(change)),
      client.on('batch', ({ ops }, own) => {
        if (own) this.refusedUndos.answered(ops)
        else this.takeOthers(ops)
      }),
      client.on('dropped', ({ dropped, ops }) => {
        const late = dropped.flatMap(({ i, code }) => (isGone(code) && ops[i]) || [])
        // Offline work that finds no place is a conflict.
        if (!client.isMerging) this.refused.note(late, client.doc)
        const busy = dropped.flatMap(({ i, code }) => (code === 'busy' && ops[i]) || [])
        const undone = this.refusedUndos.answered(busy)
        if (this.follower.forgetRefused(busy)) this.publish()
        // One that the session has taken in part stays as it is, and can be redone.
        const isRefused = ({ made }: TakenBack): boolean =>
          this.inverseOf(made).ops.every(({ op }) => op === 'splice')
        for (const one of undone) if (isRefused(one)) this.takeBackLater(one)
      }),
    ]
  }

  stop(): void {
    this.retries.stop()
    for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe()
  }

  get enabled(): boolean {
    return this.isOn
  }

  setEnabled(on: boolean): void {
    if (on === this.isOn) return
    this.isOn = on
    if (on) this.publish()
    else this.clear()
  }

  clear(): void {
    this.lists.clear()
    this.follower.clear()
    this.gathering = null
    this.broughtBack = []
    this.lacked.clear()
    this.refusedUndos.clear()
    this.live?.clear()
    this.publish()
  }

  state(): UndoState {
    const [undo, redo] = [this.lists.undo.at(-1), this.lists.redo.at(-1)]
    const [undoDetail, redoDetail] = [undo, redo].map(
      (step) => step?.text && describe(step, this.client.doc),
    )
    return {
      enabled: this.isOn,
      canUndo: undo !== undefined,
      canRedo: redo !== undefined,
      ...(undo && { undoLabel: this.cachedLabel(undo) }),
      ...(redo && { redoLabel: this.cachedLabel(redo) }),
      ...(undoDetail && { undoDetail }),
      ...(redoDetail && { redoDetail }),
      ...(this.live && { liveSteps: true }),
    }
  }

  /** A report of Live's undo history. It comes before the changes of its batch. */
  hist(report: UndoHist): void {
    if (!this.isOn) return
    const began = this.live === null
    const { lists } = this
    const before = this.live?.report
    this.live ??= new LiveAlignment(report, { lists, now: () => this.now })
    if (this.live.take(report) || began) this.trimAndPublish()
    if (report.steps.some(({ kind }) => kind === 'person' || kind === 'unknown')) {
      this.broughtBack = []
      this.overtaken = this.gathering
    }
    const taken =
      (report.redo !== before?.redo && stepOf(lists.undo, report.redo)) ||
      (report.top !== before?.top && stepOf(lists.redo, report.top))
    if (taken) this.takenBackByLive(taken)
  }

  /** Its changes come after this. What they put back into its order gets its old key, as earlier steps know it. */
  private takenBackByLive({ changes }: HistoryStep): void {
    const { ops } = planInverse(changes, this.client.doc)
    this.broughtBack = ops.filter((op) => op.op === 'create')
    this.backInPart = new Set(
      changes.flatMap((one) => (one.kind === 'delete' && one.isUnshown ? one.node.id : [])),
    )
    // Just after a sound was loaded, automation that Live lacks is taken for lost with that, and written again. What the
    // step had drawn is to go.
    const isDrawn = ({ id }: DocOp): boolean =>
      hasPoints(this.client.doc.get(id)!.type) &&
      changes.find((change) => idOfChange(change) === id)?.kind === 'create'
    const shared = ops.filter((op) =>
      op.op === 'move' ? op.order !== null : op.op === 'delete' && isDrawn(op),
    )
    if (shared.length > 0) this.options.share?.(shared)
  }

  /** The nodes whose objects Live is bringing back, under new ids. */
  returning(): CreateOp[] {
    return this.broughtBack.filter(({ id }) => !this.client.doc.has(id))
  }

  noteLacked(ids: readonly string[]): void {
    this.lacked.note(ids, this.client.doc)
  }

  noHist(): void {
    if (this.live && this.live.miss() >= MISSED_REPORTS) this.liveOff()
  }

  liveOff(): void {
    if (!this.live) return
    this.live.placeAll()
    this.live = null
    for (const step of [...this.lists.undo, ...this.lists.redo]) step.serial = step.live = undefined
    this.publish()
  }

  undoStep(): Promise<UndoResult> {
    return this.takeBack('undo')
  }

  redoStep(): Promise<UndoResult> {
    return this.takeBack('redo')
  }

  undo(): UndoResult {
    return this.invert('undo', this.lists.undo.at(-1))
  }

  redo(): UndoResult {
    return this.invert('redo', this.lists.redo.at(-1))
  }

  /**
   * Live went before it had finished the take: what that had covered is back, and no Redo covers it again. `begun`:
   * of the takes that an earlier run of the app shared.
   */
  withdrawTake(id: string, begun?: TakesBegun): void {
    const own = this.lists.undo.findLast(({ changes }) =>
      changes.some((change) => change.kind === 'create' && change.node.id === id),
    )
    const step = own ?? (begun && this.earlierStep(id, begun))
    if (!step) return
    const { ops } = this.inverseOf(step)
    if (!coversClips(ops, this.client.doc))
      this.applyInto({ changes: [], last: this.now }, [...ops, ...moveAside(ops, this.client.doc)])
    this.replace('undo', step, null)
  }

  /** As if the history had been there since, and followed what others did. */
  private earlierStep(id: string, begun: TakesBegun): HistoryStep {
    const step = { changes: recordedOver(id, begun), last: this.now }
    this.follower.followLate(step, diffDocs(begun.after, this.client.doc))
    return step
  }

  private get now(): number {
    return this.options.clock.monotonic()
  }

  private publish(): void {
    this.emit('state')
  }

  private trimAndPublish(): void {
    this.lists.trim()
    this.publish()
  }

  /** Describing a step that still grows with every edit would cost more than the edit. */
  private cachedLabel(step: HistoryStep): string {
    const stands = this.now - step.last < this.quietMs || step.labelAt === step.changes.length
    return step.text ?? (stands ? step.label : undefined) ?? freshLabel(step, this.client.doc)
  }

  private record(event: SyncChange): void {
    if (event.origin === 'remote') this.bringBack(this.refused, event.changes)
    else if (event.origin === 'local' && event.kind === 'edit')
      // The session may have refused what came back with an Undo, which is done again now.
      for (const work of [this.late, this.refused])
        this.bringBack(work, event.changes, this.gathering)
    this.refused.forget(event.changes)
    this.late.forget(event.changes)
    this.lacked.forget(event.changes)
    this.follower.follow(event)
    if (event.origin === 'remote') {
      if (this.client.unconfirmedEdits().length === 0) this.refusedUndos.clear()
      this.refusedUndos.noteOthers(event.committed)
    }
    if (event.origin !== 'local' || event.kind !== 'edit') return
    this.bringBackLacked(event.changes)
    this.asBefore(event.changes)
    if (!this.isOn) return
    if (event.changes.some(placesClip)) this.follower.followDrawing(event.changes)
    const changes = event.changes
      .map((change) => this.follower.followTheirTime(this.withPriorValue(change)))
      .filter((change) => !isReading(change, this.client.doc) && !this.isRecorded(change))
    if (changes.length === 0) return
    const { told, taking, now } = this
    if (taking && !told) return append(taking, changes, now)
    if (isFirstFile(event.changes)) return
    if (told) {
      if (!told.step) return void told.changes.push(...changes)
      const step = told.step()
      append(step, changes, step.last)
    } else if (this.live) {
      if (!this.live.record(changes)) return
    } else {
      append(this.stepAt(now), changes, now)
      this.lists.dropRedo()
    }
    this.trimAndPublish()
  }

  /** What Live tells now may be shared only later: then `share` has it count to the step of now. */
  stepNow(): InStep {
    const told = this.toldNow()
    return (share) => {
      const before = this.told
      this.told = told
      try {
        return share()
      } finally {
        this.told = before
      }
    }
  }

  private toldNow(): Unplaced {
    const { taking, now } = this
    if (taking) return { changes: [], step: () => taking }
    return this.live?.latest ?? { changes: [], step: () => this.stepAt(now) }
  }

  /** The step that an undo makes, unless Live tells of earlier ones. */
  private get taking(): HistoryStep | null {
    return this.gathering === this.overtaken ? null : this.gathering
  }

  /** Where Live doesn't tell of its steps, a quiet time ends one. */
  private stepAt(time: number): HistoryStep {
    const { lists } = this
    const place = lists.undo.findLastIndex(({ last }) => last <= time)
    const step = lists.undo[place]
    if (step && time - step.last <= this.quietMs) return step
    return lists.open({ changes: [], last: time }, place + 1)
  }

  /** What the person has just deleted and brought back will lack them in the session: so they follow it there. */
  private takeOthers(ops: readonly DocOp[]): void {
    const { client } = this
    const { doc, confirmedDoc } = client
    const edits = client.unconfirmedEdits()
    // What others have brought back meanwhile still goes with the person's delete.
    const made = new Set(edits.flatMap(({ op, id }) => (op === 'create' ? id : [])))
    const emptied = new Set(
      edits.flatMap(({ op, id }) => {
        const back = op === 'delete' && made.has(id) && doc.get(id)
        // Automation that is drawn anew has its former id.
        return back && !hasPoints(back.type) ? [...confirmedDoc.deletionEffects(id).deleted] : []
      }),
    )
    for (const op of ops)
      if (op.op !== 'delete' && emptied.has(op.id) && doc.has(op.id)) client.submitLate(op)
    const lost = ops.filter(({ op, id }) => op !== 'delete' && !doc.has(id))
    if (lost.length === 0) return
    this.live?.placeAll()
    const { undo, redo } = this.lists
    this.late.note(editDeleted([...redo, ...undo], lost), doc)
  }

  private inverseOf(step: HistoryStep): InversePlan {
    const { doc } = this.client
    const changes = [...step.changes.filter(({ isTheirs }) => !isTheirs), ...this.untold(step)]
    const own = followTrimmed(joinParts(withDrawn({ ...step, changes }, doc), doc), doc)
    const { ops, kept } = planInverse(own, doc, (id) => this.options.rackLayout?.(id))
    const left = ops.filter((op) => !this.isDisputed(op))
    const theirs = step.changes.filter(({ isTheirs }) => isTheirs).length
    return { ops: left, kept: kept + theirs + ops.length - left.length }
  }

  /** What Live has taken back since in the same places, and is yet to tell: a sound is shared later. */
  private untold(step: HistoryStep): StepChange[] {
    const { undo, redo } = this.lists
    const placeOf = (one: StepChange): string => (one.kind === 'set' ? `${one.id} ${one.key}` : '')
    const taken = (undo.includes(step) ? redo : undo).flatMap(({ undone = [], changes }) => {
      const told = new Set(undone.length > 0 ? changes.map(placeOf) : [])
      return undone.filter((one) => !told.has(placeOf(one))).toReversed()
    })
    if (taken.length === 0) return []
    const places = new Set(step.changes.map(placeOf))
    const before = new Map<string, Json | undefined>()
    // The latest comes first.
    const untold = taken.filter((one) => {
      const place = placeOf(one)
      if (one.kind !== 'set' || !places.has(place)) return false
      const now = before.has(place)
        ? before.get(place)
        : this.client.doc.get(one.id)?.props[one.key]
      if (!valuesEqual(now, one.value)) return false
      before.set(place, one.prev)
      return true
    })
    return untold.reverse()
  }

  /** Others have deleted it, and only the person's undecided version has it: an edit would decide. */
  private isDisputed(op: DocOp): boolean {
    const { client } = this
    const isEdit = op.op === 'set' || op.op === 'move' || op.op === 'splice'
    return isEdit && !client.confirmedDoc.has(op.id) && client.holdsTouchedBy(op).length > 0
  }

  /** An Undo has brought back what the work was in. */
  private bringBack(
    work: LateWork,
    changes: readonly DocChange[],
    step: HistoryStep | null = null,
  ): void {
    const ops = work.take(changes)
    // After this change has been heard by everyone.
    if (ops.length > 0)
      queueMicrotask(() => this.applyInto(step ?? { changes: [], last: this.now }, ops))
  }

  /** Live's own Undo may have brought back what they were in, also while this history is off. */
  private bringBackLacked(changes: readonly DocChange[]): void {
    if (this.lacked.inside(changes, this.client.doc).length === 0) return
    // After this change has been heard by everyone, and unless the same undo brings them back.
    queueMicrotask(() => {
      const ops = this.lacked.inside(changes, this.client.doc)
      if (ops.length > 0) this.options.apply(ops)
    })
  }

  /**
   * Live's own Undo brings an object back under a fresh order key, while earlier steps know the old one, and with only
   * those contents that this Live had.
   */
  private asBefore(changes: readonly DocChange[]): void {
    const ops = changes.flatMap((change): DocOp[] => {
      if (change.kind !== 'create') return []
      const { id, parent, order } = change.node
      const before = this.broughtBack.find((op) => op.id === id)
      const { preset, presetFiles = [] } = before?.props ?? {}
      const isMoved = parent && before?.parent === parent && before.order !== order
      return [
        ...(isMoved && before.order
          ? [{ op: 'move', id, parent, order: before.order } as const]
          : []),
        ...(preset && this.backInPart.has(id)
          ? [{ op: 'set', id, props: { preset, presetFiles } } as const]
          : []),
      ]
    })
    // After this change has been heard by everyone.
    if (ops.length > 0) queueMicrotask(() => this.options.apply(ops))
  }

  /** The document may lack the key's former value, or have another length or other automation than Live had. */
  private withPriorValue(change: DocChange): StepChange {
    const range = removedBy(change)
    if (range) {
      const { id, from, to } = range
      const removed = ownPoints(range.removed)
      const before = removed.length > 0 && this.options.pointsBefore?.(id)
      const isShown = !before || samePoints(ownPoints(pointsWithin(before, from, to)), removed)
      return isShown ? change : { ...change, isUnshown: true }
    }
    if (change.kind === 'delete') {
      // Live's own Undo would bring it back without what others changed just before, or what this Live can't load.
      const { options } = this
      const isUnshown = options.awaitsLive?.([change.node.id]) || options.holdsLess?.(change.node)
      return isUnshown ? { ...change, isUnshown } : change
    }
    if (change.kind !== 'set') return change
    if (change.prev !== undefined && change.key !== 'length') {
      const layout = change.key === 'preset' && this.options.rackLayout?.(change.id)
      return layout ? { ...change, layout } : change
    }
    const prev = this.options.priorValue?.(change.id, change.key)
    if (prev === undefined) return change
    if (change.prev === undefined)
      return valuesEqual(prev, change.value) ? change : { ...change, prev }
    return sameValue(prev, change.prev, change.key) ? change : { ...change, isUnshown: true }
  }

  /** What a take has grown to goes with the take, whatever else the person has done since it began. */
  private isRecorded(change: DocChange): boolean {
    if (change.kind !== 'set' || !RECORDED_KEYS.has(change.key)) return false
    return this.options.wasRecording?.(change.id) === true
  }

  private takeBack(which: Which): Promise<UndoResult> {
    return this.inTurn(() => this.takeBackNow(which))
  }

  private inTurn<T>(run: () => Promise<T>): Promise<T> {
    const result = this.turn.then(run)
    this.turn = result.catch(() => {})
    return result
  }

  private takeBackLater({ which, step, made, missed }: TakenBack): void {
    for (const committed of missed) this.follower.followLate(step, committed)
    this.lists.putBack(which, step, made)
    this.publish()
    const isNext = (): boolean => this.lists[which].at(-1) === step
    this.retries.after(AGAIN_MS, () => {
      void this.inTurn(async () => isNext() && this.takeBackNow(which))
    })
  }

  private async takeBackNow(which: Which): Promise<UndoResult> {
    this.live?.placeReported()
    const last = this.lists[which].at(-1)
    const wait = last ? this.follower.drawnFollowsIn(last) : 0
    if (wait > 0) await pause(this.options.clock, wait)
    const byLive = await this.throughLive(which, this.nextStep(which))
    if (byLive) return byLive
    // Live may have declined because the person has done something since, which it is yet to tell.
    if ((await this.options.heardAll?.()) === false) return notDone(NOT_NOW)
    const end = this.now + LONGEST_SHARE_MS
    while (this.isUnread(this.nextStep(which)) && this.now < end)
      await pause(this.options.clock, SHARE_LOOK_MS)
    const step = this.nextStep(which)
    const byLiveNow = await this.throughLive(which, step)
    if (byLiveNow) return byLiveNow
    const beside = step && (await this.options.besideOthers?.(step.changes))
    if (beside) step.changes = step.changes.map((change) => beside.get(change) ?? change)
    return this.invert(which, step)
  }

  /** Live has told of the step, and what it changed, or the sound of what it made, may be still to come. */
  private isUnread(step?: HistoryStep): boolean {
    // What is shared next may be the last thing that the person did.
    if (!this.live) return this.options.isSharing?.([]) === true
    if (step?.serial === undefined) return false
    const { doc } = this.client
    // A new device may also give its track an output or its chain a name, and what comes or goes in a rack moves the
    // automation there: Live tells that at once.
    const made = step.changes.flatMap((change) => {
      if ('node' in change && hasPoints(change.node.type))
        return targetOwner(change.node.props.target) ?? []
      const id = idOfChange(change)
      const isMade = change.kind === 'create' && HOLDS_FILES.has(change.node.type)
      const isOfChain = change.kind === 'set' && chainPlaceOf(change.key) !== undefined
      return isMade || isOfChain || doc.get(id)?.type === 'track' ? id : []
    })
    if (step.changes.length > 0 && made.length === 0) return false
    return this.options.isSharing?.(made) === true
  }

  private nextStep(which: Which): HistoryStep | undefined {
    this.live?.placeReported()
    this.follower.followDrawing()
    return this.lists[which].at(-1)
  }

  /** Undefined when Live's own Undo or Redo can't do it, or didn't. */
  private async throughLive(which: Which, step?: HistoryStep): Promise<UndoResult | undefined> {
    if (!step || !this.mayLiveTake(which, step)) return undefined
    const label = freshLabel(step, this.client.doc)
    const answer = await this.passThrough(which, step)
    if (answer.done) {
      return { done: true, live: true, label, message: `${WAYS[which].done}: ${label}.`, kept: 0 }
    }
    // Live may do it yet. Done here too, what that brings back would stand twice.
    return answer.code === 'timeout' ? notDone(NOT_NOW) : undefined
  }

  private mayLiveTake(which: Which, step: HistoryStep): boolean {
    const report = this.live?.report
    if (!this.options.passThrough || step.serial === undefined) return false
    if (!report || report.open || step.inferred || (which === 'redo' && !step.live)) return false
    if (step.serial !== (which === 'undo' ? report.top : report.redo)) return false
    const { ops, kept } = this.inverseOf(step)
    // Where the session refused all of the step, Live's Undo would take back others' work.
    const isThere = ops.length > 0 || step.changes.length === 0
    return (
      isThere &&
      kept === 0 &&
      !ops.some(({ id }) => this.lacked.has(id)) &&
      this.late.inside(ops).length === 0 &&
      !step.changes.some(({ isUnshown, isOthers }) => isUnshown || isOthers) &&
      !this.options.awaitsLive?.([...new Set(step.changes.map(idOfChange))])
    )
  }

  private async passThrough(which: Which, step: HistoryStep): Promise<UndoneStep> {
    const { serial } = step
    const made: HistoryStep = {
      ...this.stepMadeFrom(step),
      serial,
      live: which === 'undo' || undefined,
      ...(this.isUnread(step) && { isPart: true }),
    }
    this.gathering = made
    let answer: UndoneStep = { done: false, code: 'failed' }
    try {
      answer = await this.options.passThrough!(which, serial!)
    } catch (error) {
      this.log.warn("Live's own undo failed", { error: messageOf(error) })
    }
    // The history was cleared meanwhile.
    if (this.gathering !== made) return answer
    this.gathering = null
    if (answer.done) {
      made.text ??= answer.text
      made.undone = step.changes
      this.replace(which, step, made)
    } else {
      if (made.changes.length > 0) append(this.live?.targetStep() ?? step, made.changes, this.now)
      this.log.info("Live's own undo wasn't used", { which, code: answer.code })
    }
    return answer
  }

  private invert(which: Which, step: HistoryStep | undefined): UndoResult {
    if (!this.isOn) return notDone(OFF)
    if (!step) return notDone(WAYS[which].nothing)
    const label = freshLabel(step, this.client.doc)
    const drop = (message: string, kept = 0): UndoResult => {
      this.replace(which, step, null)
      return notDone(message, kept)
    }
    // In a rack, automation moves with what comes or goes there.
    const own = step.isPart ? step.changes.filter((one) => !isAutomation(one)) : step.changes
    if (step.serial !== undefined && own.length === 0)
      return drop(`“${label}” ${WAYS[which].unreachable}`)
    const { ops, kept } = this.inverseOf(step)
    const isOthers = `${capitalize(label)} was changed since, by somebody else: it is left as it is.`
    if (ops.length === 0)
      return kept > 0 ? drop(isOthers, kept) : drop('That change is already gone.')
    if (coversClips(ops, this.client.doc)) return drop(isOthers, kept)
    const made = this.stepMadeFrom(step)
    // What others cut off a clip meanwhile stays in place.
    const aside = moveAside([...ops, ...this.late.inside(ops)], this.client.doc)
    const results = this.applyInto(made, [...besideLocators(ops, this.client.doc), ...aside])
    // What a conflict hid has come back by itself, as the session has it.
    const isBack = (): boolean => this.inverseOf(step).ops.length === 0
    if (!results.some(({ status }) => status === 'applied') && !isBack()) {
      // It would stand in the way of the steps before it.
      if (results.length > 0 && results.every(lacksPlace)) return drop(isOthers, kept)
      this.publish()
      return notDone(NOT_NOW, kept)
    }
    made.labelAt = made.changes.length
    this.replace(which, step, made.changes.length > 0 ? made : null)
    return {
      done: true,
      label,
      kept,
      message: `${WAYS[which].done}: ${label}${leftAlone(kept)}.${aside.length > 0 ? ASIDE : ''}`,
    }
  }

  private applyInto(step: HistoryStep, ops: DocOp[]): ApplyResult[] {
    const before = this.gathering
    this.gathering = step
    try {
      return this.options.apply(ops)
    } catch (error) {
      this.log.warn('could not apply an undo', { error: messageOf(error) })
      return []
    } finally {
      this.gathering = before
    }
  }

  private stepMadeFrom({ label, text }: HistoryStep): HistoryStep {
    return { changes: [], last: this.now, made: true, text, ...(label && { label }) }
  }

  /** The step leaves its list, and what taking it back changed enters the other. */
  private replace(which: Which, step: HistoryStep, made: HistoryStep | null): void {
    this.lists.remove(which, step)
    if (made) {
      this.lists[WAYS[which].other].push(made)
      this.refusedUndos.note(which, step, made)
    }
    if (made && this.live) this.live.target = made
    this.publish()
  }
}
