// The steps from before somebody inserted or deleted time go on to mean the same place in the song.
import { isArrangementClip } from '@vantoro/core'
import type { Doc, DocChange, Point } from '@vantoro/core'
import { SAME_BEAT, movedAsOne, movedBeat, movedPlace } from '../../context/index.ts'
import type { MovedTime } from '../../context/index.ts'
import type { HistoryStep } from './step-lists.ts'

/** Returns the same as it would have been before the step, which may have moved time itself. */
export function followTime(step: HistoryStep, time: MovedTime, doc: Doc): MovedTime {
  const own = movedAsOne(step.changes, doc)
  // A place in the song as the step left it.
  const isAfterOwn = own !== null && time.from > own.from + Math.min(0, own.by) + SAME_BEAT
  const former = isAfterOwn ? { ...time, from: Math.max(own.from, time.from - own.by) } : time
  const follow = (change: DocChange): DocChange => {
    if (change.kind === 'create' || change.kind === 'delete') {
      const { node } = change
      if (!isArrangementClip(node)) return change
      const start = movedPlace(node.props.start, change.kind === 'create' ? time : former)
      return { ...change, node: { ...node, props: { ...node.props, start } } }
    }
    const now = doc.get(change.id)
    if (change.kind === 'set' && change.key === 'start' && isArrangementClip(now))
      return {
        ...change,
        value: movedPlace(change.value, time),
        prev: movedPlace(change.prev, former),
      }
    if (change.kind !== 'splice' || now?.type !== 'lane') return change
    const drawn = (points: Point[], by: MovedTime): Point[] =>
      points.map(([beat, ...values]) => [movedBeat(beat!, by), ...values])
    return {
      ...change,
      from: movedBeat(change.from, time),
      to: movedBeat(change.to, time),
      points: drawn(change.points, time),
      removed: drawn(change.removed, former),
    }
  }
  step.changes = step.changes.map(follow)
  return former
}
