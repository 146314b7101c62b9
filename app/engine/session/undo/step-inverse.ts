// The operations that take back a step, as the song and the steps beside it are now.
import { valuesEqual } from '@vantoro/core'
import type { DocOp, Json, SyncClient } from '@vantoro/core'
import { joinParts } from './cut-ends.ts'
import { withDrawn } from './moved-time.ts'
import { planInverse } from './plan-inverse.ts'
import type { InversePlan } from './plan-inverse.ts'
import type { UndoScope } from './scope.ts'
import type { HistoryStep, StepChange, StepLists } from './step-lists.ts'
import { followTrimmed } from './trimmed-clips.ts'

type SetChange = Extract<StepChange, { kind: 'set' }>

export function inverseOf(step: HistoryStep, { ctx, workers, lists }: UndoScope): InversePlan {
  const { client } = ctx
  const { doc } = client
  const changes = [
    ...step.changes.filter(({ isTheirs }) => !isTheirs),
    ...untold(step, lists, client),
  ]
  const own = followTrimmed(joinParts(withDrawn({ ...step, changes }, doc), doc), doc)
  const { ops, kept } = planInverse(own, doc, (id) => workers.capture.rackLayout(id))
  const left = ops.filter((op) => !isDisputed(op, client))
  const theirs = step.changes.filter(({ isTheirs }) => isTheirs).length
  return { ops: left, kept: kept + theirs + ops.length - left.length }
}

const placeOf = (one: StepChange): string => (one.kind === 'set' ? `${one.id} ${one.key}` : '')

/** What Live took back with the step, or made again, and is yet to tell. */
export function untoldOf({ undone = [], changes }: HistoryStep): SetChange[] {
  const told = new Set(undone.length > 0 ? changes.map(placeOf) : [])
  return undone.filter((one): one is SetChange => one.kind === 'set' && !told.has(placeOf(one)))
}

/** What Live has taken back since in the same places, and is yet to tell: a sound is shared later. */
export function untold(
  step: HistoryStep,
  { undo, redo }: StepLists,
  { doc }: SyncClient,
): SetChange[] {
  const taken = (undo.includes(step) ? redo : undo).flatMap((one) => untoldOf(one).toReversed())
  if (taken.length === 0) return []
  const places = new Set(step.changes.map(placeOf))
  const before = new Map<string, Json | undefined>()
  // The latest comes first.
  const found = taken.filter((one) => {
    const place = placeOf(one)
    if (!places.has(place)) return false
    const now = before.has(place) ? before.get(place) : doc.get(one.id)?.props[one.key]
    if (!valuesEqual(now, one.value)) return false
    before.set(place, one.prev)
    return true
  })
  return found.reverse()
}

/** `made` took back what was untold, too. Each step of that makes its own part again. */
export function shareOut(
  made: HistoryStep,
  wereUntold: readonly SetChange[],
  { undo, redo }: StepLists,
): void {
  for (const one of wereUntold.toReversed()) {
    const { id, key, prev, layout } = one
    const at = made.changes.findIndex((of) => of.kind === 'set' && of.id === id && of.key === key)
    const change = made.changes[at]
    const step = [...undo, ...redo].find(({ undone }) => undone?.includes(one))
    if (change?.kind !== 'set' || !step || prev === undefined) continue
    step.changes.push({ ...change, value: prev })
    made.changes[at] = { ...change, prev, ...(layout !== undefined && { layout }) }
  }
}

/** Others have deleted it, and only the person's undecided version has it: an edit would decide. */
function isDisputed(op: DocOp, client: SyncClient): boolean {
  const isEdit = op.op === 'set' || op.op === 'move' || op.op === 'splice'
  return isEdit && !client.confirmedDoc.has(op.id) && client.holdsTouchedBy(op).length > 0
}
