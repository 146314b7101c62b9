// The steps from before somebody inserted or deleted time go on to mean the same place in the song.
import {
  SONG_ID,
  applySplice,
  arrangedClips,
  diffPointRanges,
  isArrangementClip,
  pointsOf,
  pointsWithin,
  valuesEqual,
} from '@vantoro/core'
import type { Doc, DocChange, DocNode, DocOp, Json, Point, TimeStep } from '@vantoro/core'
import { SAME_BEAT, movedAsOne, movedBeat, movedTime, tracksIn } from '../../context/index.ts'
import type { ChangedTime, MovedClips, MovedTime } from '../../context/index.ts'
import { idOfChange } from './changes.ts'
import { cutByTime, joinByTime } from './cut-by-time.ts'
import type { HistoryStep, StepChange } from './step-lists.ts'

/** Nobody erases so soon what they have drawn, and on a slow line the app takes that long. */
const REMOVED_MS = 1500
/** By then, others have heard of the time that the person has moved. */
const HEARD_MS = 3000

export type Splice = Extract<StepChange, { kind: 'splice' }>

/** Where a beat is now; `isGone`: it was in deleted time, which closed there. */
type Move = (beat: number) => { at: number; isGone: boolean }

interface LaterTime {
  move: Move
  steps: readonly TimeStep[]
}

interface Song {
  doc: Doc
  /** Also what steps have deleted. */
  nodeOf: (id: string) => DocNode | undefined
  /** Of its clips, as the step left them. */
  starts: Map<string, number>
}

/** The last step is the latest. `committed`: what came with the time. */
export function followTime(
  steps: readonly HistoryStep[],
  { placeOf, nearestTo, steps: time }: ChangedTime,
  committed: readonly DocChange[],
  doc: Doc,
): void {
  const known = new Map(
    steps.flatMap(({ changes }) =>
      changes.flatMap((change) => ('node' in change ? [[change.node.id, change.node]] : [])),
    ),
  )
  const starts = new Map(arrangedClips(doc).map(({ id, props }) => [id, Number(props.start)]))
  takeBackStarts(starts, committed)
  const song: Song = { doc, nodeOf: (id) => doc.get(id) ?? known.get(id), starts }
  const move: Move = (beat) => ({ at: nearestTo(beat), isGone: placeOf(beat) === null })
  const latest: LaterTime = { move, steps: time }
  steps.reduceRight((later, step) => followMove(step, later, song), latest)
}

function takeBackStarts(starts: Map<string, number>, changes: readonly DocChange[]): void {
  for (const change of changes.toReversed()) {
    if (change.kind === 'create') starts.delete(change.node.id)
    else if (change.kind === 'delete' && isArrangementClip(change.node))
      starts.set(change.node.id, Number(change.node.props.start))
    else if (change.kind === 'set' && change.key === 'start' && starts.has(change.id))
      starts.set(change.id, Number(change.prev))
  }
}

/** Null also where clips stayed behind those that the step moved: they were dragged. */
function ownTime({ changes, later }: HistoryStep, { doc, starts }: Song): MovedClips | null {
  const own = movedAsOne(changes, doc)
  if (!own) return null
  const moved = new Set(own.ids)
  const hasStayed = ([id, start]: [string, number]): boolean =>
    start > own.from - SAME_BEAT && !moved.has(id) && !later?.has(id)
  return starts.entries().some(hasStayed) ? null : own
}

/** The property that holds the object's place in the song. */
export function placeKey(node: DocNode | undefined): string | undefined {
  if (node?.type === 'locator') return 'time'
  return isArrangementClip(node) ? 'start' : undefined
}

function movePoints(points: Json | undefined, move: Move): Point[] {
  return (points as Point[]).flatMap(([beat, ...values]): Point[] => {
    const { at, isGone } = move(beat!)
    return isGone ? [] : [[at, ...values]]
  })
}

function moveNode(node: DocNode, move: Move): DocNode {
  const key = placeKey(node)
  if (key) return { ...node, props: { ...node.props, [key]: move(Number(node.props[key])).at } }
  if (node.type !== 'lane') return node
  return { ...node, props: { ...node.props, points: movePoints(node.props.points, move) } }
}

/** Returns where things went in the song as it was before the step, which may have moved time itself. */
function followMove(step: HistoryStep, { move, steps }: LaterTime, song: Song): LaterTime {
  const own = ownTime(step, song)
  takeBackStarts(song.starts, step.changes)
  // Where the step deleted time, which comes back there.
  const seam = own ? own.from + Math.min(0, own.by) : Infinity
  const former: Move = (beat) => {
    if (!own || beat < seam - SAME_BEAT) return move(beat)
    if (beat < own.from - SAME_BEAT) return { at: beat + move(seam).at - seam, isGone: false }
    const { at, isGone } = move(beat + own.by)
    return { at: at - own.by, isGone }
  }
  const formerBeat = (beat: number): number =>
    !own || beat < seam + SAME_BEAT ? beat : Math.max(seam, beat - own.by)
  const time = steps.map(({ from, to, by }) => ({ from: formerBeat(from), to: formerBeat(to), by }))
  const follow = (change: StepChange): StepChange => {
    if (change.kind === 'create') return { ...change, node: moveNode(change.node, move) }
    if (change.kind === 'delete') return { ...change, node: moveNode(change.node, former) }
    const node = song.nodeOf(change.id)
    if (change.kind === 'set' && change.key === placeKey(node)) {
      const [value, prev] = [move(Number(change.value)).at, former(Number(change.prev)).at]
      return { ...change, value, prev }
    }
    if (node?.type !== 'lane') return change
    if (change.kind === 'set' && change.key === 'points') {
      const [value, prev] = [movePoints(change.value, move), movePoints(change.prev, former)]
      return { ...change, value, prev }
    }
    if (change.kind !== 'splice') return change
    const points = movePoints(change.points, move)
    const removed = movePoints(change.removed, change.isOthers ? move : former)
    // They differ by what adding costs, and the session takes no points outside the range.
    const ends = (at: 0 | -1, beat: number): number[] => [
      move(beat).at,
      ...[points, removed].flatMap((one) => one.at(at)?.[0] ?? []),
    ]
    const [from, to] = [Math.min(...ends(0, change.from)), Math.max(...ends(-1, change.to))]
    return { ...change, from, to, points, removed }
  }
  const followed = cutByTime(step.changes, time, song).map(follow)
  step.changes = [...joinByTime(followed, song.doc)]
  return { move: former, steps: time }
}

/** What others have just moved or drawn, and a step deleted, comes back so. Returns all the other operations. */
export function editDeleted(steps: readonly HistoryStep[], ops: readonly DocOp[]): DocOp[] {
  const ids = new Set(ops.map(({ id }) => id))
  const places = new Map<string, [HistoryStep, number]>()
  for (const step of steps)
    for (const [at, change] of step.changes.entries())
      if (change.kind === 'delete' && ids.has(change.node.id))
        places.set(change.node.id, [step, at])
  return ops.filter((op) => {
    const [step, at = 0] = places.get(op.id) ?? []
    const change = step?.changes[at]
    if (!step || change?.kind !== 'delete') return true
    const { node } = change
    const key = placeKey(node)
    const points = [...pointsOf(node)]
    if (op.op === 'splice') applySplice(points, op)
    else if (op.op !== 'set' || !key || !(key in op.props)) return true
    const props = { ...node.props, ...(op.op === 'set' ? op.props : { points }) }
    step.changes[at] = { ...change, node: { ...node, props }, isUnshown: true }
    return false
  })
}

/** What others have put behind time that a step inserted or deleted goes back with all the rest. */
export function followPlaced(
  steps: readonly HistoryStep[],
  placed: readonly DocNode[],
  doc: Doc,
): void {
  const keys = new Map(placed.map((node) => [node.id, placeKey(node)!]))
  let beats = new Map(placed.map(({ id, props }) => [id, Number(props[keys.get(id)!])]))
  const since = new Set(keys.keys())
  for (const step of steps.toReversed()) {
    const own = movedAsOne(step.changes, doc)
    const time = own && movedTime(step.changes, doc, since)
    for (const change of step.changes) if (placesClip(change)) since.add(idOfChange(change))
    if (!own) continue
    const later = (step.later ??= new Set())
    for (const id of keys.keys()) later.add(id)
    if (!time) continue
    const { by } = time
    // Whoever works in inserted time keeps it.
    const from = by > 0 ? own.from : time.from
    const back = { from: from + by, by: -by }
    // Locators stay when somebody drags the last clips.
    const isDragged =
      !time.isEverywhere &&
      doc
        .children(SONG_ID, 'locator')
        .some(({ id, props }) => !later.has(id) && Number(props.time) > own.from - SAME_BEAT)
    const former = new Map(
      Array.from(beats, ([id, beat]) => [
        id,
        isDragged && keys.get(id) === 'time' ? beat : movedBeat(beat, back),
      ]),
    )
    const others = step.changes.filter(
      (change) => change.kind !== 'set' || change.key !== keys.get(change.id),
    )
    const moves = Array.from(beats).flatMap(([id, value]): DocChange[] => {
      const prev = former.get(id)!
      return prev === value ? [] : [{ kind: 'set', id, key: keys.get(id)!, value, prev }]
    })
    step.changes = [...others, ...moves]
    step.turned = undefined
    beats = former
  }
}

/** What was drawn in a lane, also as that came or went. */
function asSplice(change: StepChange, doc: Doc): Splice | [] {
  if (change.kind === 'splice') return doc.get(change.id)?.type === 'lane' ? change : []
  if (!('node' in change) || change.node.type !== 'lane') return []
  const { kind, node, ...rest } = change
  const all = [...pointsOf(node)]
  const [points, removed] = kind === 'create' ? [all, []] : [[], all]
  return { ...rest, kind: 'splice', id: node.id, from: -Infinity, to: Infinity, points, removed }
}

/** What others have drawn since. */
export const drawnIn = (changes: readonly DocChange[], at: number, doc: Doc): Splice[] =>
  changes.flatMap((change) => asSplice({ ...change, isOthers: true, at }, doc))

const moveBack = (points: readonly Point[], back: MovedTime): Point[] =>
  points.map(([beat, ...values]) => [movedBeat(beat!, back), ...values])

interface TimeBack extends MovedTime {
  /** Whose automation goes along. */
  tracks: ReadonlySet<string | null>
}

function timeBack(
  { changes, later }: HistoryStep,
  doc: Doc,
  placed: Iterable<string> = [],
): TimeBack | null {
  // Others' locators don't tell whether the person's own went along.
  const isLater = (id: string): boolean => doc.get(id)?.type === 'locator' && !!later?.has(id)
  const own = changes.filter((change) => !change.isOthers && !isLater(idOfChange(change)))
  const moved = movedAsOne(own, doc)
  const time = moved && movedTime(own, doc, [...(later ?? []), ...placed])
  if (!time) return null
  const { by } = time
  // Whoever works in inserted time keeps it.
  const from = by > 0 ? moved.from : time.from
  return { from: from + by, by: -by, tracks: tracksIn(time, doc) }
}

export const placesClip = (change: DocChange): boolean =>
  change.kind === 'set'
    ? change.key === 'start'
    : change.kind === 'create' && isArrangementClip(change.node)

/** What others drew without having heard that its time was deleted, by what removed it then: somebody's app, at once. */
function goneDrawings(drawn: readonly Splice[]): Map<Splice, Splice> {
  const gone = new Map<Splice, Splice>()
  for (const [at, removal] of drawn.entries()) {
    const isGone = ({ id, points, removed, at: drawnAt }: Splice): boolean =>
      id === removal.id &&
      removed.length === 0 &&
      valuesEqual(points, removal.removed) &&
      removal.at! - drawnAt! < REMOVED_MS
    const drawing = removal.points.length === 0 && drawn.slice(0, at).findLast(isGone)
    if (drawing) gone.set(removal, drawing)
  }
  return gone
}

/** What others draw behind moved time goes back with it. `since`: what the document has, and not yet the steps. */
export function followDrawn(
  steps: readonly HistoryStep[],
  drawn: readonly Splice[],
  since: readonly DocChange[],
  doc: Doc,
): void {
  const placed = new Set(since.filter(placesClip).map(idOfChange))
  for (const step of steps.toReversed()) {
    const back = timeBack(step, doc, placed)
    for (const change of step.changes) if (placesClip(change)) placed.add(idOfChange(change))
    if (!back) continue
    const isAlong = ({ id }: Splice): boolean => back.tracks.has(doc.get(id)?.parent ?? null)
    // The session keeps others off what has just moved: whoever draws there has heard of that.
    const hasHeard = ({ id, from, to, at }: Splice): boolean =>
      at! - step.last > HEARD_MS ||
      step.changes.some(
        (own) =>
          own.kind === 'splice' &&
          !own.isOthers &&
          own.id === id &&
          own.from <= to &&
          from <= own.to,
      )
    // Deleted time comes back with it.
    const wasDeleted = (splice: Splice): boolean =>
      isAlong(splice) &&
      back.from <= splice.from &&
      splice.to < back.from + back.by &&
      !hasHeard(splice)
    const gone = goneDrawings(drawn.filter(wasDeleted))
    for (const { isOthers: _, ...removal } of gone.keys())
      step.changes.push({ ...removal, isUnshown: true })
    const known = new Set([...gone].flat())
    const others = drawn
      .filter((splice) => !known.has(splice))
      .map((splice) => {
        if (!isAlong(splice)) return splice
        step.changes.push(splice)
        return {
          ...splice,
          from: movedBeat(splice.from, back),
          to: movedBeat(splice.to, back),
          points: moveBack(splice.points, back),
          removed: moveBack(splice.removed, back),
        }
      })
    drawn = [...gone.values(), ...others]
  }
}

/** The session may have refused to move the clip. */
export const hasStayed = (change: DocChange, doc: Doc): boolean =>
  change.kind === 'set' &&
  change.key === 'start' &&
  doc.has(change.id) &&
  doc.get(change.id)!.props.start !== change.value

/** The step's changes, with others' automation among what it has moved if its clips are still there. */
export function withDrawn(step: HistoryStep, doc: Doc): readonly DocChange[] {
  const { changes } = step
  if (!changes.some(({ isOthers }) => isOthers)) return changes
  const own = changes.filter(({ isOthers }) => !isOthers)
  const back = timeBack(step, doc)
  if (!back || own.some((change) => hasStayed(change, doc))) return own
  const byLane = Map.groupBy(changes, idOfChange)
  const lanes = new Set(changes.flatMap((change) => (change.isOthers ? idOfChange(change) : [])))
  const moves = [...lanes].flatMap((id): DocChange[] => {
    const splices = byLane.get(id)!.flatMap((change) => asSplice(change, doc))
    const lane = doc.get(id)
    if (!lane || splices.length < byLane.get(id)!.length) {
      lanes.delete(id)
      return []
    }
    const now = pointsOf(lane)
    const before = pointsBefore(now, splices, back) ?? pointsAround(now, splices, back)
    return diffPointRanges(before, now).map((splice) => ({
      kind: 'splice',
      id,
      ...splice,
      removed: pointsWithin(before, splice.from, splice.to),
    }))
  })
  return [...own.filter((change) => !lanes.has(idOfChange(change))), ...moves]
}

const inOrder = (points: Point[]): Point[] => points.sort(([a], [b]) => a! - b!)

/** Null where others have moved time since, and so all that the step tells of. */
function pointsBefore(
  now: readonly Point[],
  splices: readonly Splice[],
  back: MovedTime,
): Point[] | null {
  const before = [...now]
  const left = [...splices]
  // Live may have told of the person's own automation after others had drawn.
  while (left.length > 0) {
    const last = left.findLastIndex(({ from, to, points }) =>
      valuesEqual(pointsWithin(before, from, to), points),
    )
    if (last < 0) return null
    const [{ from, to, removed }] = left.splice(last, 1) as [Splice]
    applySplice(before, { from, to, points: removed })
  }
  const others = splices.filter(({ isOthers }) => isOthers)
  return others.reduce((points, change) => {
    const removed = new Set(moveBack(change.removed, back).map(String))
    const stay = points.filter((point) => !removed.has(String(point)))
    return inOrder([...stay, ...moveBack(change.points, back)])
  }, before)
}

/** All that lies behind the time goes back, and what went with deleted time returns. */
function pointsAround(now: readonly Point[], splices: readonly Splice[], back: MovedTime): Point[] {
  const isGone = ([beat]: Point): boolean => back.from <= beat! && beat! < back.from + back.by
  const gone = splices.flatMap(({ isOthers, removed }) => (isOthers ? [] : removed.filter(isGone)))
  return inOrder([...gone, ...moveBack(now, back)])
}
