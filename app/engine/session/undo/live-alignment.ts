// Makes the person's steps follow Live's own undo steps one for one. Changes wait with the report that
// they followed until a later report says which of Live's steps recorded them.
import { dropOldest } from '@vantoro/core'
import type { Clock, DocChange } from '@vantoro/core'
import { haveMoved } from '../../context/index.ts'
import type { StepKind, UndoHist } from '../../live/index.ts'
import { append } from './step-lists.ts'
import type { HistoryStep, StepLists, Which } from './step-lists.ts'

const LIVE_KEEP = 1024
const TICK_WAIT_MS = 600

/** Own changes whose step isn't known yet. */
export interface Unplaced {
  changes: DocChange[]
  /** Once they were placed: the step of what Live told with them. */
  step?: () => HistoryStep
}

/** The own changes that followed one report. */
interface LiveTick extends Unplaced {
  /** Live's serial when the report came. */
  serial: number
  at: number
  target: HistoryStep | null
  /** The first script step of a report that held no step of the person's. */
  scripts?: number | undefined
  /** The report came without changes, so none belong to it. */
  alone?: boolean | undefined
}

/** What came before the report of the step that it belongs to. */
interface EarlyChanges extends Unplaced {
  at: number
  /** Takes them when no step is reported soon. */
  target: HistoryStep | null
}

/** Live's script tells of automation beside its other changes, so the report may come only after it. */
export const isAutomation = (change: DocChange): boolean =>
  change.kind === 'splice' ||
  ('node' in change && (change.node.type === 'lane' || change.node.type === 'envelope'))

const isMove = (change: DocChange): boolean => change.kind === 'set' && change.key === 'start'

/** Automation follows its clips a moment later. */
const hasFollowed = (change: DocChange): boolean =>
  change.kind === 'splice' && haveMoved(change.removed, change.points)

export class LiveAlignment {
  /** The latest report. */
  report: UndoHist
  /** Takes the changes that match no step of Live's. */
  target: HistoryStep | null
  /** Batches in a row that came without a report. */
  private missed = 0
  /** What the latest batch brought belongs to a step that Live is yet to report. */
  private isAhead = false

  private readonly lists: StepLists
  private readonly clock: Clock
  private serial: number
  private readonly steps = new Map<number, { kind: StepKind; text?: string }>()
  /** By the report's sequence number. */
  private readonly ticks = new Map<number, LiveTick>()
  private early: EarlyChanges | null = null
  /** The step that moved clips last. */
  private moved: HistoryStep | null = null
  private movedAt = -Infinity

  constructor(first: UndoHist, lists: StepLists, clock: Clock) {
    this.lists = lists
    this.clock = clock
    this.report = first
    this.serial = first.serial
    this.target = lists.undo.at(-1) ?? null
  }

  /** True when a step was made or changed. */
  take(report: UndoHist): boolean {
    const { seq, serial, ack, alone } = report
    const now = this.clock.monotonic()
    const before = this.serial
    this.serial = Math.max(before, serial)
    this.report = report
    this.missed = 0
    this.isAhead = false
    let changed = this.learnSteps(report)
    const made = report.steps.findLast((step) => step.kind === 'person' && step.serial > before)
    if (this.placeEarly(made?.serial)) changed = true
    if (ack && this.placeTicks(ack.seq, ack.serial)) changed = true
    if (this.placeOverdue(before)) changed = true
    if (!this.ticks.has(seq)) {
      const byPerson = report.steps.some(({ kind }) => kind === 'person')
      const scripts = byPerson
        ? undefined
        : report.steps.find(({ kind }) => kind === 'script')?.serial
      this.ticks.set(seq, { serial, at: now, changes: [], target: this.target, scripts, alone })
    }
    return changed
  }

  /** A batch comes without a report. Returns how many have in a row. */
  miss(): number {
    this.isAhead = !this.awaitsChanges
    return ++this.missed
  }

  /**
   * Which key has taken something that the app had written, since the report before this one: Live's own Undo takes
   * whatever came last. Only Live's steps tell that from an edit, such as the deletion of a track that has just come.
   */
  othersTakenSince(before: UndoHist): Which | null {
    const { redo, steps, top } = this.report
    if (redo === before.redo || steps.length > 0) return null
    const which = redo > 0 && (before.redo === 0 || redo < before.redo) ? 'undo' : 'redo'
    const [from, to] = which === 'undo' ? [redo, before.top] : [before.redo, top]
    const isTaken = (serial: number): boolean => serial >= from && serial <= to
    // One that came and went since then is never told.
    if (from > before.serial) return which
    const isWritten = this.steps
      .entries()
      .some(([serial, { kind }]) => isTaken(serial) && (kind === 'script' || kind === 'helper'))
    return isWritten ? which : null
  }

  /** Whether moved clips wait for a later report. */
  get awaitsMoves(): boolean {
    return this.ticks.values().some(({ changes }) => changes.some(isMove))
  }

  /** False while the changes wait for a later report. */
  record(changes: readonly DocChange[]): boolean {
    // Live may tell at once of automation that moved and of what was drawn since.
    const followed = changes.filter(hasFollowed)
    const isPlaced = followed.length > 0 ? this.recordFollowed(followed) : null
    const others = isPlaced === null ? changes : changes.filter((one) => !followed.includes(one))
    if (others.length === 0) return isPlaced === true
    return this.recordOthers(others) || isPlaced === true
  }

  /** Live adds to the step that a take began with, whatever else happens meanwhile, until it tells of another one. */
  stepOfTake(clip: string): HistoryStep | undefined {
    if (this.isAhead || this.report.steps.some(({ kind }) => kind !== 'script')) return undefined
    return this.lists.undo.findLast(({ changes }) =>
      changes.some(
        (one) => one.kind === 'create' && (one.node.id === clip || one.node.parent === clip),
      ),
    )
  }

  /** Where changes belong of which Live tells at this moment. */
  get latest(): Unplaced {
    if (this.isAhead) return this.openEarly()
    const { freshTick, target } = this
    if (freshTick && !freshTick.alone) return freshTick
    const step = target && this.lists.has(target) ? target : undefined
    return { changes: [], step: () => step ?? this.targetStep() }
  }

  /** Null where no clips have just moved. */
  private recordFollowed(changes: readonly DocChange[]): boolean | null {
    const now = this.clock.monotonic()
    const moving = [...this.ticks.values()].findLast(
      (one) => now - one.at <= TICK_WAIT_MS && one.changes.some(isMove),
    )
    if (moving) {
      for (const change of changes) moving.changes.push(change)
      return false
    }
    const { moved } = this
    const isLate = now - this.movedAt > 2 * TICK_WAIT_MS
    if (!moved || isLate || !this.lists.has(moved)) return null
    append(moved, changes, moved.last)
    return true
  }

  /** A copy has its automation from the start: the person may have gone on before Live tells of that. */
  private recordCopied(change: DocChange): boolean {
    if (change.kind !== 'create' || !isAutomation(change)) return false
    const { parent } = change.node
    const since = this.clock.monotonic() - TICK_WAIT_MS
    const hasMade = ({ changes }: Pick<Unplaced, 'changes'>): boolean =>
      changes.some((one) => one.kind === 'create' && one.node.id === parent)
    const tick = [...this.ticks.values()].findLast((one) => one.at >= since && hasMade(one))
    tick?.changes.push(change)
    if (tick) return true
    const step = this.lists.undo.findLast((one) => one.last >= since && hasMade(one))
    if (step) append(step, [change], step.last)
    return step !== undefined
  }

  private get freshTick(): LiveTick | undefined {
    const tick = this.ticks.get(this.report.seq)
    return tick && this.clock.monotonic() - tick.at <= TICK_WAIT_MS ? tick : undefined
  }

  /** The step that was just reported has none yet. */
  private get awaitsChanges(): boolean {
    return (
      this.freshTick?.changes.length === 0 &&
      this.target?.serial === this.report.top &&
      this.target.changes.length === 0
    )
  }

  private recordOthers(changes: readonly DocChange[]): boolean {
    const now = this.clock.monotonic()
    if (this.isAhead || (!this.awaitsChanges && changes.every(isAutomation))) {
      const drawn = changes.filter((change) => !this.recordCopied(change))
      if (drawn.length > 0) this.openEarly().changes.push(...drawn)
      return drawn.length < changes.length
    }
    const { freshTick } = this
    if (freshTick && !freshTick.alone) {
      for (const change of changes) freshTick.changes.push(change)
      return false
    }
    if (this.ticks.has(this.report.seq)) this.placeTicks(this.report.seq, this.serial)
    append(this.targetStep(), changes, now)
    return true
  }

  private openEarly(): EarlyChanges {
    const now = this.clock.monotonic()
    if (this.early && now - this.early.at > TICK_WAIT_MS) this.placeEarly()
    return (this.early ??= { at: now, changes: [], target: this.target })
  }

  /** Places what no report has followed for long. Later changes may still belong to a step that is yet to come. */
  placeOverdue(serial = this.serial): boolean {
    const now = this.clock.monotonic()
    if (this.early && now - this.early.at > TICK_WAIT_MS) this.placeEarly()
    const overdue = [...this.ticks].findLast(([, { at }]) => now - at > TICK_WAIT_MS)
    return overdue !== undefined && this.placeTicks(overdue[0], serial)
  }

  /** Places all that waits. Changes that still arrive for the latest report wait anew. */
  placeAll(): void {
    this.placeEarly()
    this.placeReported()
  }

  /** Leaves what was done so lately that Live is yet to report its step: no earlier one may take it along. */
  placeReported(): void {
    const { seq } = this.report
    const current = this.ticks.get(seq)
    if (!this.isAhead) this.placeEarly()
    this.placeTicks(Infinity, this.serial)
    if (!current) return
    const { serial, target } = this
    this.ticks.set(seq, {
      serial,
      at: this.clock.monotonic(),
      changes: [],
      target,
      alone: current.alone,
    })
  }

  clear(): void {
    this.ticks.clear()
    this.early = null
    this.moved = null
    this.target = null
  }

  targetStep(): HistoryStep {
    const { lists } = this
    if (this.target && lists.has(this.target)) return this.target
    return (this.target = lists.open({ changes: [], last: this.clock.monotonic() }))
  }

  private learnSteps({ steps, top, topText }: UndoHist): boolean {
    let changed = false
    for (const { serial, ...step } of steps) {
      if (this.steps.has(serial)) continue
      this.steps.set(serial, step)
      if (step.kind !== 'person') continue
      this.stepFor(serial)
      changed = true
    }
    const newest = this.lists.undo.at(-1)
    if (newest?.serial === top && newest.text === undefined && topText) {
      newest.text = topText
      changed = true
    }
    dropOldest(this.steps, LIVE_KEEP)
    return changed
  }

  /** `serial`: the step that Live has just reported. */
  private placeEarly(serial?: number): boolean {
    const { early } = this
    if (!early) return false
    this.early = null
    const { at, target, changes } = early
    const now = this.clock.monotonic()
    // What Live's own Undo did to automation is told just after it, and may be heard once the person goes on.
    const isUndos = target?.undone?.some(isAutomation) && !target.changes.some(isAutomation)
    const step =
      serial !== undefined && now - at <= TICK_WAIT_MS && !isUndos
        ? this.stepFor(serial)
        : target && (target.spent || this.lists.has(target))
          ? target
          : undefined
    early.step = () => step ?? this.targetStep()
    if (changes.length > 0) append(early.step(), changes, now)
    return changes.length > 0
  }

  private placeTicks(upToSeq: number, serial: number): boolean {
    let placed = false
    for (const [seq, tick] of this.ticks) {
      if (seq > upToSeq) break
      this.ticks.delete(seq)
      tick.step = this.stepOfTick(tick, serial)
      if (tick.changes.length === 0) continue
      const step = tick.step()
      append(step, tick.changes, this.clock.monotonic())
      if (tick.changes.some(isMove)) [this.moved, this.movedAt] = [step, tick.at]
      placed = true
    }
    return placed
  }

  private stepOfTick(tick: LiveTick, upTo: number): () => HistoryStep {
    const { lists } = this
    const { target } = tick
    let script: number | undefined
    const recorded = [...this.steps].filter(([serial]) => serial > tick.serial && serial <= upTo)
    for (const [serial, { kind }] of recorded.sort(([a], [b]) => a - b)) {
      if (kind === 'script') script ??= serial
      if (kind === 'unknown') return () => this.stepFor(serial, true)
      const own = kind === 'person' && lists.undo.find((step) => step.serial === serial)
      if (own) return () => own
    }
    const inferred = script ?? tick.scripts
    if (inferred !== undefined && !target?.made) return () => this.stepFor(inferred, true)
    if (target && lists.has(target)) return () => target
    // They belong to a step that can no longer be redone, and go with it.
    if (target?.spent) return () => ({ changes: [], last: 0 })
    return () => this.targetStep()
  }

  private stepFor(serial: number, inferred = false): HistoryStep {
    const { lists } = this
    const known = lists.undo.find((step) => step.serial === serial)
    if (known) return known
    const text = this.steps.get(serial)?.text
    const step = {
      changes: [],
      last: this.clock.monotonic(),
      serial,
      text,
      ...(inferred && { inferred }),
    }
    lists.open(step, lists.undo.findLastIndex((other) => (other.serial ?? 0) <= serial) + 1)
    if (lists.undo.at(-1) === step) this.target = step
    return step
  }
}
