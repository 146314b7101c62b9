// One side inserted or deleted time while the other made clips or drew automation behind it, or dragged a clip that the
// other cut in two: what is new goes where it was meant, with the clips around it.
import { SONG_ID, deriveId } from '../base/index.ts'
import { diffDocs } from '../document/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { isArrangementClip } from '../words/index.ts'
import { cutClips, withoutCopies, zeroOf } from './cut-clips.ts'
import { copyOps } from './recreate.ts'

export const SAME_BEAT = 1e-5

/** Time came or went somewhere between the two beats. */
export interface TimeStep {
  from: number
  to: number
  by: number
}

export interface MovedTime {
  /** Gives the new place of a beat, or null in deleted time. */
  placeOf: (beat: number) => number | null
  /** The same, but in deleted time the beat at which that closed. */
  nearestTo: (beat: number) => number
  steps: TimeStep[]
  /** Whose clips have moved: somebody may have dragged the song's end instead. */
  tracks: ReadonlySet<string | null>
}

interface Span {
  from: number
  to: number
  by: number
  /** Of each of its clips. */
  tracks: (string | null)[]
}

export const arrangedClips = (doc: Pick<Doc, 'children'>): DocNode[] =>
  doc
    .children(SONG_ID, 'track')
    .flatMap(({ id }) => doc.children(id, 'clip'))
    .filter(isArrangementClip)

const startOf = ({ props }: DocNode): number => Number(props.start)
export const endOf = ({ props }: DocNode): number => Number(props.start) + Number(props.length)
export const near = (a: number, b: number): boolean => Math.abs(a - b) < SAME_BEAT

/** Whether it only begins elsewhere in what it plays, which may be a loop or counted in seconds. */
export const isTrimmed = (before: DocNode, now: DocNode): boolean =>
  near(endOf(now), endOf(before)) && now.props.startMarker !== before.props.startMarker

const isStill = ({ by }: Span): boolean => near(by, 0)

/** Whether the two lie one behind the other, and did so before. */
function inOrder(one: Span, other: Span): boolean {
  const [first, second] = one.from < other.from ? [one, other] : [other, one]
  const gap = second.from - first.to
  return gap > -SAME_BEAT && gap + second.by - first.by > -SAME_BEAT
}

/** Null unless time was inserted or deleted since `base`. What `other` has moved as well says nothing of it. */
export function movedTime(base: Doc, moved: Doc, other = base): MovedTime | null {
  const clips = arrangedClips(moved)
  // Where deleted time has cut off a clip's beginning, the rest has moved.
  const shiftIn = (doc: Doc, id: string): number => {
    const [before, now] = [base.get(id)!, doc.get(id)!]
    return isTrimmed(before, now) ? 0 : zeroOf(now) - zeroOf(before)
  }
  const known = clips
    .filter(({ id }) => base.has(id) && (!other.has(id) || near(shiftIn(other, id), 0)))
    .map((clip): Span => {
      const by = shiftIn(moved, clip.id)
      return { from: startOf(clip) - by, to: endOf(clip) - by, by, tracks: [clip.parent] }
    })
  // Comparing documents costs as much as the merge itself.
  const isCut =
    clips.some(({ id }) => !base.has(id)) &&
    arrangedClips(base).some(({ id, props }) => moved.get(id)?.props.length !== props.length)
  if (!isCut && known.every(isStill)) return null
  const cuts = isCut ? withoutCopies(cutClips(diffDocs(base, moved), moved), base) : []
  const pieces = cuts.flatMap(({ clip, piece }): Span | [] => {
    const before = base.get(clip.id)
    if (!before) return []
    const from = zeroOf(before) + Number(piece.props.startMarker)
    const by = Number(piece.props.start) - from
    return { from, to: from + Number(piece.props.length), by, tracks: [piece.parent] }
  })
  const together: Span[] = []
  for (const part of [...known, ...pieces].sort((a, b) => a.from - b.from)) {
    const last = together.at(-1)
    if (last && near(last.by, part.by)) {
      last.to = Math.max(last.to, part.to)
      last.tracks.push(...part.tracks)
    } else together.push(part)
  }
  // What moved alone, or past others, was dragged.
  const still = together.filter(isStill)
  const spans = together.filter(
    (span) => isStill(span) || (span.tracks.length > 1 && still.every((one) => inOrder(span, one))),
  )
  const isWhole = spans.every((span, i) => i === 0 || inOrder(spans[i - 1]!, span))
  if (!isWhole || spans.every(isStill)) return null
  const tracks = new Set(spans.flatMap((span) => (isStill(span) ? [] : span.tracks)))
  const lost = arrangedClips(base).filter(({ id }) => !moved.has(id))
  const steps = spans.flatMap((span, i): TimeStep | [] => {
    const last = spans[i - 1] ?? { to: 0, by: 0 }
    const by = span.by - last.by
    if (near(by, 0)) return []
    // Time came or went somewhere in this gap, maybe with the clips that lay there.
    const inGap = lost.filter(
      (clip) => startOf(clip) > last.to - SAME_BEAT && endOf(clip) < span.from + SAME_BEAT,
    )
    const [from, to] = [Math.min(...inGap.map(startOf)), Math.max(...inGap.map(endOf))]
    return near(to - from, -by) ? { from, to, by } : { from: last.to, to: span.from, by }
  })
  return { ...timeOf(steps), tracks }
}

/** How far it moves what lies at the beat, or just behind it. */
export const shiftAt = (steps: readonly TimeStep[], beat: number): number =>
  steps.reduce((sum, { to, by }) => (beat > to - SAME_BEAT ? sum + by : sum), 0)

export function timeOf(steps: TimeStep[]): Omit<MovedTime, 'tracks'> {
  const gapAt = (beat: number): TimeStep | undefined =>
    steps.find(({ from, to }) => beat > from - SAME_BEAT && beat <= to - SAME_BEAT)
  const nearestTo = (beat: number): number => {
    const by = shiftAt(steps, beat)
    const gap = gapAt(beat)
    return by + (gap ? Math.min(beat, gap.to + gap.by) : beat)
  }
  const placeOf = (beat: number): number | null => {
    const gap = gapAt(beat)
    return gap && near(gap.to - gap.from, -gap.by) ? null : nearestTo(beat)
  }
  return { steps, placeOf, nearestTo }
}

/** What happened in `time` at the place of a step of somebody else's. */
export const stepsAt = ({ from, to }: TimeStep, time: Pick<MovedTime, 'steps'>): TimeStep[] =>
  time.steps.filter(
    (step) =>
      (near(from, step.from) && near(to, step.to)) ||
      Math.min(to, step.to) - Math.max(from, step.from) > SAME_BEAT,
  )

/** Where a clip belongs that lies in the time from before. Null if it stays where it is. */
export function followedStart({ props }: DocNode, time: Pick<MovedTime, 'placeOf'>): number | null {
  const [from, half] = [Number(props.start), Number(props.length) / 2]
  const [start, middle] = [time.placeOf(from), time.placeOf(from + half)]
  if (start === null || near(start, from)) return null
  // Where a gap has become smaller, nobody knows what of it is gone.
  return near(Number(middle) - start, half) ? start : null
}

/** What `made` cut off clips that `moved` has dragged elsewhere, and not with `time`, goes along with those. */
function followedPieces(base: Doc, made: Doc, moved: Doc, time: MovedTime | null): DocOp[] {
  const isAt = (one: DocNode, before: DocNode): boolean =>
    one.parent === before.parent && (isTrimmed(before, one) || near(zeroOf(one), zeroOf(before)))
  const wentWithTime = (before: DocNode, now: DocNode): boolean =>
    Number(time?.tracks.size) > 1 && near(startOf(now), time!.nearestTo(startOf(before)))
  const dragged = new Map(
    arrangedClips(moved).flatMap((now) => {
      const before = base.get(now.id)
      // Where time was deleted over its beginning, only the piece is left.
      const isDragged =
        before &&
        !isAt(now, before) &&
        !wentWithTime(before, now) &&
        isAt(made.get(now.id) ?? before, before)
      return isDragged ? [[now.id, { before, now }]] : []
    }),
  )
  // Comparing documents costs as much as the merge itself.
  if (dragged.size === 0) return []
  // It may have been cut by inserted time, and lies behind that.
  const own = movedTime(base, made)
  const placeOf = (beat: number): number =>
    (own && own.tracks.size > 1 ? own.placeOf(beat) : null) ?? beat
  const cuts = withoutCopies(cutClips(diffDocs(base, made), made), base)
  return cuts.flatMap(({ clip, piece }): DocOp[] => {
    const { before, now } = dragged.get(clip.id) ?? {}
    if (!before || !now || moved.has(piece.id)) return []
    const [id, from] = [piece.id, Number(piece.props.startMarker)]
    const isLeft = near(startOf(piece), placeOf(zeroOf(before) + from))
    if (piece.parent !== before.parent || !isLeft) return []
    // What others have cut off themselves may not have gone along.
    const isInside = from < Number(now.props.startMarker) + Number(now.props.length) - SAME_BEAT
    if (!isInside || now.props.take !== before.props.take) return []
    return [
      { op: 'move', id, parent: now.parent! },
      { op: 'set', id, props: { start: placeOf(zeroOf(now) + from) } },
    ]
  })
}

/** A part of a clip that lay across time that came or went. */
export interface TimePart {
  /** Before that. */
  from: number
  length: number
  startMarker: number
}

/** Whose sound is yet to be shared can't be cut, nor what isn't warped: its markers don't follow the beats. */
export const isWhole = ({ props: { kind, file, warping } }: DocNode): boolean =>
  kind === 'audio' && (!isFileRef(file) || warping === false)

/** Null unless the clip lies across that time, and can be cut there. */
export function partsInTime(clip: DocNode, steps: readonly TimeStep[]): TimePart[] | null {
  const { looping, startMarker, loopEnd } = clip.props
  const [start, end] = [startOf(clip), endOf(clip)]
  const inside = steps.filter(({ from, to }) => to > start + SAME_BEAT && from < end - SAME_BEAT)
  const isKnown = ({ from, to, by }: TimeStep): boolean => near(from, to) || near(to - from, -by)
  // Nor do those in a loop.
  const isRound =
    looping === true && Number(startMarker) + end - start > Number(loopEnd) + SAME_BEAT
  if (inside.length === 0 || isWhole(clip) || isRound || !inside.every(isKnown)) return null
  return [start, ...inside.map(({ to }) => to)]
    .map((from, i) => ({
      from,
      length: (inside[i]?.from ?? end) - from,
      startMarker: Number(startMarker) + from - start,
    }))
    .filter(({ length }) => length > SAME_BEAT)
}

/** A new clip that lies across that time is cut there, as if it had been there before. Null if it isn't. */
export const cutByTime = (
  doc: Doc,
  clip: DocNode,
  { steps }: Pick<MovedTime, 'steps'>,
): DocOp[] | null =>
  partsInTime(clip, steps)?.flatMap(({ from, ...part }, i): DocOp[] => {
    const props = { start: from + shiftAt(steps, from), ...part }
    if (i === 0) return [{ op: 'set', id: clip.id, props }]
    return copyOps(doc, clip, deriveId(clip.id, String(from)), props)
  }) ?? null

/**
 * Puts the clips and locators that only `made` has where they belong in `moved`: none of those that stay where they are.
 * `uncut` is `moved` without the cuts that `made` brings.
 */
export function followedNew(base: Doc, made: Doc, moved: Doc, uncut = moved): DocOp[] {
  const isNew = ({ id }: DocNode): boolean => !base.has(id) && !moved.has(id)
  const own = arrangedClips(made).filter(isNew)
  const locators = made.children(SONG_ID, 'locator').filter(isNew)
  if (own.length + locators.length === 0) return []
  const all = movedTime(base, moved)
  const pieces = followedPieces(base, made, uncut, all)
  // Beside what `made` has moved, a dragged stretch would pass for time.
  const time = all && movedTime(base, moved, made)
  if (!time) return pieces
  const placed = new Set(pieces.map(({ id }) => id))
  const isOfAll = time.tracks.size > 1
  // What lies behind one track's clips only is no time.
  const following = own.filter(
    ({ id, parent }) => !placed.has(id) && (isOfAll || time.tracks.has(parent)),
  )
  return [
    ...pieces,
    ...following.flatMap((clip): DocOp | DocOp[] => {
      const cut = isOfAll ? cutByTime(made, clip, time) : null
      if (cut) return cut
      const start = followedStart(clip, time)
      return start === null ? [] : { op: 'set', id: clip.id, props: { start } }
    }),
    ...(isOfAll ? locators : []).flatMap(({ id, props }): DocOp | [] => {
      const beat = time.placeOf(Number(props.time))
      return beat === null || near(beat, Number(props.time))
        ? []
        : { op: 'set', id, props: { time: beat } }
    }),
  ]
}
