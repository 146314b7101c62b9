// Finds what has become of the clips that somebody has cut: which new clips play beats of theirs.
import type { Doc, DocNode } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { SAME_BEAT, arrangedClips, lengthOf, near, startOf } from './arranged-clips.ts'
import { beatIn, leftOf, rounded } from './clip-pieces.ts'
import type { Piece } from './clip-pieces.ts'

/** A new clip that may be a part of a former one. */
interface Candidate {
  of: DocNode
  piece: Piece
  /** How far it lies from where that part was. */
  by: number
  alike: number
}

/** Gives the clips of `doc` that play what a clip of `base` did, in its order. */
export function piecesIn(base: Doc, doc: Doc): (clip: DocNode) => Piece[] {
  const search = new Search(base, doc)
  const pieces = new Map<string, Piece[]>()
  const candidates: Candidate[] = []
  for (const clip of search.cutClips()) {
    candidates.push(...search.partsOf(clip))
    const now = doc.get(clip.id)
    if (now) pieces.set(clip.id, [leftOf(clip, now)])
  }
  assign(candidates, pieces)
  return (clip) => {
    const now = doc.get(clip.id)
    return pieces.get(clip.id) ?? (now ? [leftOf(clip, now)] : [])
  }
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

const overlap = (one: Piece, other: Piece): boolean =>
  Math.min(one.to, other.to) - Math.max(one.from, other.from) > SAME_BEAT

class Search {
  private readonly base: Doc
  private readonly doc: Doc
  /** The new clips, by their track. */
  private readonly made: ReadonlyMap<string | null, DocNode[]>
  private readonly notes = new Map<DocNode, Set<string>>()

  constructor(base: Doc, doc: Doc) {
    this.base = base
    this.doc = doc
    this.made = Map.groupBy(
      arrangedClips(doc).filter(({ id }) => !base.has(id)),
      ({ parent }) => parent,
    )
  }

  /** Those that are gone, or have another length. */
  cutClips(): DocNode[] {
    if (this.made.size === 0) return []
    return arrangedClips(this.base).filter((clip) => {
      const now = this.doc.get(clip.id)
      return this.made.has(clip.parent) && !(now && near(lengthOf(now), lengthOf(clip)))
    })
  }

  partsOf(clip: DocNode): Candidate[] {
    const now = this.doc.get(clip.id)
    const begin = now ? startOf(now) - leftOf(clip, now).from : startOf(clip)
    return this.made.get(clip.parent)!.flatMap((one): Candidate[] => {
      const beat = beatIn(clip, one, begin)
      const isInside = beat > -SAME_BEAT && beat < lengthOf(clip) - SAME_BEAT
      // What it plays may have slid past the clip's end.
      const from = Math.min(beat, lengthOf(clip) - lengthOf(one))
      const piece = { clip: one, from, to: from + lengthOf(one) }
      const isInPlace = near(startOf(one) - from, begin)
      const isWhole = lengthOf(one) > lengthOf(clip) - SAME_BEAT
      // A whole one is a copy, unless it has taken the place of the clip.
      if (!isInside || (isWhole && (now || !isInPlace))) return []
      const alike = this.likeness(clip, piece, isInPlace)
      // Somebody may have written in it since.
      if (alike < (isInPlace && !isWhole ? 0.5 : 1)) return []
      const distances = [begin, startOf(clip)].map((beat) => Math.abs(startOf(one) - from - beat))
      const isNamesake = one.props.name === (now ?? clip).props.name
      const by = Math.min(...distances)
      return [{ of: clip, piece, by, alike: isNamesake ? alike + 1 : alike }]
    })
  }

  /** From 0 to 1: how much of what they play is the same. */
  private likeness(clip: DocNode, { clip: one, from, to }: Piece, isInPlace: boolean): number {
    const { base, doc } = this
    if (one.props.kind !== clip.props.kind) return 0
    if (clip.props.kind === 'audio') {
      const [before, file] = [clip.props.file, one.props.file]
      if (isFileRef(file)) return isFileRef(before) && file.sha256 === before.sha256 ? 1 : 0
      // Live makes the rest anew where time is deleted over a clip's beginning, and its sound is shared only later.
      return from > SAME_BEAT && near(to, lengthOf(clip)) ? 1 : 0
    }
    const here = this.notesOf(doc, one)
    const now = doc.get(clip.id)
    const versions = [this.notesOf(base, clip), ...(now ? [this.notesOf(doc, now)] : [])]
    return Math.max(...versions.map((notes) => shareOf(here, notes, isInPlace)))
  }

  private notesOf(doc: Doc, clip: DocNode): Set<string> {
    let notes = this.notes.get(clip)
    if (!notes) {
      const held = doc.children(clip.id, 'note')
      notes = new Set(held.map(({ props }) => [props.pitch, rounded(props.start)].join()))
      this.notes.set(clip, notes)
    }
    return notes
  }
}

/** Elsewhere only the very same notes count: in a large song nearly all pairs end there. */
function shareOf(one: Set<string>, other: Set<string>, isInPlace: boolean): number {
  if (!isInPlace) return one.size === other.size && one.isSubsetOf(other) ? 1 : 0
  const all = one.union(other).size
  return all === 0 ? 1 : one.intersection(other).size / all
}
