// One side drew automation while the other inserted or deleted time: the points go where they were meant.
import { SONG_ID, applySplice, diffPoints, pointsEqual } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import { pointsOf } from '../document/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { movedTime } from './followed-time.ts'
import type { MovedTime } from './followed-time.ts'
import { compareDrawn } from './merge-points.ts'
import type { MergeSettings } from './types.ts'

export interface LaneSides {
  base: Doc
  mine: Doc
  /** The session whose time the person's lanes have followed: they do so once, however often they are merged. */
  timeOf?: Doc | undefined
}

export const lanesUnlike = (base: Doc, other: Doc): DocNode[] =>
  other
    .children(SONG_ID)
    .flatMap(({ id }) => other.children(id, 'lane'))
    .filter((lane) => lane !== base.get(lane.id))

export const pointsIn = (doc: Doc, id: string): Point[] => {
  const lane = doc.get(id)
  return lane ? pointsOf(lane) : []
}

/** Nothing of what lay in deleted time. */
export function movedPoint(
  [beat, ...values]: Point,
  { placeOf }: Pick<MovedTime, 'placeOf'>,
): Point[] {
  const place = placeOf(beat!)
  return place === null ? [] : [[place, ...values]]
}

export const movedPoints = (points: readonly Point[], time: Pick<MovedTime, 'placeOf'>): Point[] =>
  points.flatMap((point) => movedPoint(point, time))

/** Whether automation moved with the clips, which may have been dragged. Of a lane without any there, its track's tell. */
export function wentAlong(
  { id, parent }: DocNode,
  base: Doc,
  moved: Doc,
  time: MovedTime,
): boolean {
  const wordOf = (point: Point): string => point.map((value) => value.toFixed(3)).join()
  const before = pointsIn(base, id)
  const now = new Set(pointsIn(moved, id).map(wordOf))
  const found = (points: Point[]): number => points.filter((point) => now.has(wordOf(point))).length
  const went = found(movedPoints(before, time)) - found(before)
  return went === 0 ? time.tracks.has(parent) : went > 0
}

/**
 * The sides with their lanes in one time, and what moves the session's new lanes. Where both have moved time, the clips
 * already ask the person.
 */
export function lanesFollowed(
  sides: LaneSides,
  session: Doc,
  { samePoint = pointsEqual, provenance }: MergeSettings,
): { sides: LaneSides; theirs: DocOp[] } {
  const drawn = lanesUnlike(sides.base, sides.mine)
  const others = lanesUnlike(sides.base, session)
  if (drawn.length === 0 && others.length === 0) return { sides, theirs: [] }
  const own = movedTime(sides.base, sides.mine)
  const time = movedTime(sides.timeOf ?? sides.base, session)
  const [base, mine] = [sides.base.clone(), sides.mine.clone()]
  const put = (doc: Doc, id: string, points: Point[]): unknown =>
    doc.apply({ op: 'set', id, props: { points } })
  if (time && !own) {
    const before = sides.timeOf ?? sides.base
    for (const { id } of drawn.filter((lane) => wentAlong(lane, before, session, time)))
      for (const doc of [base, mine]) put(doc, id, movedPoints(pointsIn(doc, id), time))
    return { sides: { base, mine, timeOf: session.clone() }, theirs: [] }
  }
  if (!own || time) return { sides, theirs: [] }
  const theirs = others.flatMap((lane): DocOp | [] => {
    const { id } = lane
    if (!wentAlong(lane, sides.base, sides.mine, own)) return []
    const [before, here] = [base.get(id), mine.get(id)]
    const moved = movedPoints(pointsOf(lane), own)
    if (!before && !here) {
      const splice = diffPoints(pointsOf(lane), moved)
      return splice ? { op: 'splice', id, ...splice } : []
    }
    if (!before || !here || provenance?.writer(id, 'points')?.own) return []
    const points = [...pointsOf(here)]
    const versions = { base: movedPoints(pointsOf(before), own), mine: moved, theirs: points }
    const { free, clashes } = compareDrawn(versions, samePoint)
    if (clashes.length > 0) return []
    for (const splice of free) applySplice(points, splice)
    // As if the person had drawn all of it in the time as it is now.
    put(base, id, pointsOf(lane))
    put(mine, id, points)
    return []
  })
  return { sides: { base, mine }, theirs }
}
