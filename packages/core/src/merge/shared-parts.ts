// Both sides have worked on a clip, and one of them has cut or trimmed it: which of its beats both of them still play.
import { valuesEqual } from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { SAME_BEAT, arrangedClips, near } from './arranged-clips.ts'
import { isInDeletedTime } from './both-times.ts'
import type { Moves } from './both-times.ts'
import type { Beats, Piece } from './clip-pieces.ts'
import { piecesIn } from './found-pieces.ts'
import type { Work } from './types.ts'

/** The beats that a clip of each side plays. */
export interface Part {
  ours: Piece
  theirs: Piece
  /** They differ where one side has cut off what the other made longer. */
  beats: Record<'base' | 'ours' | 'theirs', Beats>
}

export interface CutClip {
  clip: DocNode
  ours: Piece[]
  theirs: Piece[]
  parts: Part[]
  /** Each side has left something else of it: that is for the person to decide. */
  isAsked: boolean
}

/** The clips in which somebody has changed anything. */
function touchedIn(base: Doc, doc: Doc): Set<string> {
  const touched = new Set<string>()
  for (const [before, now] of base.unlike(doc)) {
    const { id, type, parent } = (before ?? now)!
    const clip = type === 'clip' ? id : type === 'note' || type === 'envelope' ? parent! : null
    if (clip === null || touched.has(clip)) continue
    const isSame = before && now && before.parent === now.parent
    if (!isSame || !valuesEqual(before.props, now.props)) touched.add(clip)
  }
  return touched
}

const isWhole = (clip: DocNode, pieces: readonly Piece[]): boolean =>
  pieces.every(
    (piece) =>
      piece.clip.id === clip.id && near(piece.from, 0) && near(piece.to, Number(clip.props.length)),
  )

/** One edge, before and on both sides: of two cuts both stand, and so does what only one side has changed. */
function edgesOf(before: number, ours: number, theirs: number, outwards: 1 | -1): number[] {
  const changes = [ours, theirs].map((beat) => outwards * (beat - before))
  const [least, most] = [Math.min(...changes), Math.max(...changes)]
  const isCut = least < -SAME_BEAT
  if (isCut && most > SAME_BEAT) return [before, ours, theirs]
  const edge = before + outwards * (isCut ? least : most)
  return [edge, edge, edge]
}

function partOfBoth({ props }: DocNode, ours: Piece, theirs: Piece): Part | [] {
  if (Math.min(ours.to, theirs.to) - Math.max(ours.from, theirs.from) < SAME_BEAT) return []
  const from = edgesOf(0, ours.from, theirs.from, -1)
  const to = edgesOf(Number(props.length), ours.to, theirs.to, 1)
  const [base, own, others] = from.map((beat, i): Beats => ({ from: beat, to: to[i]! }))
  return { ours, theirs, beats: { base: base!, ours: own!, theirs: others! } }
}

export function clipsCut(
  { base, mine }: Work,
  session: Doc,
  moves: Moves | null,
  asked: ReadonlySet<string>,
): CutClip[] {
  const [own, others] = [mine, session].map((doc) => touchedIn(base, doc))
  const [ownPieces, theirPieces] = [mine, session].map((doc) => piecesIn(base, doc))
  return arrangedClips(base).flatMap((clip): CutClip | [] => {
    if (!own!.has(clip.id) || !others!.has(clip.id)) return []
    const [ours, theirs] = [ownPieces!(clip), theirPieces!(clip)]
    if (isWhole(clip, ours) && isWhole(clip, theirs)) return []
    const parts = ours.flatMap((one) => theirs.flatMap((other) => partOfBoth(clip, one, other)))
    const isApart = parts.length === 0 && ours.length > 0 && theirs.length > 0
    const isAsked = asked.has(clip.id) || (isApart && !isInDeletedTime(moves, clip))
    return { clip, ours, theirs, parts, isAsked }
  })
}
