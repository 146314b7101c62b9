// When somebody inserts or deletes time, all that lies behind it moves. The steps from before go on to mean the
// same place in the song.
import { SONG_ID, isArrangementClip } from '@vantoro/core'
import type { Doc, DocChange, Json, Point } from '@vantoro/core'
import type { HistoryStep } from './step-lists.ts'

export interface MovedTime {
  from: number
  by: number
}

const SAME_BEAT = 1e-6

/** Null unless several clips moved, and all by the same. */
function movedAsOne(
  changes: readonly DocChange[],
  doc: Doc,
): (MovedTime & { ids: string[] }) | null {
  const moves = changes.flatMap((change) => {
    if (change.kind !== 'set' || change.key !== 'start') return []
    if (!isArrangementClip(doc.get(change.id))) return []
    const from = Number(change.prev)
    return { id: change.id, from, by: Number(change.value) - from }
  })
  const [first, another] = moves
  if (!another || moves.some(({ by }) => Math.abs(by - first!.by) > SAME_BEAT)) return null
  const from = moves.reduce((least, move) => Math.min(least, move.from), Infinity)
  return { from, by: first!.by, ids: moves.map(({ id }) => id) }
}

/** Null when a clip stayed behind those that moved: somebody has dragged them. `doc` is the document afterwards. */
export function movedTime(changes: readonly DocChange[], doc: Doc): MovedTime | null {
  const moved = movedAsOne(changes, doc)
  if (!moved) return null
  const { from, by, ids } = moved
  const made = changes.flatMap((change) => (change.kind === 'create' ? change.node.id : []))
  const others = new Set([...made, ...ids])
  const stayed = doc
    .children(SONG_ID, 'track')
    .flatMap(({ id }) => doc.children(id, 'clip'))
    .filter((clip) => isArrangementClip(clip) && !others.has(clip.id))
  if (stayed.some(({ props }) => Number(props.start) > from - SAME_BEAT)) return null
  if (by < 0) return { from, by }
  // The time may have been inserted anywhere between them.
  const ends = stayed.map(({ props }) => Number(props.start) + Number(props.length))
  return {
    from: Math.min(
      from,
      ends.reduce((last, end) => Math.max(last, end), 0),
    ),
    by,
  }
}

/** Returns the same as it would have been before the step, which may have moved time itself. */
export function followTime(step: HistoryStep, time: MovedTime, doc: Doc): MovedTime {
  const own = movedAsOne(step.changes, doc)
  const isAfterOwn = own !== null && time.from > own.from + SAME_BEAT
  const former = isAfterOwn ? { ...time, from: Math.max(own.from, time.from - own.by) } : time
  const follow = (change: DocChange): DocChange => {
    if (change.kind === 'create' || change.kind === 'delete') {
      const { node } = change
      if (!isArrangementClip(node)) return change
      const start = place(node.props.start, change.kind === 'create' ? time : former)
      return { ...change, node: { ...node, props: { ...node.props, start } } }
    }
    const now = doc.get(change.id)
    if (change.kind === 'set' && change.key === 'start' && isArrangementClip(now))
      return { ...change, value: place(change.value, time), prev: place(change.prev, former) }
    if (change.kind !== 'splice' || now?.type !== 'lane') return change
    const drawn = (points: Point[], by: MovedTime): Point[] =>
      points.map(([beat, ...values]) => [moved(beat!, by), ...values])
    return {
      ...change,
      from: moved(change.from, time),
      to: moved(change.to, time),
      points: drawn(change.points, time),
      removed: drawn(change.removed, former),
    }
  }
  step.changes = step.changes.map(follow)
  return former
}

const moved = (beat: number, { from, by }: MovedTime): number =>
  beat > from - SAME_BEAT ? beat + by : beat

const place = (beat: Json = null, time: MovedTime): Json =>
  typeof beat === 'number' ? moved(beat, time) : beat
