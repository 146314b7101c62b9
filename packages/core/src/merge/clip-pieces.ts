// What has become of a clip: somebody may have cut it, trimmed it, put something over its middle or deleted time in it.
// Then other clips play its beats, each of them some.
import { compareText, textOf } from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { SAME_BEAT, arrangedClips, endOf, lengthOf, near, startOf } from './arranged-clips.ts'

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
function beatIn(clip: DocNode, piece: DocNode, begin: number): number {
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
  return by + round * (least > most ? turns : Math.min(Math.max(turns, least), most))
}

/** What a clip itself plays of what it was. */
function leftOf(clip: DocNode, now: DocNode): Piece {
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
  const from = isWhole ? 0 : isCounted ? beatIn(clip, now, startOf(clip)) : lengthOf(clip) - length
  return { clip: now, from, to: from + length }
}

const overlap = (one: Piece, other: Piece): boolean =>
  Math.min(one.to, other.to) - Math.max(one.from, other.from) > SAME_BEAT

/** A new clip that may be a part of a former one. */
interface Candidate {
  of: DocNode
  piece: Piece
  /** How far it lies from where that part was. */
  by: number
  alike: number
}

/** Of several alike the nearest was cut off, and others are copies, as where time was duplicated. */
function assign(candidates: Candidate[], pieces: Map<string, Piece[]>): void {
  const taken = new Set<DocNode>()
  for (const { of, piece } of candidates.sort((a, b) => b.alike - a.alike || a.by - b.by)) {
    const all = pieces.get(of.id) ?? []
    if (taken.has(piece.clip) || all.some((one) => overlap(one, piece))) continue
    taken.add(piece.clip)
    pieces.set(of.id, [...all, piece])
  }
  for (const all of pieces.values()) all.sort((a, b) => a.from - b.from)
}

/** Gives the clips of `doc` that play what a clip of `base` did, in its order. */
export function piecesIn(base: Doc, doc: Doc): (clip: DocNode) => Piece[] {
  const made = Map.groupBy(
    arrangedClips(doc).filter(({ id }) => !base.has(id)),
    ({ parent }) => parent,
  )
  const sounds = new Map<DocNode, Set<string>>()
  const soundsOf = (where: Doc, clip: DocNode): Set<string> => {
    let found = sounds.get(clip)
    if (!found) {
      const notes = where.children(clip.id, 'note')
      found = new Set(notes.map(({ props }) => [props.pitch, rounded(props.start)].join()))
      sounds.set(clip, found)
    }
    return found
  }
  /** How much of what they play is the same. */
  const likeness = (one: Set<string>, other: Set<string>, isInPlace: boolean): number => {
    // In a large song nearly all pairs end here.
    if (!isInPlace) return one.size === other.size && one.isSubsetOf(other) ? 1 : 0
    const all = one.union(other).size
    return all === 0 ? 1 : one.intersection(other).size / all
  }
  const pieces = new Map<string, Piece[]>()
  const found: Candidate[] = []
  for (const clip of made.size > 0 ? arrangedClips(base) : []) {
    const now = doc.get(clip.id)
    const others = made.get(clip.parent) ?? []
    if (others.length === 0 || (now && near(lengthOf(now), lengthOf(clip)))) continue
    const left = now && leftOf(clip, now)
    const begin = left ? startOf(left.clip) - left.from : startOf(clip)
    const alikeness = (one: DocNode, from: number, isInPlace: boolean): number => {
      const [before, file] = [clip.props.file, one.props.file]
      if (one.props.kind !== clip.props.kind) return 0
      if (clip.props.kind === 'audio') {
        if (isFileRef(file)) return isFileRef(before) && file.sha256 === before.sha256 ? 1 : 0
        // Live makes the rest anew where time is deleted over a clip's beginning, and its sound is shared only later.
        return from > SAME_BEAT && near(from + lengthOf(one), lengthOf(clip)) ? 1 : 0
      }
      const here = soundsOf(doc, one)
      return Math.max(
        likeness(here, soundsOf(base, clip), isInPlace),
        now ? likeness(here, soundsOf(doc, now), isInPlace) : 0,
      )
    }
    for (const one of others) {
      const from = beatIn(clip, one, begin)
      const piece = { clip: one, from, to: from + lengthOf(one) }
      const isInside = from > -SAME_BEAT && piece.to < lengthOf(clip) + SAME_BEAT
      // A whole one is a copy.
      const isPart = lengthOf(one) < lengthOf(clip) - SAME_BEAT
      const isInPlace = near(startOf(one) - from, begin)
      const alike = isInside && isPart ? alikeness(one, from, isInPlace) : 0
      // Somebody may have written in it since.
      if (alike < (isInPlace ? 0.5 : 1)) continue
      const by = Math.min(
        ...[begin, startOf(clip)].map((beat) => Math.abs(startOf(one) - from - beat)),
      )
      const isNamesake = one.props.name === (now ?? clip).props.name
      found.push({ of: clip, piece, by, alike: isNamesake ? alike + 1 : alike })
    }
    if (left) pieces.set(clip.id, [left])
  }
  assign(found, pieces)
  return (clip) => {
    const now = doc.get(clip.id)
    return pieces.get(clip.id) ?? (now ? [leftOf(clip, now)] : [])
  }
}

/** The beats that are in none of those. */
export const beside = (whole: Beats, others: readonly Beats[]): Beats[] =>
  others
    .reduce(
      (left, other) =>
        left.flatMap(({ from, to }) => [
          { from, to: Math.min(to, other.from) },
          { from: Math.max(from, other.to), to },
        ]),
      [whole],
    )
    .filter(({ from, to }) => to - from > SAME_BEAT)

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
