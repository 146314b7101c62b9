// The person's own changes as undo and redo steps, within a bound, and their labels.
import { describeChanges } from '@vantoro/core'
import type { Doc, DocChange } from '@vantoro/core'
import type { LiveAlignment } from './live-alignment.ts'
import { UnansweredUndos } from './unanswered-undos.ts'

const LABEL_CHANGES = 300
const QUIET_MS = 700
const MOST_STEPS = 200
const MOST_CHANGES = 100_000

export type Which = 'undo' | 'redo'

/** A clip that the step cut off another, and by how many beats it moved that part. */
export interface CutOff {
  id: string
  shift: number
  /** Others' time has come or gone in front of it: what the clip plays before that. */
  until?: number
}

/**
 * `isUnshown`: Live had another value than the session before, and its own Undo would put that back.
 * `isOthers`: drawn since by others, where the step had moved time; `at`: when that came.
 * `isTheirs`: others had done just that before the session had it.
 * `cutOff`: of a clip's length: what the step cut off there.
 * `partOf`: of a deleted clip: the one off which others' time has cut it.
 * `cutFrom`: of a clip: the one of the step that others have cut it off.
 * `layout`: of a rack's contents: the layout of the former ones, which automation inside it is named by.
 */
export type StepChange = DocChange & {
  isUnshown?: true
  isOthers?: true
  at?: number
  isTheirs?: true
  cutOff?: CutOff
  partOf?: string
  cutFrom?: string
  layout?: string
}

export interface HistoryStep {
  changes: StepChange[]
  /** By object and key: the place of its change, since an object was last made, moved or deleted. */
  turned?: Map<string, number> | undefined
  /** Of a step that moved clips as one: those that others have put into the song since. */
  later?: Set<string>
  /** The time of the latest change. */
  last: number
  /** The step of Live's own undo history that this one stands for, and Live's name for it. */
  serial?: number | undefined
  text?: string | undefined
  /** `labelAt`: the number of changes that the label was made for. */
  label?: string
  labelAt?: number
  /** Live didn't mark its step as the person's: never undone through Live. */
  inferred?: true
  /** Produced by an undo or a redo. */
  made?: true
  /** Produced by Live's own Undo, so Live's Redo can bring it back. */
  live?: true | undefined
  /** Live took the step back before all of it was shared. */
  isPart?: true
  /** Of one that Live's own Undo or Redo made: what that took back. */
  undone?: readonly StepChange[]
  /** Dropped from the redo list. */
  spent?: true
}

/** A turned knob is one change: its first value and its last. So are several that are turned at once. */
export function append(step: HistoryStep, changes: readonly DocChange[], now: number): void {
  for (const change of changes) {
    // Clips that changed places go back one after another.
    if (change.kind === 'set' && change.key !== 'scene') {
      const control = `${change.id} ${change.key}`
      const turned = (step.turned ??= new Map()).get(control)
      const first = turned === undefined ? undefined : step.changes[turned]
      if (turned !== undefined && first?.kind === 'set') {
        const { prev: _, ...folded } = change
        step.changes[turned] = {
          ...folded,
          ...('prev' in first && { prev: first.prev }),
          ...(first.isUnshown && { isUnshown: true }),
          ...(first.layout !== undefined && { layout: first.layout }),
        }
        continue
      }
      step.turned.set(control, step.changes.length)
    } else step.turned = undefined
    step.changes.push(change)
  }
  step.last = now
}

export function describe(step: HistoryStep, doc: Doc): string | undefined {
  const own = step.changes.slice(0, LABEL_CHANGES).filter(({ isOthers }) => !isOthers)
  const [first, second] = describeChanges(doc, own, 2)
  return second === undefined ? first : `${first} and more`
}

export function freshLabel(step: HistoryStep, doc: Doc): string {
  // Its changes are the opposite of what the person did, and will do again.
  if (step.made && step.label) return step.label
  const unnamed = step.serial === undefined ? 'your last change' : 'your last change in Live'
  step.labelAt = step.changes.length
  return (step.label = describe(step, doc) ?? step.text ?? unnamed)
}

/** Describing a step that still grows with every edit would cost more than the edit. */
export function labelNow(step: HistoryStep, doc: Doc, now: number): string {
  const stands = now - step.last < QUIET_MS || step.labelAt === step.changes.length
  return step.text ?? (stands ? step.label : undefined) ?? freshLabel(step, doc)
}

/** What is to gather the changes that take the step back. */
export const stepMadeFrom = ({ label, text }: HistoryStep, now: number): HistoryStep => ({
  changes: [],
  last: now,
  made: true,
  text,
  ...(label && { label }),
})

export class StepLists {
  /** False: the person wants no steps. */
  isOn: boolean
  /** Oldest first: the last one is the next to be taken. */
  readonly undo: HistoryStep[] = []
  readonly redo: HistoryStep[] = []
  /** Knows Live's own steps; null where Live doesn't tell of them. */
  live: LiveAlignment | null = null
  readonly unanswered = new UnansweredUndos()

  constructor(isOn: boolean) {
    this.isOn = isOn
  }

  has(step: HistoryStep): boolean {
    return this.undo.includes(step) || this.redo.includes(step)
  }

  /** A new step of the person's ends what could be redone. */
  open(step: HistoryStep, place = this.undo.length): HistoryStep {
    this.undo.splice(place, 0, step)
    this.dropRedo()
    return step
  }

  /** Where Live doesn't tell of its steps, a quiet time ends one. */
  stepAt(time: number): HistoryStep {
    const place = this.undo.findLastIndex(({ last }) => last <= time)
    const step = this.undo[place]
    if (step && time - step.last <= QUIET_MS) return step
    return this.open({ changes: [], last: time }, place + 1)
  }

  /** The step leaves its list, and what taking it back changed enters the other. */
  replace(which: Which, step: HistoryStep, made: HistoryStep | null): void {
    this.remove(which, step)
    if (!made) return
    this[which === 'undo' ? 'redo' : 'undo'].push(made)
    this.unanswered.note(which, step, made)
    if (this.live) this.live.target = made
  }

  remove(which: Which, step: HistoryStep): void {
    const place = this[which].lastIndexOf(step)
    if (place >= 0) this[which].splice(place, 1)
  }

  /** What was to take it back has failed. */
  putBack(which: Which, step: HistoryStep, made: HistoryStep): void {
    this.remove(which === 'undo' ? 'redo' : 'undo', made)
    this[which].splice(this[which].findLastIndex(({ last }) => last <= step.last) + 1, 0, step)
  }

  dropRedo(): void {
    for (const step of this.redo.splice(0)) step.spent = true
  }

  /** The newest step stays, however large. */
  trim(): void {
    const { undo } = this
    let changes = undo.reduce((sum, step) => sum + step.changes.length, 0)
    while (undo.length > 1 && (undo.length > MOST_STEPS || changes > MOST_CHANGES)) {
      changes -= undo.shift()!.changes.length
    }
  }

  clear(): void {
    this.undo.length = this.redo.length = 0
    this.unanswered.clear()
    this.live?.clear()
  }
}
