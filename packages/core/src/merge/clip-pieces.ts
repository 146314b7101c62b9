// Somebody may have cut a clip, trimmed it, put something over its middle or deleted time in it. Then other clips play its
// beats, each of them some.
import { compareText, textOf } from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { SAME_BEAT, endOf, lengthOf, near, startOf } from './arranged-clips.ts'

/** Counted from where a clip began. */
export interface Beats {
  from: number
  to: number
}

/** A clip as it is now, and which beats of a former one it plays. */
export interface Piece extends Beats {
  clip: DocNode
}

const markerOf = ({ props }: DocNode): number => Number(props.startMarker ?? 0)

/** As far as two Lives agree on them. */
export const rounded = (value: unknown): unknown =>
  typeof value === 'number' ? Number(value.toFixed(4)) : value

/** What a clip plays, and how it is automated. */
export function contentsOf(doc: Doc, { id, props: { file } }: DocNode): (string | null)[] {
  const contents = [...doc.children(id, 'note'), ...doc.children(id, 'envelope')].map(({ props }) =>
    JSON.stringify(
      Object.entries(props)
        .filter(([, value]) => value !== null)
        .sort(([a], [b]) => compareText(a, b)),
      (_, value) => rounded(value),
    ),
  )
  return [isFileRef(file) ? file.sha256 : null, ...contents.sort()]
}

/** After how many beats the clip plays the same again; 0 if it never does. */
export function roundOf({ props: { warping, looping, loopStart, loopEnd } }: DocNode): number {
  const round = Number(loopEnd) - Number(loopStart)
  return looping === true && warping !== false && round > SAME_BEAT ? round : 0
}

/** The beat of `clip` at which `piece` begins, if the clip's first beat is at `begin` in the song. */
export function beatIn(clip: DocNode, piece: DocNode, begin: number): number {
  const at = startOf(piece) - begin
  // Without warping, markers are in seconds.
  if (clip.props.warping === false) return at
  const by = markerOf(piece) - markerOf(clip)
  const round = roundOf(clip)
  if (round === 0) return by
  // The marker of a loop goes around in it.
  const last = lengthOf(clip) - lengthOf(piece)
  const [least, most] = [
    Math.ceil((-SAME_BEAT - by) / round),
    Math.floor((last + SAME_BEAT - by) / round),
  ]
  const turns = Math.round((at - by) / round)
  return by + round * (last < 0 ? turns : Math.max(Math.min(turns, most), least))
}

/** What a clip itself plays of what it was. */
export function leftOf(clip: DocNode, now: DocNode): Piece {
  const [length, by] = [lengthOf(now), markerOf(now) - markerOf(clip)]
  const isTrimmed = near(endOf(now), endOf(clip))
  // Without its first rounds, a loop begins in the same place of what it plays.
  const isRound =
    roundOf(clip) > 0 &&
    startOf(now) > startOf(clip) - SAME_BEAT &&
    endOf(now) < endOf(clip) + SAME_BEAT
  // With its length as it was, it was slid or dragged.
  const isWhole =
    (near(by, 0) && !isRound) ||
    (near(length, lengthOf(clip)) && !near(startOf(now) - startOf(clip), by))
  const isCounted = clip.props.warping !== false || isTrimmed
  const beat = isWhole ? 0 : isCounted ? beatIn(clip, now, startOf(clip)) : lengthOf(clip) - length
  // It was slid, too, if it begins where it did, unless only time was deleted over its beginning.
  const isSlid = near(startOf(now), startOf(clip)) && !near(beat + length, lengthOf(clip))
  const from = isSlid ? 0 : beat
  return { clip: now, from, to: from + length }
}

/** The beats that are in none of those. */
export const beside = (whole: Beats, others: readonly Beats[]): Beats[] =>
  others.reduce(
    (left, other) =>
      left
        .flatMap(({ from, to }) => [
          { from, to: Math.min(to, other.from) },
          { from: Math.max(from, other.to), to },
        ])
        // Each time: what is empty would double with every piece.
        .filter(({ from, to }) => to - from > SAME_BEAT),
    [whole],
  )

/** A note or an envelope in a piece, and what it was in the clip. */
export interface Inside {
  node: DocNode
  before: DocNode | undefined
}

const keyOf = ({ type, props }: DocNode): string =>
  type === 'envelope'
    ? textOf(props.target)
    : [props.pitch, rounded(props.start), rounded(props.duration)].join()

const allIn = (doc: Doc, id: string): DocNode[] => [
  ...doc.children(id, 'note'),
  ...doc.children(id, 'envelope'),
]

/** A piece with another id has copies of what was in the clip. */
export function insideOf(base: Doc, clip: DocNode, doc: Doc, piece: DocNode): Inside[] {
  const inside = allIn(doc, piece.id)
  if (piece.id === clip.id) return inside.map((node) => ({ node, before: base.get(node.id) }))
  const before = Map.groupBy(allIn(base, clip.id), keyOf)
  return inside.map((node) => ({ node, before: before.get(keyOf(node))?.shift() }))
}
