// One side drew automation while the other inserted or deleted time: the points go where they were meant.
import { SONG_ID } from '../base/index.ts'
import type { Point } from '../base/index.ts'
import { pointsOf } from '../document/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import type { MovedTime } from './followed-time.ts'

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

/** Alike for a point as it was drawn and as Live tells it. */
export const wordOf = (point: Point): string => point.map((value) => value.toFixed(3)).join()

/** Whether automation moved with the clips, which may have been dragged. Of a lane without any there, its track's tell. */
export function wentAlong(
  { id, parent }: DocNode,
  base: Doc,
  moved: Doc,
  time: Pick<MovedTime, 'placeOf' | 'tracks'>,
): boolean {
  const before = pointsIn(base, id)
  const now = new Set(pointsIn(moved, id).map(wordOf))
  const found = (points: Point[]): number => points.filter((point) => now.has(wordOf(point))).length
  const went = found(movedPoints(before, time)) - found(before)
  return went === 0 ? time.tracks.has(parent) : went > 0
}
