// Time that somebody inserted or deleted: no document says so, but its clips tell.
import { deriveId } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { SAME_BEAT, arrangedClips, endOf, lengthOf, near, startOf } from './arranged-clips.ts'
import { roundOf } from './clip-pieces.ts'
import type { Piece } from './clip-pieces.ts'
import { piecesIn } from './found-pieces.ts'
import { copyOps } from './recreate.ts'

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

const isStill = ({ by }: Span): boolean => near(by, 0)

/** Whether the two lie one behind the other, and did so before. */
function inOrder(one: Span, other: Span): boolean {
  const [first, second] = one.from < other.from ? [one, other] : [other, one]
  const gap = second.from - first.to
  return gap > -SAME_BEAT && gap + second.by - first.by > -SAME_BEAT
}

/** Those that have moved alike, one behind the other, are one. */
function together(spans: readonly Span[]): Span[] {
  const groups: Span[] = []
  for (const span of spans) {
    const last = groups.at(-1)
    if (last && near(last.by, span.by)) {
      last.to = Math.max(last.to, span.to)
      last.tracks.push(...span.tracks)
    } else groups.push({ ...span, tracks: [...span.tracks] })
  }
  return groups
}

/** A piece of a loop sounds like the rounds beside it, so that only what lies there tells which of them it is. */
function isInManyRounds(clip: DocNode, { from, to }: Piece): boolean {
  const round = roundOf(clip)
  const isInside = from - round > -SAME_BEAT || to + round < lengthOf(clip) + SAME_BEAT
  return round > 0 && isInside
}

/** Null unless time was inserted or deleted since `base`, maybe more than once and beside all sorts of other edits. */
export function timeMovedSince(base: Doc, moved: Doc): MovedTime | null {
  const piecesOf = piecesIn(base, moved)
  const all = arrangedClips(base).flatMap((clip) =>
    piecesOf(clip).map((piece): Span & { isSure: boolean } => {
      const from = startOf(clip) + piece.from
      const by = startOf(piece.clip) - from
      const isSure = !isInManyRounds(clip, piece)
      return { from, to: from + piece.to - piece.from, by, tracks: [piece.clip.parent], isSure }
    }),
  )
  const sure = all.filter(({ isSure }) => isSure)
  const parts = all.filter(
    (part) => part.isSure || sure.every((one) => near(one.by, part.by) || inOrder(one, part)),
  )
  if (parts.every(isStill)) return null
  const grouped = together(parts.sort((a, b) => a.from - b.from))
  // A single clip that lies otherwise than a whole group was dragged, also if it is where it was.
  const isOdd = (one: Span): boolean =>
    one.tracks.length === 1 && grouped.some((many) => many.tracks.length > 2 && !inOrder(one, many))
  const groups = together(grouped.filter((one) => !isOdd(one)))
  // What moved alone, or past others, was dragged.
  const still = groups.filter(isStill)
  const spans = groups.filter(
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
