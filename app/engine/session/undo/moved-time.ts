// The steps from before somebody inserted or deleted time go on to mean the same place in the song.
import { isArrangementClip } from '@vantoro/core'
import type { Doc, DocChange, DocNode, Point } from '@vantoro/core'
import { SAME_BEAT, movedAsOne, movedBeat, movedTime } from '../../context/index.ts'
import type { MovedTime } from '../../context/index.ts'
import type { HistoryStep } from './step-lists.ts'

type Move = (beat: number) => number

/** Where what lay at a beat is now that somebody has inserted or deleted time. */
const moveOf =
  ({ from, by }: MovedTime): Move =>
  (beat) =>
    beat > from - SAME_BEAT ? beat + by : Math.min(beat, from + by)

/** The last step is the latest. */
export function followTime(steps: readonly HistoryStep[], time: MovedTime, doc: Doc): void {
  const known = steps.flatMap(({ changes }) =>
    changes.flatMap((change) => ('node' in change ? change.node : [])),
  )
  // A step may have moved what a later one deleted.
  const clips = new Set(known.filter(isArrangementClip).map(({ id }) => id))
  const isClip = (id: string): boolean => clips.has(id) || isArrangementClip(doc.get(id))
  steps.reduceRight((move, step) => followMove(step, move, doc, isClip), moveOf(time))
}

/** Returns where things went in the song as it was before the step, which may have moved time itself. */
function followMove(
  step: HistoryStep,
  move: Move,
  doc: Doc,
  isClip: (id: string) => boolean,
): Move {
  const own = movedAsOne(step.changes, doc)
  // Where the step deleted time, which comes back there.
  const seam = own ? own.from + Math.min(0, own.by) : Infinity
  const former: Move = (beat) => {
    if (!own || beat < seam - SAME_BEAT) return move(beat)
    if (beat < own.from - SAME_BEAT) return beat + move(seam) - seam
    return move(beat + own.by) - own.by
  }
  const follow = (change: DocChange): DocChange => {
    if (change.kind === 'create' || change.kind === 'delete') {
      const { node } = change
      if (!isArrangementClip(node)) return change
      const start = (change.kind === 'create' ? move : former)(Number(node.props.start))
      return { ...change, node: { ...node, props: { ...node.props, start } } }
    }
    if (change.kind === 'set' && change.key === 'start' && isClip(change.id))
      return { ...change, value: move(Number(change.value)), prev: former(Number(change.prev)) }
    if (change.kind !== 'splice' || doc.get(change.id)?.type !== 'lane') return change
    const drawn = (points: Point[], by: Move): Point[] =>
      points.map(([beat, ...values]) => [by(beat!), ...values])
    return {
      ...change,
      from: move(change.from),
      to: move(change.to),
      points: drawn(change.points, move),
      removed: drawn(change.removed, former),
    }
  }
  step.changes = step.changes.map(follow)
  return former
}

/** What others have put behind time that a step inserted or deleted goes back with all the rest. */
export function followPlaced(
  steps: readonly HistoryStep[],
  clips: readonly DocNode[],
  doc: Doc,
): void {
  let starts = new Map(clips.map(({ id, props }) => [id, Number(props.start)]))
  for (const step of steps.toReversed()) {
    const time = movedTime(step.changes, doc, starts.keys())
    if (!time) continue
    const { by } = time
    // Whoever works in inserted time keeps it.
    const from = by > 0 ? movedAsOne(step.changes, doc)!.from : time.from
    const back = { from: from + by, by: -by }
    const former = new Map(Array.from(starts, ([id, start]) => [id, movedBeat(start, back)]))
    const others = step.changes.filter(
      (change) => change.kind !== 'set' || change.key !== 'start' || !starts.has(change.id),
    )
    const moves = Array.from(starts).flatMap(([id, value]): DocChange[] => {
      const prev = former.get(id)!
      return prev === value ? [] : [{ kind: 'set', id, key: 'start', value, prev }]
    })
    step.changes = [...others, ...moves]
    step.turned = undefined
    starts = former
  }
}
