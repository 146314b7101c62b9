// What the session refused is no step of the person's, also where somebody else has done the same.
import { isArrangementClip, pointsOf, valuesEqual } from '@vantoro/core'
import type { Doc, DocOp } from '@vantoro/core'
import { movedAsOne, pointsBeside } from '../../context/index.ts'
import { isDoneBy } from './changes.ts'
import { hasStayed } from './moved-time.ts'
import type { Splice } from './moved-time.ts'
import type { HistoryStep, StepChange, StepLists } from './step-lists.ts'

const PLACE = ['start', 'length', 'startMarker', 'time']

/** Of clips in time, a gesture is refused whole. */
export const isForgotten = (op: DocOp): boolean =>
  op.op === 'set' ? PLACE.some((key) => key in op.props) : op.op !== 'create'

/** `busy`: what somebody else was editing. Returns the lanes that steps had moved with time: the app does so again. */
export function forgetRefused(
  lists: StepLists,
  busy: readonly DocOp[],
  doc: Doc,
): Map<string, HistoryStep> {
  const movedAgain = new Map<string, HistoryStep>()
  const refused = busy.filter(isForgotten)
  const deleted = new Set<string | null>(
    refused.flatMap(({ op, id }) => (op === 'delete' ? id : [])),
  )
  for (const which of ['undo', 'redo'] as const)
    for (const step of Array.from(lists[which])) {
      // The session has taken the new clip, and the app makes room for it anew.
      const isPut = step.changes.some(
        (change) => change.kind === 'create' && isArrangementClip(doc.get(change.node.id)),
      )
      const changes = step.changes.flatMap((change): StepChange | [] => {
        if (isPut && makesRoom(change) && busy.some((op) => isDoneBy(op, change))) return []
        if (change.kind === 'splice') {
          // An Undo took back what the session hasn't taken either.
          if (!isDrawnBy(change, refused) || (step.made && isThere(change, doc))) return change
          const hasMoved = !step.changes.some((one) => hasStayed(one, doc))
          if (hasMoved && movedAsOne(step.changes, doc)) movedAgain.set(change.id, step)
          return []
        }
        // What is gone all the same, somebody else has deleted or put into another clip.
        if (change.kind === 'delete') {
          const { id, parent } = change.node
          // What was inside follows.
          if (deleted.has(parent)) deleted.add(id)
          return deleted.has(id) ? [] : change
        }
        return change
      })
      if (step.changes.every((change, at) => change === changes[at])) continue
      step.changes = changes
      step.turned = undefined
      if (changes.length === 0) lists.remove(which, step)
    }
  return movedAgain
}

/** Whatever others have drawn beside it. */
function isThere({ id, points, removed }: Splice, doc: Doc): boolean {
  const lane = doc.get(id)
  const present = lane ? pointsOf(lane) : []
  const gone = pointsBeside(removed, points)
  return (
    pointsBeside(points, present).length === 0 && pointsBeside(gone, present).length === gone.length
  )
}

const makesRoom = (change: StepChange): boolean =>
  change.kind === 'create' || (change.kind === 'set' && PLACE.includes(change.key))

/** Whether one of the operations has drawn that. */
export const isDrawnBy = (
  { id, from, to, points, isUnshown }: Splice,
  ops: readonly DocOp[],
): boolean =>
  ops.some(
    (op) =>
      op.op === 'splice' &&
      op.id === id &&
      valuesEqual(op.points, points) &&
      // It may have followed others' time since.
      (isUnshown || (op.from === from && op.to === to)),
  )
