// Both sides inserted or deleted time, each somewhere else: all of it counts, for clips, locators and automation alike.
// At one and the same place the same time counts once, as it may be one edit that both have seen.
import { SONG_ID, valuesEqual } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import { diffDocs } from '../document/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { clipSpan, laneOf } from '../words/index.ts'
import { editsOf, isClipSetting } from './copied-clips.ts'
import { cutClips, fromOf, toOf, withoutCopies, zeroOf } from './cut-clips.ts'
import { lanesUnlike, movedPoints, pointsIn, wentAlong } from './followed-lanes.ts'
import {
  SAME_BEAT,
  arrangedClips,
  cutByTime,
  endOf,
  followedStart,
  isTrimmed,
  movedTime,
  near,
  shiftAt,
  stepsAt,
  timeOf,
} from './followed-time.ts'
import type { MovedTime, TimeStep } from './followed-time.ts'
import { recreateOps, setOpOf } from './recreate.ts'
import { contentsOf } from './same-cuts.ts'

interface Sides {
  base: Doc
  mine: Doc
}

interface OwnDocs extends Sides {
  /** `mine` as the person has it: what the session has cut off may lie just behind the time that they inserted. */
  uncut: Doc
}

/** The session as it is, and with what the merge has found out of its new clips so far. */
export interface SessionDocs {
  current: Doc
  merged: Doc
}

type BeatKey = 'start' | 'time'

/** What moves with time, and the key that says where it is. */
const inSong = (doc: Doc): [node: DocNode, key: BeatKey][] => [
  ...arrangedClips(doc).map((clip): [DocNode, BeatKey] => [clip, 'start']),
  ...doc.children(SONG_ID, 'locator').map((locator): [DocNode, BeatKey] => [locator, 'time']),
]

/** Behind a stretch that was only dragged, everything lies where it did. */
const isStretch = ({ steps }: MovedTime): boolean =>
  near(
    steps.reduce((sum, { by }) => sum + by, 0),
    0,
  )

/** Locators stay where somebody drags the clips around them. */
function isDrag(base: Doc, moved: Doc, time: MovedTime): boolean {
  const beats = base.children(SONG_ID, 'locator').flatMap(({ id, props }) => {
    const [before, now] = [Number(props.time), moved.get(id)?.props.time]
    return now === undefined || near(time.nearestTo(before), before) ? [] : [[before, now]]
  })
  return isStretch(time) || (beats.length > 0 && beats.every(([before, now]) => before === now))
}

const isDeleted = ({ from, to, by }: TimeStep): boolean => near(to - from, -by)

/** What is left of deleted time without what somebody else has deleted of it. */
const restOf = (step: TimeStep, others: readonly TimeStep[]): TimeStep[] =>
  others.filter(isDeleted).reduce(
    (parts, other) =>
      parts
        .flatMap(({ from, to }) => [
          [from, Math.min(to, other.from)] as const,
          [Math.max(from, other.to), to] as const,
        ])
        .filter(([from, to]) => to - from > SAME_BEAT)
        .map(([from, to]) => ({ from, to, by: from - to })),
    [step],
  )

/** What one side did that the other didn't do as well. */
const stepsApart = (one: MovedTime, other: MovedTime): TimeStep[] =>
  one.steps.flatMap((step) => {
    const there = stepsAt(step, other)
    if (isDeleted(step)) return restOf(step, there)
    return there.some(({ by }) => near(by, step.by)) ? [] : step
  })

/** One side's steps as the other side's song is. `isFirst`: of what both inserted at one beat. */
function stepsIn(
  steps: readonly TimeStep[],
  { steps: others }: MovedTime,
  isFirst: boolean,
): TimeStep[] {
  const isInserted = ({ by }: TimeStep): boolean => by > 0
  const placeOf = (beat: number, isBefore: boolean): number =>
    timeOf(
      others.filter((other) => !(isBefore && isInserted(other) && near(other.to, beat))),
    ).nearestTo(beat)
  return steps.flatMap((step) => {
    const { from, to, by } = step
    if (near(from, to)) {
      const beat = placeOf(from, isFirst)
      return { from: beat, to: beat, by }
    }
    // What the other side has inserted inside deleted time stays.
    const isInside = (beat: number): boolean => beat > from + SAME_BEAT && beat < to - SAME_BEAT
    const inside = isDeleted(step)
      ? others.filter((one) => isInserted(one) && isInside(one.to))
      : []
    const beats = [from, ...inside.map((one) => one.to), to]
    return beats.slice(1).map((end, i) => ({
      from: placeOf(beats[i]!, false),
      to: placeOf(end, true),
      by: inside.length > 0 ? beats[i]! - end : by,
    }))
  })
}

const set = (doc: Doc, { id }: DocNode, props: Record<string, Json>): unknown =>
  doc.apply({ op: 'set', id, props })

/** What deleted time has left of a clip is nobody's edit of it. */
function takeLeft(base: Doc, before: DocNode, now: DocNode, { nearestTo }: MovedTime): void {
  const op = setOpOf(now, ['length', 'startMarker'])
  if (before.type === 'clip' && op && near(endOf(now), nearestTo(endOf(before)))) base.apply(op)
}

type InTime = [clip: DocNode | undefined, time: MovedTime]

/** Whether deleted time has left one side only the clip's end, and the other has cut off that by moving time there. */
function isUsedUp(before: DocNode, [end, ownTime]: InTime, [rest, time]: InTime): boolean {
  if (before.type !== 'clip' || !end || !rest) return false
  if (end.props.startMarker === before.props.startMarker) return false
  const from = endOf(before) - Number(end.props.length)
  const to = beatOf(before) + Number(rest.props.length)
  return (
    from > to - SAME_BEAT &&
    ownTime.steps.some((step) => isDeleted(step) && near(step.to, from)) &&
    time.steps.some((step) => near(step.from, to))
  )
}

/** The person's work as if they had moved time after the session did. Null unless both have, at places that differ. */
export function inTheirTime(
  { base, mine, uncut }: OwnDocs,
  { current, merged }: SessionDocs,
): (Sides & { cutAway: string[] }) | null {
  const own = movedTime(base, uncut)
  const theirs = own && movedTime(base, current)
  // The last clips of one track may have been dragged by both.
  if (!theirs || own.tracks.size === 1 || theirs.tracks.size === 1) return null
  // A dragged stretch isn't the time that the other side has moved as far.
  const isAlike = isStretch(own) === isStretch(theirs)
  const ownSteps = isAlike ? stepsApart(own, theirs) : own.steps
  const theirSteps = isAlike ? stepsApart(theirs, own) : theirs.steps
  // Nobody wants a clip that both have dragged twice as far away.
  const isClash = ownSteps.some((step) => stepsAt(step, theirs).length > 0)
  if (isClash && isDrag(base, uncut, own) && isDrag(base, current, theirs)) return null
  const sinceMine = timeOf(stepsIn(theirSteps, own, true))
  const sinceTheirs = timeOf(stepsIn(ownSteps, theirs, false))
  const now = { base: base.clone(), mine: mine.clone(), cutAway: [] as string[] }
  for (const [node, key] of inSong(base)) {
    const before = Number(node.props[key])
    const [here, there] = [mine, current].map((doc) => doc.get(node.id)?.props[key])
    const isAsOwn = here === undefined || near(Number(here), own.nearestTo(before))
    const isAsTheirs = there === undefined || near(Number(there), theirs.nearestTo(before))
    // Whoever drags clips leaves the locators where they are.
    const isLeft = !isAsOwn && near(Number(here), before)
    // What somebody has dragged besides is merged as it is.
    if (!(isAsOwn || isLeft) || !isAsTheirs) continue
    const [left, time] = here === undefined ? [current, theirs] : [mine, own]
    if ((here === undefined) !== (there === undefined))
      takeLeft(now.base, node, left.get(node.id)!, time)
    if (there === undefined) {
      // What one side deleted hasn't been edited by the other.
      const place = Number(here ?? before) + shiftAt(theirSteps, before)
      for (const doc of [now.base, now.mine]) set(doc, node, { [key]: place })
      continue
    }
    const inSession = current.get(node.id)!
    const ours: InTime = [mine.get(node.id), own]
    const others: InTime = [inSession, theirs]
    if (isUsedUp(node, ours, others) || isUsedUp(node, others, ours)) {
      const op = setOpOf(inSession, ['start', 'startMarker', 'length'])
      if (op) now.base.apply(op)
      now.mine.apply({ op: 'delete', id: node.id })
      continue
    }
    set(now.base, node, { [key]: there })
    set(now.mine, node, { [key]: Number(there) + (isLeft ? 0 : shiftAt(ownSteps, before)) })
  }
  // What time has left of a clip whose beginning it took is a new one, and may lie in what the other side deleted.
  const isRest = (clip: DocNode, doc: Doc): boolean =>
    base
      .children(clip.parent!, 'clip')
      .some(
        (one) =>
          !doc.has(one.id) &&
          fromOf(clip) > fromOf(one) &&
          near(toOf(clip), toOf(one)) &&
          valuesEqual(contentsOf(doc, clip), contentsOf(base, one)),
      )
  const follow = (clip: DocNode, doc: Doc, time: Pick<MovedTime, 'placeOf' | 'steps'>): void => {
    const cut = isRest(clip, doc) ? cutByTime(now.mine, clip, time) : null
    if (cut?.length === 0) {
      now.mine.apply({ op: 'delete', id: clip.id })
      now.cutAway.push(clip.id)
    }
    for (const op of cut ?? []) now.mine.apply(op)
    const start = cut ? null : followedStart(clip, time)
    if (start !== null) set(now.mine, clip, { start })
  }
  for (const clip of arrangedClips(mine)) if (!base.has(clip.id)) follow(clip, mine, sinceMine)
  for (const clip of arrangedClips(current)) {
    // Both have cut some off at one beat: the person's take their place.
    if (base.has(clip.id) || mine.has(clip.id) || !merged.has(clip.id)) continue
    for (const op of recreateOps(current, clip.id)) now.base.apply(op)
    if (!now.base.has(clip.id)) continue
    for (const op of recreateOps(merged, clip.id)) now.mine.apply(op)
    follow(clip, current, sinceTheirs)
  }
  for (const lane of lanesUnlike(base, mine)) {
    if (!wentAlong(lane, base, current, theirs)) continue
    set(now.base, lane, { points: movedPoints(pointsIn(base, lane.id), theirs) })
    set(now.mine, lane, { points: movedPoints(pointsIn(mine, lane.id), sinceMine) })
  }
  return now
}

const beatOf = ({ props }: DocNode): number => Number(props.start ?? props.time)

/** Whether it lies elsewhere. A clip that was only trimmed lies where it was. */
function isDragged(before: DocNode, now: DocNode): boolean {
  if (now.parent !== before.parent) return true
  if (before.type !== 'clip') return !near(beatOf(now), beatOf(before))
  return !isTrimmed(before, now) && !near(zeroOf(now), zeroOf(before))
}

const placedAt = (doc: Doc, { id, parent }: DocNode, key: BeatKey, beat: number): DocOp[] => [
  ...(doc.get(id)!.parent === parent ? [] : [{ op: 'move', id, parent: parent! } as const]),
  { op: 'set', id, props: { [key]: beat } },
]

/**
 * What one side has dragged lies in the time that the other has moved, and nobody else has dragged it. Gives what the
 * sides have then. `followed`: what the session has taken of that.
 */
export function draggedInTime(
  { base, mine }: Sides,
  session: Doc,
  followed: ReadonlySet<string>,
): { inBase: DocOp[]; inMine: DocOp[] } {
  const now: { inBase: DocOp[]; inMine: DocOp[] } = { inBase: [], inMine: [] }
  for (const [drags, moves] of [
    [mine, session],
    [session, mine],
  ] as const) {
    const dragged = inSong(base).filter(([node]) => {
      const there = moves.has(node.id) && drags.get(node.id)
      return there && isDragged(node, there)
    })
    const time = dragged.length > 0 ? movedTime(base, moves) : null
    if (!time || time.tracks.size === 1 || movedTime(base, drags)) continue
    for (const [before, key] of dragged) {
      const [there, left] = [drags.get(before.id)!, moves.get(before.id)!]
      const isTaken = followed.has(before.id)
      const beat = isTaken ? beatOf(session.get(before.id)!) : time.placeOf(beatOf(there))
      const isLeft =
        left.parent === before.parent && near(beatOf(left), time.nearestTo(beatOf(before)))
      if (beat === null || !(isTaken || isLeft)) continue
      const inSession = session.get(before.id)!
      now.inBase.push(...placedAt(base, inSession, key, beatOf(inSession)))
      now.inMine.push(...placedAt(mine, there, key, beat))
    }
  }
  return now
}

/** What one side deleted hasn't been edited by the other if it only moved with time. Gives what the base has then. */
export function movedWithTime({ base, mine }: Sides, session: Doc): DocOp[] {
  const sides: [deletes: Doc, moves: Doc][] = [
    [mine, session],
    [session, mine],
  ]
  return sides.flatMap(([deletes, moves]) => {
    const deleted = inSong(base).filter(([{ id }]) => !deletes.has(id) && moves.has(id))
    const isMoved = ([{ id, props }, key]: (typeof deleted)[number]): boolean =>
      [key, 'length'].some((one) => moves.get(id)!.props[one] !== props[one])
    const time = deleted.some(isMoved) ? movedTime(base, moves) : null
    const isOfAll = time && time.tracks.size > 1
    const moved = (isOfAll ? deleted.filter(isMoved) : []).flatMap(([before, key]): DocOp | [] => {
      const { id } = before
      const { [key]: beat, length } = moves.get(id)!.props
      if (!near(Number(beat), time!.placeOf(beatOf(before)) ?? NaN)) return []
      // Where time was deleted up to its end, it has become shorter.
      const isShorter = near(Number(length), Number(time!.placeOf(endOf(before))) - Number(beat))
      return { op: 'set', id, props: { [key]: beat!, ...(isShorter && { length: length! }) } }
    })
    const clips = deleted.flatMap(([node]) => (node.type === 'clip' ? node : []))
    return [
      ...moved,
      ...onlyCovered(base, moves, clips),
      ...onlyCut(base, moves, clips),
      ...onlyLeft(base, moves, deletes),
    ]
  })
}

/** Nor if somebody has put another clip over one end of it. */
function onlyCovered(base: Doc, covering: Doc, deleted: readonly DocNode[]): DocOp[] {
  const trimmed = deleted.flatMap((before) => {
    const now = covering.get(before.id)!
    const isStill = now.parent === before.parent && near(zeroOf(now), zeroOf(before))
    return isStill && now.props.length !== before.props.length ? { before, now } : []
  })
  if (trimmed.length === 0) return []
  const put = arrangedClips(covering).filter(({ id, props }) => {
    const before = base.get(id)
    return !before || before.props.start !== props.start
  })
  return trimmed.flatMap(({ before, now }): DocOp | [] => {
    const [[from, to], [start, end]] = [clipSpan(before), clipSpan(now)]
    const isCovered = put.some((one) => {
      const span = clipSpan(one)
      const isAtEnd = (near(span[0], end) && end < to) || (near(span[1], start) && start > from)
      return one.parent === now.parent && laneOf(one) === laneOf(now) && isAtEnd
    })
    const { startMarker = null, length = null } = now.props
    return isCovered ? { op: 'set', id: now.id, props: { start, startMarker, length } } : []
  })
}

/** Nor if it was only cut: whoever deleted the clip has deleted both of its parts. */
function onlyCut(base: Doc, cutting: Doc, deleted: readonly DocNode[]): DocOp[] {
  const isCut = ({ id, props }: DocNode): boolean => cutting.get(id)!.props.length !== props.length
  const ids = new Set(deleted.flatMap((clip) => (isCut(clip) ? clip.id : [])))
  // Comparing documents costs as much as the merge itself.
  if (ids.size === 0) return []
  return withoutCopies(cutClips(diffDocs(base, cutting), cutting), base).flatMap(
    ({ clip, piece }): DocOp[] => {
      const before = base.get(clip.id)
      if (!before || !ids.has(clip.id)) return []
      if (!valuesEqual(contentsOf(cutting, piece), contentsOf(base, before))) return []
      const { id, props } = clip
      return [
        { op: 'set', id, props: { length: props.length! } },
        ...recreateOps(cutting, piece.id),
      ]
    },
  )
}

/**
 * What deleted time over a clip's beginning has left of that is a new clip. Whoever deleted the clip has deleted that too,
 * and what somebody has edited in the clip is edited there.
 */
function onlyLeft(base: Doc, moves: Doc, other: Doc): DocOp[] {
  const isNew = ({ id }: DocNode): boolean => !base.has(id) && !other.has(id)
  const isGone = ({ id }: DocNode): boolean => !moves.has(id)
  if (!arrangedClips(moves).some(isNew) || !arrangedClips(base).some(isGone)) return []
  const time = movedTime(base, moves)
  if (!time || time.tracks.size === 1) return []
  const left = cutClips(diffDocs(base, moves), moves).filter(({ clip, piece }) => {
    const place = time.placeOf(zeroOf(clip) + Number(piece.props.startMarker))
    return isGone(clip) && place !== null && near(place, Number(piece.props.start))
  })
  const edits = left.length > 0 ? editsOf(diffDocs(base, other), other) : []
  return left.flatMap(({ clip, piece }): DocOp[] => {
    if (!other.has(clip.id)) {
      const isAsCut = valuesEqual(contentsOf(moves, piece), contentsOf(base, clip))
      return isAsCut ? recreateOps(moves, piece.id) : []
    }
    const isInside = (op: DocOp): boolean =>
      (op.op === 'create' ? op.parent : base.get(op.id)?.parent) === clip.id
    const isRepeated = (op: DocOp): boolean =>
      isInside(op) ||
      op.op === 'move' ||
      (op.op === 'set' &&
        Object.keys(op.props).every((key) => isClipSetting(key) || key === 'start'))
    const own = edits.filter((op) => op.id === clip.id || isInside(op))
    return own.every(isRepeated) ? own : []
  })
}
