// One side has dragged a clip on which the other side drew automation: that goes along. So does what the clip had before,
// if whoever dragged it took that along.
import { diffPoints } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { SAME_BEAT, arrangedClips, lengthOf, near, startOf } from './arranged-clips.ts'
import { NO_TIME } from './both-times.ts'
import type { Moves, SideMoves } from './both-times.ts'
import { lanesUnlike, movedPoint, pointsIn, wentAlong, wordOf } from './followed-lanes.ts'
import type { MovedTime } from './followed-time.ts'
import { inTimeOf } from './one-time.ts'

/**
 * The three versions of the session that are compared. `draggedLanes` takes two such sets, one to
 * find the drags and one to read and splice the points.
 */
interface Sides {
  base: Doc
  ours: Doc
  theirs: Doc
}

/** A clip that only one side has dragged, where the other side has it. */
interface Drag {
  /**
   * The clip's parent, which is also the parent of the lanes that have to follow.
   */
  track: string
  from: number
  to: number
  /**
   * Added to a beat between `from` and `to`: a clip that lies at 8 and was dragged to 24 has 16
   * here.
   */
  by: number
}

const NOT_MOVED: SideMoves = { time: NO_TIME, steps: [], since: NO_TIME }

/** Not by time, which all automation follows. */
function isDragged(before: DocNode, now: DocNode, { time }: SideMoves): boolean {
  // With 4 beats inserted before a clip at 8, both 8 and 12 count as not dragged, but 20 does.
  const beat = startOf(before)
  return ![beat, time.nearestTo(beat)].some((one) => near(one, startOf(now)))
}

function dragsOf({ base, ...docs }: Sides, moves: Moves | null, side: 'ours' | 'theirs'): Drag[] {
  const other = side === 'ours' ? 'theirs' : 'ours'
  const [here, there] = [moves?.[side] ?? NOT_MOVED, moves?.[other] ?? NOT_MOVED]
  return arrangedClips(base).flatMap((clip): Drag | [] => {
    const [dragged, left] = [docs[side].get(clip.id), docs[other].get(clip.id)]
    if (!dragged || !left || dragged.parent !== left.parent) return []
    // A clip that was trimmed at its front also starts elsewhere, so a start tells of a drag only
    // if both sides play from the same marker.
    const isAlike = dragged.props.startMarker === left.props.startMarker
    if (!isAlike || !isDragged(clip, dragged, here) || isDragged(clip, left, there)) return []
    const from = inTimeOf(there, startOf(left))
    const by = inTimeOf(here, startOf(dragged)) - from
    return { track: left.parent!, from, to: from + lengthOf(left), by }
  })
}

const movedWith = (drags: readonly Drag[]): Pick<MovedTime, 'placeOf' | 'tracks'> => ({
  placeOf: (beat) => {
    // The end is exclusive, so that a point at it belongs to what comes next: for a clip from 8 to
    // 12 dragged by 16, 8 goes to 24 and 12 stays.
    const drag = drags.find(({ from, to }) => beat > from - SAME_BEAT && beat < to - SAME_BEAT)
    return beat + (drag?.by ?? 0)
  },
  tracks: new Set(),
})

/** `clips` are the sides as they are, and `lanes` with all the time that was moved. */
export function draggedLanes(
  clips: Sides,
  lanes: Sides,
  moves: Moves | null,
): Record<keyof Sides, DocOp[]> {
  const ops: Record<keyof Sides, DocOp[]> = { base: [], ours: [], theirs: [] }
  const [ours, theirs] = [dragsOf(clips, moves, 'ours'), dragsOf(clips, moves, 'theirs')]
  const follow = (lane: DocNode): void => {
    const { id, parent } = lane
    const [own, others] = [ours, theirs].map((drags) =>
      drags.filter(({ track }) => track === parent),
    ) as [Drag[], Drag[]]
    if (own.length + others.length === 0) return
    const takenAlong = (drags: Drag[], dragged: Doc): Drag[] =>
      drags.length > 0 && wentAlong(lane, lanes.base, dragged, movedWith(drags)) ? drags : []
    const [ownTaken, othersTaken] = [takenAlong(own, lanes.ours), takenAlong(others, lanes.theirs)]
    // A point whose value was changed isn't in here either, and so counts as newly drawn.
    const before = new Set(pointsIn(lanes.base, id).map(wordOf))
    const put = (side: keyof Sides, drawn: Drag[], former: Drag[]): void => {
      if (drawn.length === 0) return
      const points = pointsIn(lanes[side], id)
      const [ofDrawn, ofFormer] = [movedWith(drawn), movedWith(former)]
      const there = points.flatMap((point) =>
        movedPoint(point, before.has(wordOf(point)) ? ofFormer : ofDrawn),
      )
      // Moved points may have passed others, so they are sorted by beat before they are compared.
      const splice = diffPoints(
        points,
        there.sort(([a], [b]) => a! - b!),
      )
      if (splice) ops[side].push({ op: 'splice', id, ...splice })
    }
    // The side that dragged already has its own lanes as it wants them, so each side follows only
    // the other's drags. Former points move only where the dragging side took them along, and then
    // in the base too. All points of the base are former ones, so its first list only tells
    // whether there is anything to do.
    const taken = [...ownTaken, ...othersTaken]
    put('base', taken, taken)
    put('ours', others, othersTaken)
    put('theirs', own, ownTaken)
  }
  // A lane that both sides changed is handled once.
  const drawn = [lanes.ours, lanes.theirs].flatMap((doc) => lanesUnlike(lanes.base, doc))
  for (const lane of new Map(drawn.map((one) => [one.id, one])).values()) follow(lane)
  return ops
}
