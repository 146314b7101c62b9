// Points that were drawn in lanes, each known by its text.
import { pointsOf } from '@vantoro/core'
import type { Doc, DocChange, DocOp, Point, SpliceOp } from '@vantoro/core'
import { movedPoint } from '../../context/index.ts'
import type { ChangedTime } from '../../context/index.ts'

/** Points of one lane, each as a text. */
export interface Drawn {
  id: string
  points: ReadonlySet<string>
}

export const asTexts = (points: readonly Point[]): Set<string> => new Set(points.map(String))

export function textsIn(doc: Doc, id: string): Set<string> {
  const lane = doc.get(id)
  return asTexts(lane ? pointsOf(lane) : [])
}

/** What came into lanes. */
export const drawnIn = (changes: readonly DocChange[]): Drawn[] =>
  changes.flatMap((change): Drawn | [] => {
    const [now, before] =
      change.kind === 'create'
        ? [pointsOf(change.node), []]
        : change.kind === 'splice'
          ? [change.points, change.removed]
          : []
    const points = asTexts(now ?? []).difference(asTexts(before ?? []))
    return points.size > 0 ? { id: 'node' in change ? change.node.id : change.id, points } : []
  })

export function pointsIn(op: DocOp): Point[] {
  if (op.op === 'splice') return op.points
  return op.op === 'create' ? ((op.props.points ?? []) as Point[]) : []
}

export const asSplice = (op: DocOp): Pick<SpliceOp, 'from' | 'to' | 'points'> =>
  op.op === 'splice' ? op : { from: -Infinity, to: Infinity, points: pointsIn(op) }

export const movedTexts = (points: ReadonlySet<string>, time: ChangedTime): Set<string> =>
  asTexts([...points].flatMap((text) => movedPoint(text.split(',').map(Number), time)))

/** Whether the operation moved points of the lane with time, or removed its last ones with that. */
export function movesPoints(
  { from, points }: SpliceOp,
  { placeOf }: ChangedTime,
  before: Point[],
): boolean {
  const isGone = ([beat]: Point): boolean => placeOf(beat!) === null
  if (points.length === 0)
    return before.some(isGone) && before.every((point) => isGone(point) === point[0]! >= from)
  const moved = new Set(
    before.flatMap(([beat]) => {
      const place = placeOf(beat!)
      return place === null || place === beat ? [] : place.toFixed(3)
    }),
  )
  return points.some(([beat]) => moved.has(beat!.toFixed(3)))
}
