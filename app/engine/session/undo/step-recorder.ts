// Puts each change of the person's into the step that it belongs to, with what Live had there before.
import {
  chainPlaceOf,
  hasPoints,
  isFileRef,
  messageOf,
  pointsOf,
  pointsWithin,
  targetOwner,
  valuesEqual,
} from '@vantoro/core'
import type { ApplyResult, DocChange, DocNode, DocOp, NodeType } from '@vantoro/core'
import { heldPreset, samePoints, sameValue } from '../../context/index.ts'
import type { InStep } from '../../context/index.ts'
import { ownPoints } from '../../sets/index.ts'
import { idOfChange, isFirstFile, isReading } from './changes.ts'
import type { Unplaced } from './live-alignment.ts'
import { placesClip } from './moved-time.ts'
import type { Splice } from './moved-time.ts'
import type { UndoScope } from './scope.ts'
import type { StepFollower } from './step-follower.ts'
import { append } from './step-lists.ts'
import type { HistoryStep, StepChange } from './step-lists.ts'

/** What Live itself writes of a clip into which it records. */
const RECORDED_KEYS: ReadonlySet<string> = new Set(['length', 'loopEnd', 'endMarker', 'warps'])

/** What may hold files that the session gets later. */
const HOLDS_FILES: ReadonlySet<NodeType> = new Set(['track', 'return', 'device'])

/** What the person took out of a lane. */
function removedBy(change: DocChange): Pick<Splice, 'id' | 'from' | 'to' | 'removed'> | null {
  if (change.kind === 'splice') return change
  if (change.kind !== 'delete' || !hasPoints(change.node.type)) return null
  return { id: change.node.id, from: -Infinity, to: Infinity, removed: pointsOf(change.node) }
}

/**
 * Whether a file of the device may still be on its way to the session: a preset's sound, which follows its name, or the
 * one that this step replaces, where Live has just brought that back.
 */
const precedesFile = (change: DocChange, now: DocNode | undefined): boolean =>
  now?.type === 'device' &&
  change.kind === 'set' &&
  (change.key === 'name' ||
    (isFileRef(change.value) && !valuesEqual(now.props[change.key], change.value)))

const endOf = ({ props }: DocNode): number => Number(props.start) + Number(props.length)

/** Whether two Arrangement clips overlap or touch, as a take does with whatever it cuts. */
const areSideBySide = (a: DocNode, b: DocNode): boolean =>
  Number(a.props.start) <= endOf(b) && Number(b.props.start) <= endOf(a)

export class StepRecorder {
  private readonly scope: UndoScope
  private readonly follower: StepFollower
  /** The step that an undo makes gathers what that changes: by operations, or through Live. */
  private gathering: HistoryStep | null = null
  /** The same one, once Live tells of steps that the person has made before it came to that undo. */
  private overtaken: HistoryStep | null = null
  /** What Live told together with what is being shared at this instant. */
  private told: Unplaced | null = null

  constructor(scope: UndoScope, follower: StepFollower) {
    this.scope = scope
    this.follower = follower
  }

  /** True when a step was made or changed, other than the one that an undo makes. */
  record(made: readonly DocChange[]): boolean {
    const { ctx, lists } = this.scope
    if (made.some(placesClip)) this.follower.followDrawing(made)
    const changes = made
      .map((change) => this.follower.followTheirTime(this.withPriorValue(change)))
      .filter((change) => !isReading(change, ctx.client.doc) && !this.isRecorded(change))
    if (changes.length === 0) return false
    const { told, taking } = this
    const now = ctx.clock.monotonic()
    if (taking && !told) {
      append(taking, changes, now)
      return false
    }
    if (isFirstFile(made)) return false
    if (told) {
      const step = told.step?.()
      if (step) append(step, changes, step.last)
      else told.changes.push(...changes)
      return step !== undefined
    }
    const take = this.takeBehind(changes)
    const step = take !== undefined && lists.live?.stepOfTake(take)
    if (step) append(step, changes, now)
    else if (lists.live) return lists.live.record(changes)
    else append(lists.stepAt(now), changes, now)
    lists.dropRedo()
    return true
  }

  /** Makes the operations the person's edits. The step gathers what they change; without one, nothing takes them back. */
  apply(ops: DocOp[], step: HistoryStep | null = null): ApplyResult[] {
    const { ctx, workers } = this.scope
    const end = this.gather(step ?? { changes: [], last: ctx.clock.monotonic() })
    try {
      return workers.gate.applyEdits(ops)
    } catch (error) {
      ctx.log.warn('could not apply an undo', { error: messageOf(error) })
      return []
    } finally {
      end()
    }
  }

  /** The same once everyone has heard of this change. By default it counts to the step that gathers now. */
  applySoon(ops: DocOp[], step: HistoryStep | null = this.gathering): void {
    if (ops.length > 0) queueMicrotask(() => this.apply(ops, step))
  }

  /**
   * Has the step gather what changes, until the returned function is called. That gives false when the history was
   * cleared meanwhile.
   */
  gather(step: HistoryStep): () => boolean {
    const before = this.gathering
    this.gathering = step
    return () => {
      if (this.gathering !== step) return false
      this.gathering = before
      return true
    }
  }

  clear(): void {
    this.gathering = null
  }

  /** Live tells of steps of the person's, and then of what these changed. */
  goesOn(): void {
    this.overtaken = this.gathering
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

  /** Live has told of the step, and what it changed, or the sound of what it made, may be still to come. */
  isUnread(step?: HistoryStep): boolean {
    const { ctx, workers, lists } = this.scope
    // What is shared next may be the last thing that the person did.
    if (!lists.live) return workers.capture.isSharing([])
    if (step?.serial === undefined) return false
    // A new device may also give its track an output or its chain a name, and what comes or goes in a rack moves the
    // automation there: Live tells that at once.
    const made = step.changes.flatMap((change) => {
      if ('node' in change && hasPoints(change.node.type))
        return targetOwner(change.node.props.target) ?? []
      const id = idOfChange(change)
      const isMade = change.kind === 'create' && HOLDS_FILES.has(change.node.type)
      const isOfChain = change.kind === 'set' && chainPlaceOf(change.key) !== undefined
      const now = ctx.client.doc.get(id)
      return isMade || isOfChain || precedesFile(change, now) || now?.type === 'track' ? id : []
    })
    if (step.changes.length > 0 && made.length === 0) return false
    return workers.capture.isSharing(made)
  }

  /** The step that an undo makes, unless Live tells of earlier ones. */
  private get taking(): HistoryStep | null {
    return this.gathering === this.overtaken ? null : this.gathering
  }

  private toldNow(): Unplaced {
    const { taking, scope } = this
    const { ctx, lists } = scope
    if (taking) return { changes: [], step: () => taking }
    const now = ctx.clock.monotonic()
    return lists.live?.latest ?? { changes: [], step: () => lists.stepAt(now) }
  }

  /** The document may lack the key's former value, or have another length or other automation than Live had. */
  private withPriorValue(change: DocChange): StepChange {
    const { ctx, workers } = this.scope
    const { capture, presets, reconciler } = workers
    const range = removedBy(change)
    if (range) {
      const { id, from, to } = range
      const removed = ownPoints(range.removed)
      const before = removed.length > 0 && ctx.pointsInLive(id)
      const isShown = !before || samePoints(ownPoints(pointsWithin(before, from, to)), removed)
      return isShown ? change : { ...change, isUnshown: true }
    }
    if (change.kind === 'delete') {
      // Live's own Undo would bring it back without what others changed just before, or what this Live can't load.
      const { node } = change
      const isUnshown =
        ctx.failed.has(node.id) ||
        reconciler.awaits([node.id]) ||
        heldPreset(presets.records, node).behind !== false
      return isUnshown ? { ...change, isUnshown } : change
    }
    if (change.kind !== 'set') return change
    if (change.prev !== undefined && change.key !== 'length') {
      const layout = change.key === 'preset' && capture.rackLayout(change.id)
      return layout ? { ...change, layout } : change
    }
    const prev = capture.priorValue(change.id, change.key)
    if (prev === undefined) return change
    if (change.prev === undefined)
      return valuesEqual(prev, change.value) ? change : { ...change, prev }
    return sameValue(prev, change.prev, change.key) ? change : { ...change, isUnshown: true }
  }

  /** The clip into which Live records, if it has played this note or cuts this clip. */
  private takeBehind([change]: readonly DocChange[]): string | undefined {
    const { ctx, workers } = this.scope
    const { doc } = ctx.client
    const node = 'node' in change! ? change.node : doc.get(change!.id)
    if (node?.type === 'note')
      return workers.capture.wasRecording(node.parent!) ? node.parent! : undefined
    if (node?.type !== 'clip') return undefined
    return workers.capture.takesOn(node.parent!).find((id) => {
      const take = doc.get(id)
      return take !== undefined && areSideBySide(take, node)
    })
  }

  /** What a take has grown to goes with the take, whatever else the person has done since it began. */
  private isRecorded(change: DocChange): boolean {
    if (change.kind !== 'set' || !RECORDED_KEYS.has(change.key)) return false
    return this.scope.workers.capture.wasRecording(change.id)
  }
}
