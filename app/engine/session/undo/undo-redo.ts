// Takes the person's last step back, or makes it again: through Live when that is safe, else by inverse operations.
import { TimerScope, capitalize, pause } from '@vantoro/core'
import type { ApplyResult } from '@vantoro/core'
import { isGone } from './changes.ts'
import { besideLocators, coversClips, moveAside } from './covered-clips.ts'
import { isAutomation } from './live-alignment.ts'
import { LiveUndo } from './live-undo.ts'
import type { LostWork } from './lost-work.ts'
import type { UndoScope } from './scope.ts'
import type { StepFollower } from './step-follower.ts'
import { inverseOf, shareOut, untold } from './step-inverse.ts'
import { freshLabel, stepMadeFrom } from './step-lists.ts'
import type { HistoryStep, StepLists, Which } from './step-lists.ts'
import type { StepRecorder } from './step-recorder.ts'
import type { TakenBack } from './unanswered-undos.ts'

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

/** Somebody else deleted what the operation names, such as the scene that a clip was in. */
const lacksPlace = (result: ApplyResult): boolean =>
  result.status === 'noop' || (result.status === 'dropped' && isGone(result.code))

function leftAlone(kept: number): string {
  if (kept === 0) return ''
  return kept === 1
    ? ' (1 change that somebody else made since was left alone)'
    : ` (${kept} changes that somebody else made since were left alone)`
}

interface Parts {
  follower: StepFollower
  recorder: StepRecorder
  lost: LostWork
  /** The steps have changed. */
  publish(): void
}

export class UndoRedo {
  private readonly scope: UndoScope
  private readonly lists: StepLists
  private readonly parts: Parts
  private readonly liveUndo: LiveUndo
  private readonly retries: TimerScope
  /** The end of the last Undo or Redo: the next one is planned against what that has changed. */
  private turn: Promise<unknown> = Promise.resolve()

  constructor(scope: UndoScope, parts: Parts) {
    this.scope = scope
    this.lists = scope.lists
    this.parts = parts
    this.liveUndo = new LiveUndo(scope, parts.recorder, parts.lost)
    this.retries = new TimerScope(scope.ctx.clock)
  }

  stop(): void {
    this.retries.stop()
  }

  run(which: Which): Promise<UndoResult> {
    return this.inTurn(() => this.takeBack(which))
  }

  /** The session refused these, as somebody else was editing there. */
  runAgain(undone: readonly TakenBack[]): void {
    // One that the session has taken in part stays as it is, and can be redone.
    const isRefused = ({ made }: TakenBack): boolean =>
      inverseOf(made, this.scope).ops.every(({ op }) => op === 'splice')
    for (const one of undone) if (isRefused(one)) this.takeBackLater(one)
  }

  /** Takes the step back for good, wherever it stands. */
  withdraw(step: HistoryStep): void {
    const { doc } = this.scope.ctx.client
    const { ops } = inverseOf(step, this.scope)
    if (!coversClips(ops, doc)) this.parts.recorder.apply([...ops, ...moveAside(ops, doc)])
    this.replace('undo', step, null)
  }

  private takeBackLater({ which, step, made, missed }: TakenBack): void {
    for (const committed of missed) this.parts.follower.followLate(step, committed)
    this.lists.putBack(which, step, made)
    this.parts.publish()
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
    const { lists } = this
    const { recorder, follower } = this.parts
    const { ctx, workers } = this.scope
    const { bridge, clock } = ctx
    workers.capture.shareTakes()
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
    this.parts.follower.followDrawing()
    return this.lists[which].at(-1)
  }

  /** Undefined when Live's own Undo or Redo can't do it, or didn't. */
  private async throughLive(which: Which, step?: HistoryStep): Promise<UndoResult | undefined> {
    if (!step || !this.liveUndo.mayTake(which, step)) return undefined
    const label = freshLabel(step, this.scope.ctx.client.doc)
    const answer = await this.liveUndo.take(which, step)
    this.parts.publish()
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
    // Live would share as an edit what its own Undo has just taken back.
    const wereUntold = untold(step, this.lists, this.scope.ctx.client)
    for (const { id, key } of wereUntold) this.scope.workers.capture.contentsTakenBack(id, key)
    // What others cut off a clip meanwhile stays in place.
    const aside = moveAside([...ops, ...this.parts.lost.theirs.inside(ops)], doc)
    const results = this.parts.recorder.apply([...besideLocators(ops, doc), ...aside], made)
    // What a conflict hid has come back by itself, as the session has it.
    const isBack = (): boolean => inverseOf(step, this.scope).ops.length === 0
    if (!results.some(({ status }) => status === 'applied') && !isBack()) {
      // It would stand in the way of the steps before it.
      if (results.length > 0 && results.every(lacksPlace)) return drop(isOthers, kept)
      this.parts.publish()
      return notDone(NOT_NOW, kept)
    }
    shareOut(made, wereUntold, this.lists)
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
    this.parts.publish()
  }

  private get now(): number {
    return this.scope.ctx.clock.monotonic()
  }
}
