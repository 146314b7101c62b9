// Undo and redo of the person's own changes only: in a shared Set, Live's Undo would take back whoever
// came last. A step goes back through Live when that is safe, else by inverse operations.
import { Emitter, TimerScope, capitalize, diffDocs, pause } from '@vantoro/core'
import type { ApplyResult, Cancel, DocOp, SyncChange } from '@vantoro/core'
import type { InStep, SyncContext } from '../../context/index.ts'
import type { UndoHist } from '../../live/index.ts'
import { besideLocators, coversClips, moveAside } from './covered-clips.ts'
import { LiveAlignment, isAutomation } from './live-alignment.ts'
import { LiveUndo } from './live-undo.ts'
import { LostWork } from './lost-work.ts'
import { recordedOver } from './recorded-over.ts'
import type { TakesBegun } from './recorded-over.ts'
import type { TakenBack } from './refused-undos.ts'
import { ReturnedObjects } from './returned-objects.ts'
import type { UndoScope } from './scope.ts'
import { StepFollower } from './step-follower.ts'
import { inverseOf } from './step-inverse.ts'
import { StepLists, describe, freshLabel, labelNow, stepMadeFrom } from './step-lists.ts'
import type { HistoryStep, Which } from './step-lists.ts'
import { StepRecorder } from './step-recorder.ts'

const MISSED_REPORTS = 3
/** Until what is inside a rack has been read, after Live told of the step. */
const LONGEST_SHARE_MS = 5000
const SHARE_LOOK_MS = 100
/** Until others' edit of a clip no longer keeps the person from theirs. */
const AGAIN_MS = 400

const OFF = 'Undo of your own changes is off.'
const NOT_NOW = "Vantoro can't take that back just now."
const ASIDE = ' What would lie over other clips by now is in a take lane.'
const WAYS = {
  undo: {
    done: 'Undid',
    nothing: 'There is nothing of yours to undo.',
    unreachable:
      "can't be taken back: Vantoro doesn't share it, and Live's own Undo would take a collaborator's change first.",
  },
  redo: {
    done: 'Redid',
    nothing: 'There is nothing to redo.',
    unreachable: "can't be made again: Live's own Redo can't reach it any more.",
  },
} as const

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

function leftAlone(kept: number): string {
  if (kept === 0) return ''
  return kept === 1
    ? ' (1 change that somebody else made since was left alone)'
    : ` (${kept} changes that somebody else made since were left alone)`
}

/** `state`: there is another one. It is described once it is shown: a step may grow by thousands of edits before. */
export class UndoHistory extends Emitter<{ state: [] }> {
  /** Of what Live still recorded when the app last ended. */
  takesBegun: TakesBegun | undefined

  private readonly scope: UndoScope
  private readonly lists: StepLists
  private readonly follower: StepFollower
  private readonly recorder: StepRecorder
  private readonly lost: LostWork
  private readonly returned: ReturnedObjects
  private readonly liveUndo: LiveUndo
  private readonly retries: TimerScope
  private readonly subscriptions: Cancel[]
  /** The end of the last Undo or Redo: the next one is planned against what that has changed. */
  private turn: Promise<unknown> = Promise.resolve()

  constructor(ctx: SyncContext, workers: UndoScope['workers'], isOn: boolean) {
    super()
    const lists = (this.lists = new StepLists(isOn))
    const scope = (this.scope = { ctx, workers, lists })
    this.follower = new StepFollower(scope)
    this.recorder = new StepRecorder(scope, this.follower)
    this.lost = new LostWork(scope, this.recorder)
    this.returned = new ReturnedObjects(scope)
    this.liveUndo = new LiveUndo(scope, this.recorder, this.lost)
    this.retries = new TimerScope(ctx.clock)
    const { client, bridge } = ctx
    this.subscriptions = [
      client.on('change', (change) => this.onDocChange(change)),
      client.on('batch', ({ ops }, own) => {
        if (own) lists.refusedUndos.answered(ops)
        else this.lost.noteOthers(ops)
      }),
      client.on('dropped', ({ dropped, ops }) => {
        const late = dropped.flatMap(({ i, code }) => (isGone(code) && ops[i]) || [])
        // Offline work that finds no place is a conflict.
        if (!client.isMerging) this.lost.refused.note(late, client.doc)
        this.onBusy(dropped.flatMap(({ i, code }) => (code === 'busy' && ops[i]) || []))
      }),
    ]
    bridge.on('hist', (report) => this.onHist(report))
    // The workers hear of the changes after this, and then know what came back.
    bridge.on('changes', (changes) => {
      const missed = changes.hist ? 0 : lists.live?.miss()
      if (missed === MISSED_REPORTS) this.liveOff()
      if (!ctx.status.ready) return
      this.returned.pair(changes)
      this.lost.lacked.note(changes, ctx)
    })
    bridge.on('disconnected', () => this.liveOff())
    if (isOn) bridge.on('connected', () => void bridge.undoHistory(true))
  }

  stop(): void {
    this.retries.stop()
    for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe()
  }

  get enabled(): boolean {
    return this.lists.isOn
  }

  setEnabled(on: boolean): void {
    if (on === this.lists.isOn) return
    this.lists.isOn = on
    if (on) this.publish()
    else this.clear()
  }

  clear(): void {
    this.lists.clear()
    this.follower.clear()
    this.recorder.gathering = null
    this.returned.clear()
    this.lost.lacked.clear()
    this.publish()
  }

  state(): UndoState {
    const { doc } = this.scope.ctx.client
    const [undo, redo] = [this.lists.undo.at(-1), this.lists.redo.at(-1)]
    const [undoDetail, redoDetail] = [undo, redo].map((step) => step?.text && describe(step, doc))
    return {
      enabled: this.lists.isOn,
      canUndo: undo !== undefined,
      canRedo: redo !== undefined,
      ...(undo && { undoLabel: labelNow(undo, doc, this.now) }),
      ...(redo && { redoLabel: labelNow(redo, doc, this.now) }),
      ...(undoDetail && { undoDetail }),
      ...(redoDetail && { redoDetail }),
      ...(this.lists.live && { liveSteps: true }),
    }
  }

  stepNow(): InStep {
    return this.recorder.stepNow()
  }

  undoStep(): Promise<UndoResult> {
    return this.inTurn(() => this.takeBack('undo'))
  }

  redoStep(): Promise<UndoResult> {
    return this.inTurn(() => this.takeBack('redo'))
  }

  undo(): UndoResult {
    return this.invert('undo', this.lists.undo.at(-1))
  }

  redo(): UndoResult {
    return this.invert('redo', this.lists.redo.at(-1))
  }

  /** Live went before it had finished the take: what that had covered is back, and no Redo covers it again. */
  withdrawTake(id: string): void {
    const own = this.lists.undo.findLast(({ changes }) =>
      changes.some((change) => change.kind === 'create' && change.node.id === id),
    )
    const step = own ?? (this.takesBegun && this.earlierStep(id, this.takesBegun))
    if (!step) return
    const { doc } = this.scope.ctx.client
    const { ops } = inverseOf(step, this.scope)
    if (!coversClips(ops, doc)) this.recorder.apply([...ops, ...moveAside(ops, doc)])
    this.replace('undo', step, null)
  }

  /** As if the history had been there since, and followed what others did. */
  private earlierStep(id: string, begun: TakesBegun): HistoryStep {
    const step = { changes: recordedOver(id, begun), last: this.now }
    this.follower.followLate(step, diffDocs(begun.after, this.scope.ctx.client.doc))
    return step
  }

  private get now(): number {
    return this.scope.ctx.clock.monotonic()
  }

  private publish(): void {
    this.emit('state')
  }

  private trimAndPublish(): void {
    this.lists.trim()
    this.publish()
  }

  /** A report of Live's undo history. It comes before the changes of its batch. */
  private onHist(report: UndoHist): void {
    const { lists } = this
    if (!lists.isOn) return
    const began = lists.live === null
    const before = lists.live?.report
    lists.live ??= new LiveAlignment(report, lists, this.scope.ctx.clock)
    if (lists.live.take(report) || began) this.trimAndPublish()
    if (report.steps.some(({ kind }) => kind === 'person' || kind === 'unknown')) {
      this.returned.clear()
      this.recorder.goesOn()
    }
    const taken =
      (report.redo !== before?.redo && lists.undo.find(({ serial }) => serial === report.redo)) ||
      (report.top !== before?.top && lists.redo.find(({ serial }) => serial === report.top))
    if (taken) this.returned.expect(taken)
  }

  private liveOff(): void {
    const { lists } = this
    if (!lists.live) return
    lists.live.placeAll()
    lists.live = null
    for (const step of [...lists.undo, ...lists.redo]) step.serial = step.live = undefined
    this.publish()
  }

  private onDocChange(event: SyncChange): void {
    const { refusedUndos, isOn } = this.lists
    this.lost.follow(event)
    this.follower.follow(event)
    if (event.origin === 'remote') {
      if (this.scope.ctx.client.unconfirmedEdits().length === 0) refusedUndos.clear()
      refusedUndos.noteOthers(event.committed)
    }
    if (event.origin !== 'local' || event.kind !== 'edit') return
    this.returned.restore(event.changes)
    if (isOn && this.recorder.record(event.changes)) this.trimAndPublish()
  }

  /** The session refused that, as somebody else was editing there. */
  private onBusy(ops: readonly DocOp[]): void {
    const undone = this.lists.refusedUndos.answered(ops)
    if (this.follower.forgetRefused(ops)) this.publish()
    // One that the session has taken in part stays as it is, and can be redone.
    const isRefused = ({ made }: TakenBack): boolean =>
      inverseOf(made, this.scope).ops.every(({ op }) => op === 'splice')
    for (const one of undone) if (isRefused(one)) this.takeBackLater(one)
  }

  private takeBackLater({ which, step, made, missed }: TakenBack): void {
    for (const committed of missed) this.follower.followLate(step, committed)
    this.lists.putBack(which, step, made)
    this.publish()
    const isNext = (): boolean => this.lists[which].at(-1) === step
    this.retries.after(AGAIN_MS, () => {
      void this.inTurn(async () => isNext() && this.takeBack(which))
    })
  }

  private inTurn<T>(run: () => Promise<T>): Promise<T> {
    const result = this.turn.then(run)
    this.turn = result.catch(() => {})
    return result
  }

  private async takeBack(which: Which): Promise<UndoResult> {
    const { lists, recorder, follower } = this
    const { bridge, clock } = this.scope.ctx
    lists.live?.placeReported()
    const last = lists[which].at(-1)
    const wait = last ? follower.drawnFollowsIn(last) : 0
    if (wait > 0) await pause(clock, wait)
    const byLive = await this.throughLive(which, this.nextStep(which))
    if (byLive) return byLive
    // Live may have declined because the person has done something since, which it is yet to tell.
    if (!(await bridge.heardAll())) return notDone(NOT_NOW)
    const end = this.now + LONGEST_SHARE_MS
    while (recorder.isUnread(this.nextStep(which)) && this.now < end)
      await pause(clock, SHARE_LOOK_MS)
    const step = this.nextStep(which)
    const byLiveNow = await this.throughLive(which, step)
    if (byLiveNow) return byLiveNow
    if (step) {
      const beside = await this.scope.workers.presets.besideOthers(step.changes)
      step.changes = step.changes.map((change) => beside.get(change) ?? change)
    }
    return this.invert(which, step)
  }

  private nextStep(which: Which): HistoryStep | undefined {
    this.lists.live?.placeReported()
    this.follower.followDrawing()
    return this.lists[which].at(-1)
  }

  /** Undefined when Live's own Undo or Redo can't do it, or didn't. */
  private async throughLive(which: Which, step?: HistoryStep): Promise<UndoResult | undefined> {
    if (!step || !this.liveUndo.mayTake(which, step)) return undefined
    const label = freshLabel(step, this.scope.ctx.client.doc)
    const answer = await this.liveUndo.take(which, step)
    this.publish()
    if (answer.done) {
      return { done: true, live: true, label, message: `${WAYS[which].done}: ${label}.`, kept: 0 }
    }
    // Live may do it yet. Done here too, what that brings back would stand twice.
    return answer.code === 'timeout' ? notDone(NOT_NOW) : undefined
  }

  private invert(which: Which, step: HistoryStep | undefined): UndoResult {
    if (!this.lists.isOn) return notDone(OFF)
    if (!step) return notDone(WAYS[which].nothing)
    const { doc } = this.scope.ctx.client
    const label = freshLabel(step, doc)
    const drop = (message: string, kept = 0): UndoResult => {
      this.replace(which, step, null)
      return notDone(message, kept)
    }
    // In a rack, automation moves with what comes or goes there.
    const own = step.isPart ? step.changes.filter((one) => !isAutomation(one)) : step.changes
    if (step.serial !== undefined && own.length === 0)
      return drop(`“${label}” ${WAYS[which].unreachable}`)
    const { ops, kept } = inverseOf(step, this.scope)
    const isOthers = `${capitalize(label)} was changed since, by somebody else: it is left as it is.`
    if (ops.length === 0)
      return kept > 0 ? drop(isOthers, kept) : drop('That change is already gone.')
    if (coversClips(ops, doc)) return drop(isOthers, kept)
    const made = stepMadeFrom(step, this.now)
    // What others cut off a clip meanwhile stays in place.
    const aside = moveAside([...ops, ...this.lost.late.inside(ops)], doc)
    const results = this.recorder.apply([...besideLocators(ops, doc), ...aside], made)
    // What a conflict hid has come back by itself, as the session has it.
    const isBack = (): boolean => inverseOf(step, this.scope).ops.length === 0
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

  private replace(which: Which, step: HistoryStep, made: HistoryStep | null): void {
    this.lists.replace(which, step, made)
    this.publish()
  }
}
