// Undo and redo of the person's own changes only: in a shared Set, Live's Undo would take back whoever came last. The
// history hears what the person, Live and the others do, and has its parts keep the steps true.
import { Emitter, diffDocs } from '@vantoro/core'
import type { Cancel, DocOp, SyncChange } from '@vantoro/core'
import type { InStep, SyncContext } from '../../context/index.ts'
import type { UndoHist } from '../../live/index.ts'
import { isGone } from './changes.ts'
import { LiveAlignment } from './live-alignment.ts'
import { LostWork } from './lost-work.ts'
import { recordedOver } from './recorded-over.ts'
import type { TakesBegun } from './recorded-over.ts'
import { ReturnedObjects } from './returned-objects.ts'
import type { UndoScope } from './scope.ts'
import { StepFollower } from './step-follower.ts'
import { inverseOf } from './step-inverse.ts'
import { StepLists, describe, labelNow } from './step-lists.ts'
import type { HistoryStep, Which } from './step-lists.ts'
import { StepRecorder } from './step-recorder.ts'
import { UndoRedo } from './undo-redo.ts'
import type { UndoResult } from './undo-redo.ts'

const MISSED_REPORTS = 3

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

/**
 * `state`: there is another one. It is described once it is shown: a step may grow by thousands of edits before.
 * `pressed`: the person has pressed Undo or Redo in Live, which took others' work.
 */
export class UndoHistory extends Emitter<{ state: []; pressed: [which: Which] }> {
  /** Live's undo keys can't be taken over, and what they take of others' work is given back. */
  guardsOthers = false
  /** What Live tells with this report is others' work that its own Undo has taken back. */
  isOthersTaken = false
  /** What takes back the automation of the step that Live has taken back with this report. */
  drawingsBack: readonly DocOp[] = []
  /** Of what Live still recorded when the app last ended. */
  takesBegun: TakesBegun | undefined

  private readonly scope: UndoScope
  private readonly lists: StepLists
  private readonly follower: StepFollower
  private readonly recorder: StepRecorder
  private readonly lost: LostWork
  private readonly returned: ReturnedObjects
  private readonly undoRedo: UndoRedo
  private readonly subscriptions: Cancel[]

  constructor(ctx: SyncContext, workers: UndoScope['workers'], isOn: boolean) {
    super()
    const lists = (this.lists = new StepLists(isOn))
    const scope = (this.scope = { ctx, workers, lists })
    this.follower = new StepFollower(scope)
    this.recorder = new StepRecorder(scope, this.follower)
    this.lost = new LostWork(scope, this.recorder)
    this.returned = new ReturnedObjects(scope)
    this.undoRedo = new UndoRedo(scope, {
      follower: this.follower,
      recorder: this.recorder,
      lost: this.lost,
      publish: () => this.publish(),
    })
    const { client, bridge } = ctx
    this.subscriptions = [
      client.on('change', (change) => this.onDocChange(change)),
      client.on('batch', ({ ops }, own) => {
        if (own) lists.unanswered.take(ops)
        else this.lost.noteOthers(ops)
      }),
      client.on('dropped', ({ dropped, ops }) => {
        const late = dropped.flatMap(({ i, code }) => (isGone(code) && ops[i]) || [])
        // Offline work that finds no place is a conflict.
        if (!client.isMerging) this.lost.own.note(late, client.doc)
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
      this.lost.lacked.note(changes.deletes, ctx)
    })
    bridge.on('disconnected', () => this.liveOff())
    if (isOn) bridge.on('connected', () => void bridge.undoHistory(true))
  }

  stop(): void {
    this.undoRedo.stop()
    for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe()
  }

  /** Live says that nothing was done in the Set since it was opened. Some Lives don't tell. */
  get isLiveUntouched(): boolean {
    const { top, redo, open } = this.lists.live?.report ?? {}
    return top === 0 && redo === 0 && open === false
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
    this.recorder.clear()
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
    return this.undoRedo.run('undo')
  }

  redoStep(): Promise<UndoResult> {
    return this.undoRedo.run('redo')
  }

  /** Live went before it had finished the take: what that had covered is back, and no Redo covers it again. */
  withdrawTake(id: string): void {
    const own = this.lists.undo.findLast(({ changes }) =>
      changes.some((change) => change.kind === 'create' && change.node.id === id),
    )
    const step = own ?? (this.takesBegun && this.earlierStep(id, this.takesBegun))
    if (step) this.undoRedo.withdraw(step)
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
    const pressed = this.guardsOthers && before ? lists.live.othersTakenSince(before) : null
    this.isOthersTaken = pressed !== null
    if (pressed) this.emit('pressed', pressed)
    if (report.steps.some(({ kind }) => kind === 'person' || kind === 'unknown')) {
      this.returned.clear()
      this.recorder.goesOn()
    }
    const taken =
      (report.redo !== before?.redo && lists.undo.find(({ serial }) => serial === report.redo)) ||
      (report.top !== before?.top && lists.redo.find(({ serial }) => serial === report.top))
    this.drawingsBack = taken ? this.drawingsIn(taken) : []
    if (taken) this.returned.expect(taken)
  }

  private drawingsIn(taken: HistoryStep): DocOp[] {
    // Real-time automation tells that by itself.
    if (this.scope.ctx.lanesLive?.()) return []
    if (!taken.changes.some(({ kind }) => kind === 'splice')) return []
    return inverseOf(taken, this.scope).ops.filter(({ op }) => op === 'splice')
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
    const { unanswered, isOn } = this.lists
    this.lost.follow(event)
    this.follower.follow(event)
    if (event.origin === 'remote') {
      if (this.scope.ctx.client.unconfirmedEdits().length === 0) unanswered.clear()
      unanswered.noteOthers(event.committed)
    }
    if (event.origin !== 'local' || event.kind !== 'edit' || this.follower.isForClip) return
    this.returned.restore(event.changes)
    if (isOn && this.recorder.record(event.changes)) this.trimAndPublish()
  }

  /** The session refused that, as somebody else was editing there. */
  private onBusy(ops: readonly DocOp[]): void {
    const undone = this.lists.unanswered.take(ops)
    if (this.follower.forgetRefused(ops)) this.publish()
    this.undoRedo.runAgain(undone)
  }
}
