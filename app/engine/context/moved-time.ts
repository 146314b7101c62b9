// When somebody inserts or deletes time, all that lies behind it moves. What was done before, or without having
// seen that, goes on to mean the same place in the song.
import {
  SAME_BEAT,
  SONG_ID,
  arrangedClips,
  clipSpan,
  cutClips,
  isArrangementClip,
  isFileRef,
  movedPoint,
  movedPoints as movedInPlace,
  pointsWithin,
  spansOverlap,
  timeMovedSince,
  zeroOf,
} from '@vantoro/core'
import type { Doc, DocChange, DocNode, DocOp, Point, SpliceOp, TimeStep } from '@vantoro/core'

export { SAME_BEAT, movedPoint } from '@vantoro/core'

/** The session's document, or Live's objects. */
export type Song = Pick<Doc, 'get' | 'has' | 'children'>

export interface MovedTime {
  from: number
  by: number
}

/** Until Live has told of what the person did. */
export const TOLD_MS = 150
/** Until Live has told of the automation that moved with clips. */
export const LANES_TOLD_MS = 300

export interface MovedClips extends MovedTime {
  ids: string[]
  /** Locators moved as well, as they do with time alone: not only the clips' own tracks follow. */
  isEverywhere?: boolean
  /** The time came or went between `from` and this beat. */
  until?: number
}

/** Time that came or went, maybe in several places. */
export interface ChangedTime {
  /** The clips that it moved. */
  ids: string[]
  /** Gives the new place of a beat, or null in deleted time. */
  placeOf: (beat: number) => number | null
  /** The same, but in deleted time the beat at which that closed. */
  nearestTo: (beat: number) => number
  steps: TimeStep[]
  isEverywhere?: boolean
  /** Somebody dragged clips: on each track only the automation under them has moved, and no other clip. */
  drags?: ReadonlyMap<string | null, ChangedTime>
}

/** Live doesn't tell where between two clips the time came or went: taken is the last place, right before what moved. */
export const latestSteps = (steps: readonly TimeStep[]): TimeStep[] =>
  steps.map((step) => ({ ...step, from: step.to + Math.min(0, step.by) }))

/** Dragged clips may have taken some of them past others. */
export const movedPoints = (
  points: readonly Point[],
  time: Pick<ChangedTime, 'placeOf'>,
): Point[] => movedInPlace(points, time).sort(([a], [b]) => a! - b!)

/** Whether somebody takes back what had deleted the bar of that beat. */
export function bringsBack(later: ChangedTime, deleted: ChangedTime, beat: number): boolean {
  // A dragged clip only covers it.
  if (deleted.steps.length === 0 || deleted.placeOf(beat) !== null) return false
  const closedAt = deleted.nearestTo(beat)
  // As many bars may come elsewhere.
  const isThere = later.steps.some(
    ({ from, to }) => from < closedAt + SAME_BEAT && closedAt < to + SAME_BEAT,
  )
  const end = later.placeOf(closedAt) ?? beat
  return isThere && end > beat && Math.abs((deleted.placeOf(end) ?? NaN) - closedAt) < SAME_BEAT
}

/** Where a point is after all of them: also again in deleted time that was taken back. */
export function movedThrough(point: Point, [time, ...later]: readonly ChangedTime[]): Point[] {
  if (!time) return [point]
  const moved = movedPoint(point, time)
  if (moved.length > 0) return moved.flatMap((one) => movedThrough(one, later))
  const back = later.findIndex((one) => bringsBack(one, time, point[0]!))
  return back < 0 ? [] : movedThrough(point, later.slice(back + 1))
}

/** What of it moves automation of that track. */
export const onTrack = (time: ChangedTime, track: string | null): ChangedTime =>
  time.drags?.get(track) ?? time

/** On one track. */
export const ownOnTrack = (own: OwnTime | null | undefined, track: string | null): OwnTime | null =>
  own
    ? {
        ...own,
        live: onTrack(own.live, track),
        session: onTrack(own.session, track),
        back: onTrack(own.back, track),
        sessionBack: onTrack(own.sessionBack, track),
      }
    : null

/** What the person has moved, as one report of Live's tells it: time, or clips. */
export interface OwnMoves {
  time: MovedClips | null
  drag: DraggedClip[]
  /** Time that has moved no clip: all lay across its place, and were cut there. */
  cut?: MovedClips | null
}

/** The time that the person has just moved in Live. */
export interface OwnTime {
  /** As Live counts beats. */
  live: ChangedTime
  session: ChangedTime
  /** Gives the former place of a beat in Live. */
  back: ChangedTime
  sessionBack: ChangedTime
  /** Whose automation went along. */
  tracks: ReadonlySet<string | null>
  /** In the session: what came is a copy of as much right before that place. */
  copied?: MovedTime
  /** When Live told of the clips. */
  at: number
}

/** How far the song's time in Live is the session's. */
export interface SongTimes {
  /** Live carries out a request. Only after that does it tell what the person does to clips meanwhile. */
  readonly isWriting: boolean
  /** When it had carried out the latest. */
  readonly answeredAt: number
  /** Others have moved clips while the person records: nothing moves in Live until the take ends. */
  readonly staysForTake: boolean
  own: OwnTime | null
  /** By lane, as texts: what others have drawn and that time moves no more. It has, or their apps see to it. */
  readonly inPlace: ReadonlyMap<string, ReadonlySet<string>>
  /** What the person has drawn with all in sight that others had drawn there, but for moved time; with when they did. */
  readonly inSight: WeakMap<DocOp, number>
  /** How and when the lane changed in Live, where it may have been yet to follow what others had moved. */
  readonly inLive: WeakMap<DocOp, { former: Point[]; points: Point[]; at: number }>
  /** Whether the automation changed only with clips whose change the session has refused. */
  goesBack(op: SpliceOp): boolean
  /** The person has drawn these, of which some may have been in time that others had just deleted. */
  noteDeleted(lane: string, points: readonly Point[], time: ChangedTime): void
  /** What others have moved lately, and Live had yet to show on the track at that time. */
  unseen(track: string | null, at?: number): ChangedTime[]
  /**
   * Where the session has what lay at that beat under a clip in Live then, if others have just moved clips there.
   * Without the time that the person has moved since.
   */
  underClip(
    track: string | null,
    beat: number,
    at: number,
    since: OwnTime | null,
  ): number | undefined
}

export interface LivePlace {
  id: string
  track: string | null
  beat: number
  /** Where it was in Live until now. */
  before?: number
}

const HOLDS_LANES: ReadonlySet<string> = new Set(['track', 'return', 'master'])

/** Without locators somebody may have dragged the song's end instead, and that takes nothing along of other tracks. */
export const tracksIn = (
  { ids, isEverywhere }: Pick<ChangedTime, 'ids' | 'isEverywhere'>,
  doc: Doc,
): Set<string | null> =>
  new Set(
    isEverywhere
      ? doc.children(SONG_ID).flatMap(({ id, type }) => (HOLDS_LANES.has(type) ? id : []))
      : ids.map((id) => doc.get(id)?.parent ?? null),
  )

function movesIn(changes: readonly DocChange[], doc: Song): (MovedTime & { id: string })[] {
  const longer = new Map(
    changes.flatMap((change): [string, number][] =>
      change.kind === 'set' && change.key === 'length'
        ? [[change.id, Number(change.value) - Number(change.prev)]]
        : [],
    ),
  )
  return changes.flatMap((change) => {
    if (change.kind !== 'set' || change.key !== 'start') return []
    const node = doc.get(change.id)
    // Some of the clips may be gone by now.
    if (node && !isArrangementClip(node)) return []
    const from = Number(change.prev)
    const by = Number(change.value) - from
    // Whoever trims a clip's beginning leaves its end in place.
    const isTrimmed = Math.abs(by + (longer.get(change.id) ?? 0)) < SAME_BEAT
    return { id: change.id, from, by: isTrimmed ? 0 : by }
  })
}

/** What the clips still play whose length changed. `doc` may be from before that, or from later. */
const remainders = (changes: readonly DocChange[], doc: Song) =>
  changes.flatMap((change) => {
    const clip = change.kind === 'set' && change.key === 'length' && doc.get(change.id)
    if (!clip) return []
    const from = Number(clip.props.start)
    const to = from + Math.min(Number(change.value), Number(clip.props.length))
    return { track: clip.parent, from, to }
  })

/** By track: how far behind the end of the clips that are gone or cut the new ones end. */
function movedEnds(changes: readonly DocChange[], doc: Song): Map<string | null, number> {
  const [former, now] = [new Map<string | null, number>(), new Map<string | null, number>()]
  const note = (ends: typeof now, clip: DocNode, length = clip.props.length): void => {
    const end = Number(clip.props.start) + Number(length)
    if (isArrangementClip(clip)) ends.set(clip.parent, Math.max(end, ends.get(clip.parent) ?? 0))
  }
  for (const change of changes) {
    if (change.kind === 'create') note(now, doc.get(change.node.id) ?? change.node)
    if (change.kind === 'delete') note(former, change.node)
    const clip = change.kind === 'set' && change.key === 'length' && doc.get(change.id)
    if (clip) note(former, clip, change.prev)
  }
  return new Map(Array.from(now, ([track, end]) => [track, end - (former.get(track) ?? NaN)]))
}

/** Null unless all clips that moved did so by the same: also what was cut off others on the way. */
function movedAlike(
  changes: readonly DocChange[],
  doc: Song,
): (MovedClips & { isRest: boolean }) | null {
  const moves = movesIn(changes, doc)
  const pieces = cutClips(changes, doc, moves[0]?.by).map(({ clip, piece }) => {
    const from = zeroOf(clip) + Number(piece.props.startMarker)
    const to = from + Number(piece.props.length)
    return { id: piece.id, track: piece.parent, from, to, by: Number(piece.props.start) - from }
  })
  const stayed = pieces.filter(({ by }) => Math.abs(by) < SAME_BEAT)
  // Of duplicated time, and of bars that somebody copies, the original stays where it was.
  const originals = [...stayed, ...remainders(changes, doc)]
  const cuts = pieces.filter(
    ({ track, from, to }) =>
      !originals.some((one) => one.track === track && spansOverlap([one.from, one.to], [from, to])),
  )
  // Without others, time has moved the end of the track as far. Bars that are copied over others leave it in place.
  const ends = moves.length === 0 ? movedEnds(changes, doc) : null
  // What was cut off may have been moved again since.
  const isWithOthers = ({ track, by }: (typeof cuts)[number]): boolean =>
    Math.abs(by - (ends ? ends.get(track)! : moves[0]!.by)) < SAME_BEAT
  moves.push(...cuts.filter(isWithOthers))
  const [first] = moves
  if (!first || first.by === 0 || !moves.some(({ id }) => doc.has(id))) return null
  if (moves.some(({ by }) => Math.abs(by - first.by) > SAME_BEAT)) return null
  // The least beats are also the most exact.
  const { from, by } = moves.reduce((least, move) => (move.from < least.from ? move : least))
  const isEverywhere = changes.some(
    (change) =>
      change.kind === 'set' &&
      doc.get(change.id)?.type === 'locator' &&
      Math.abs(Number(change.value) - Number(change.prev) - by) < SAME_BEAT,
  )
  const isRest = cuts.some(({ id }) => id === first.id)
  return { from, by, ids: moves.map(({ id }) => id), isEverywhere, isRest }
}

/** Null unless several clips moved, or one with locators: a single one was dragged. */
export function movedAsOne(changes: readonly DocChange[], doc: Song): MovedClips | null {
  const moved = movedAlike(changes, doc)
  return moved && (moved.ids.length > 1 || moved.isEverywhere) ? moved : null
}

/** A take stands in one Live only until the session has its file. */
export const isUnshared = ({ props }: DocNode): boolean =>
  props.kind === 'audio' && !isFileRef(props.file)

/** The pieces that moved time had cut off: whoever takes that back makes the clips whole. */
function joinedPieces(changes: readonly DocChange[], doc: Song, by: number): DocNode[] {
  const whole = changes.flatMap((change): DocNode | [] => {
    if (change.kind === 'create') return doc.get(change.node.id) ?? change.node
    const isLonger =
      change.kind === 'set' && change.key === 'length' && Number(change.value) > Number(change.prev)
    const clip = isLonger && doc.get(change.id)
    return clip ? { ...clip, props: { ...clip.props, length: change.value! } } : []
  })
  const clips = whole.filter(isArrangementClip)
  const pieces = changes.flatMap((change) =>
    change.kind === 'delete' && isArrangementClip(change.node) ? change.node : [],
  )
  return pieces.filter((piece) => {
    const [start, end] = clipSpan(piece)
    return clips.some((clip) => {
      const [from, to] = clipSpan(clip)
      return (
        clip.parent === piece.parent && from < start + by - SAME_BEAT && to > end + by - SAME_BEAT
      )
    })
  })
}

/**
 * The time that one gesture has moved: what it changed tells that at once, where `timeMovedSince` has to compare two
 * versions of the song. Null when a clip stayed behind those that moved: somebody has dragged them. `doc` is the
 * document afterwards, where `later` are the clips that came or were dragged since.
 */
export function movedTime(
  changes: readonly DocChange[],
  doc: Song,
  later: Iterable<string> = [],
  isHidden = isUnshared,
): MovedClips | null {
  const moved = movedAlike(changes, doc)
  // What lay behind a cut moves with time, up to the clip's end. The piece may have been dragged since.
  if (!moved || (moved.ids.length === 1 && !moved.isEverywhere && !moved.isRest)) return null
  const { from, by, ids, isEverywhere } = moved
  const made = new Map(
    changes.flatMap((change) => (change.kind === 'create' ? [[change.node.id, change.node]] : [])),
  )
  const others = new Set([...made.keys(), ...ids, ...later])
  const stayed = arrangedClips(doc).filter((clip) => !others.has(clip.id) && !isHidden(clip))
  if (stayed.some(({ props }) => Number(props.start) > from - SAME_BEAT)) return null
  // Nor does the end of a single track tell of the others. What the person has just cut off isn't in `doc` yet.
  const joined = joinedPieces(changes, doc, by)
  const clips = [...ids.map((id) => doc.get(id) ?? made.get(id)), ...joined]
  const tracks = new Set(clips.flatMap((clip) => clip?.parent ?? []))
  const isOneTrack = tracks.size === 1 && !isEverywhere
  if (isOneTrack && stayed.some(({ parent }) => !tracks.has(parent!))) return null
  if (joined[0]) return { ...moved, from: clipSpan(joined[0])[0] }
  // The time may have come anywhere between them, or gone with the clips that lay there.
  const endOf = ({ props }: DocNode): number => Number(props.start) + Number(props.length)
  const gone = changes.flatMap((change) =>
    change.kind === 'delete' && isArrangementClip(change.node) && by < 0 ? endOf(change.node) : [],
  )
  // Duplicated time is filled with copies, whose originals somebody else may just have replaced.
  const copied = changes.flatMap((change) => {
    if (change.kind !== 'create' || !isArrangementClip(change.node) || by < 0) return []
    const end = endOf(change.node)
    return end < from + by + SAME_BEAT ? end - by : []
  })
  const last = stayed.reduce((latest, clip) => Math.max(latest, endOf(clip)), 0)
  return {
    ...moved,
    until: from,
    from: Math.min(from, Math.max(last + Math.max(0, -by), ...gone, ...copied)),
  }
}

export const movedBeat = (beat: number, { from, by }: MovedTime): number =>
  beat > from - SAME_BEAT ? beat + by : beat

export const asChangedTime = ({
  ids,
  from,
  by,
  until = from,
  isEverywhere = false,
}: MovedClips): ChangedTime => ({
  ids,
  isEverywhere,
  steps: [{ from: from + Math.min(0, by), to: until, by }],
  placeOf: (beat) =>
    beat >= from + by && beat <= from - SAME_BEAT ? null : movedBeat(beat, { from, by }),
  nearestTo: (beat) => (beat > from - SAME_BEAT ? beat + by : Math.min(beat, from + by)),
})

/** Whether automation ends as before at another beat, as when clips have moved with it. */
export function haveMoved(before: readonly Point[], now: readonly Point[]): boolean {
  const [last, end] = [before.at(-1), now.at(-1)]
  return last?.[0] !== end?.[0] && String(last?.slice(1)) === String(end?.slice(1))
}

/** The same for beats that differ only by what adding costs. */
export const pointText = ([beat, ...values]: Point, by = 0): string =>
  [(beat! - by).toFixed(3), ...values].join()

export const pointTexts = (points: readonly Point[]): Set<string> =>
  new Set(points.map((one) => pointText(one)))

export function pointsBeside(points: readonly Point[], others: readonly Point[]): Point[] {
  const texts = pointTexts(others)
  return points.filter((point) => !texts.has(pointText(point)))
}

/** Whether all that a change draws was so far from there before, as with clips that are dragged or copied. */
export function movedBy(
  { from, to, points }: Pick<SpliceOp, 'from' | 'to' | 'points'>,
  by: number,
  former: readonly Point[],
): boolean {
  const texts = pointTexts(former)
  const drawn = pointsBeside(points, pointsWithin([...former], from, to))
  return drawn.length > 0 && drawn.every((point) => texts.has(pointText(point, by)))
}

/** As far as clips and their notes tell. */
export function docBefore(changes: readonly DocChange[], doc: Doc): Doc {
  const before = doc.clone()
  const back = changes.flatMap((change): DocOp | [] =>
    change.kind === 'delete' ? ({ op: 'create', ...change.node } as DocOp) : [],
  )
  const undone = changes.toReversed().flatMap((change): DocOp | [] => {
    if (change.kind === 'create') return { op: 'delete', id: change.node.id }
    if (change.kind !== 'set' || change.prev === undefined) return []
    return { op: 'set', id: change.id, props: { [change.key]: change.prev } }
  })
  for (const op of [...back, ...undone]) before.apply(op)
  return before
}

/** Also of somebody who returns and has moved time more than once. */
export function changedTime(
  changes: readonly DocChange[],
  doc: Doc,
  later: Iterable<string> = [],
): ChangedTime | null {
  const once = movedTime(changes, doc, later)
  if (once) return asChangedTime(once)
  const moves = movesIn(changes, doc).filter(({ by }) => by !== 0)
  const isEven = moves.every(({ by }) => Math.abs(by - moves[0]!.by) < SAME_BEAT)
  return isEven ? null : changedTimes(changes, doc)
}

export interface DraggedClip {
  id: string
  track: string | null
  from: number
  length: number
  by: number
}

/** Clips take the automation under them along. `covers`: in place of what is where they go. */
export function asDrag(clips: readonly DraggedClip[], covers = false): ChangedTime | null {
  if (clips.length === 0) return null
  const drags = [...Map.groupBy(clips, ({ track }) => track)].map(
    ([track, dragged]): [string | null, ChangedTime] => {
      const isUnder = (beat: number, from: number, length: number): boolean =>
        beat > from - SAME_BEAT && beat < from + length - SAME_BEAT
      const nearestTo = (beat: number): number =>
        beat + (dragged.find(({ from, length }) => isUnder(beat, from, length))?.by ?? 0)
      const isCovered = (beat: number): boolean =>
        covers &&
        nearestTo(beat) === beat &&
        dragged.some(({ from, by, length }) => isUnder(beat, from + by, length))
      const placeOf = (beat: number): number | null => (isCovered(beat) ? null : nearestTo(beat))
      return [track, { ids: dragged.map(({ id }) => id), steps: [], placeOf, nearestTo }]
    },
  )
  const stay = (beat: number): number => beat
  const ids = clips.map(({ id }) => id)
  return { ids, steps: [], placeOf: stay, nearestTo: stay, drags: new Map(drags) }
}

/** Whoever trims or crops a clip leaves what it plays in place. */
export function draggedClips(changes: readonly DocChange[], doc: Song): DraggedClip[] {
  const trimmed = new Set(
    changes.flatMap((change) =>
      change.kind === 'set' && ['length', 'startMarker'].includes(change.key) ? change.id : [],
    ),
  )
  return movesIn(changes, doc).flatMap(({ id, from, by }) => {
    const node = doc.get(id)
    return by !== 0 && node && !trimmed.has(id)
      ? { id, track: node.parent, from, length: Number(node.props.length), by }
      : []
  })
}

/** Also where as much came as went, which looks as if clips were dragged over others. Copies the document. */
export function changedTimes(changes: readonly DocChange[], doc: Doc): ChangedTime | null {
  const time = timeMovedSince(docBefore(changes, doc), doc)
  if (!time) return null
  const { tracks, ...places } = time
  const others = doc.children(SONG_ID, 'track').filter(({ id }) => !tracks.has(id))
  if (
    tracks.size === 1 &&
    others.some(({ id }) => doc.children(id, 'clip').some(isArrangementClip))
  )
    return null
  const ids = movesIn(changes, doc).flatMap(({ id, by }) =>
    by !== 0 && tracks.has(doc.get(id)?.parent ?? null) ? id : [],
  )
  return { ids, ...places }
}
