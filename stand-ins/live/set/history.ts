// Live's undo history: one list for everybody who changes the Set. A step is what changed, so taking
// it back is doing the opposite in reverse; that again is a step, for redo.
import { asText } from './objects.ts'
import { type NewId, envelopeId } from '@vantoro/core'
import { Reverser } from './reverser.ts'
import type { By, Change, LiveObject } from './objects.ts'
import { returnOfKey } from './references.ts'
import type { Tree } from './tree.ts'

export type Which = 'undo' | 'redo'

export interface Step {
  serial: number
  kind: Exclude<By, 'live'>
  text: string
  changes: Change[]
  /** Takes back, or makes again, what it changed outside the tree. */
  beside?: (which: Which) => void
}

const STEPS_KEPT = 500

const emptyValue = (key: string): [] | false | null =>
  key === '_automated' ? [] : key.startsWith('ov:') ? false : null

export class History {
  /** The newest step ever made. */
  serial = 0
  /** A gesture is in progress: its step still grows. */
  open = false
  private readonly steps: Record<Which, Step[]> = { undo: [], redo: [] }
  private readonly backwards: Reverser

  constructor(newId: NewId) {
    this.backwards = new Reverser(({ id, type, parent, props }) => {
      if (type === 'envelope') return envelopeId(parent!, asText(props.target))
      return type === 'track' || type === 'return' ? id : newId(12)
    })
  }

  top(which: Which): Step | undefined {
    return this.steps[which].at(-1)
  }

  /** The steps made after this one that can still be taken back. */
  since(serial: number): Step[] {
    return this.steps.undo.filter((step) => step.serial > serial)
  }

  /** Adds to the step on top when that is the same hand's and goes on, or to that which made an object; or begins one. */
  record(
    kind: Step['kind'],
    text: string,
    changes: readonly Change[],
    goesOn: boolean | LiveObject,
  ): Step {
    const top = this.top('undo')
    const going =
      typeof goesOn === 'object'
        ? this.steps.undo.findLast((step) =>
            step.changes.some((change) => change.what === 'added' && change.object === goesOn),
          )
        : goesOn && top?.kind === kind && top
    if (going) {
      for (const change of changes) going.changes.push(change)
      return going
    }
    const step = { serial: ++this.serial, kind, text, changes: [...changes] }
    this.steps.undo.push(step)
    if (this.steps.undo.length > STEPS_KEPT) this.steps.undo.shift()
    this.steps.redo = []
    return step
  }

  /** Takes the top step back, or makes it again; `made` are the changes that this causes. */
  take(which: Which, tree: Tree, made: readonly Change[]): Step | null {
    const step = this.steps[which].pop()
    if (!step) return null
    this.backwards.run(step.changes, tree)
    step.beside?.(which)
    // What an object had once it has permanently, empty if need be: the app can't be told otherwise.
    for (const change of made) {
      if (change.what !== 'set' || change.after !== undefined) continue
      // But a send's keys go with its return.
      const returnId = returnOfKey(change.key)
      if (returnId !== undefined && !tree.has(returnId)) continue
      if (!(change.key in change.object.props))
        tree.set(change.object, change.key, emptyValue(change.key))
    }
    step.changes = [...made]
    this.steps[which === 'undo' ? 'redo' : 'undo'].push(step)
    return step
  }
}
