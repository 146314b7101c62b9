// Both sides have worked on a clip, and one of them has cut or trimmed it. What each of them did to each of its beats stands:
// so the clip is cut on both sides wherever one of them has cut it, and every part is merged like any other clip.
import { deriveId, envelopeId, textOf, valuesEqual } from '../base/index.ts'
import type { CreateOp, Doc, DocNode, DocOp, Props } from '../document/index.ts'
import { laneOf } from '../words/index.ts'
import { near } from './arranged-clips.ts'
import type { Moves } from './both-times.ts'
import { partOf } from './clip-part.ts'
import { beside, insideOf } from './clip-pieces.ts'
import type { Beats, Inside, Piece } from './clip-pieces.ts'
import { createOpOf } from './recreate.ts'
import { clipsCut } from './shared-parts.ts'
import type { CutClip, Part } from './shared-parts.ts'
import type { Work } from './types.ts'

const EDGES = ['start', 'startMarker', 'length'] as const

/** The edges of a clip that plays these beats only. */
function edgesAt({ clip, from, to }: Piece, beats: Beats): Props {
  const start = Number(clip.props.start) - from
  if (near(from, beats.from) && near(to, beats.to))
    return Object.fromEntries(
      EDGES.filter((key) => key in clip.props).map((key) => [key, clip.props[key]!]),
    )
  return partOf(clip, [start + beats.from, start + beats.to])
}

/** A node as it was before, in the keys that its copy has: others may have yet to come, and some only say that nothing is there. */
function formerOf(before: DocNode, copy: DocNode): DocNode {
  const keys = Object.keys(copy.props).filter(
    (key) => key in before.props || copy.props[key] === null,
  )
  return {
    ...before,
    props: Object.fromEntries(keys.map((key) => [key, before.props[key] ?? null])),
  }
}

const copyOf = (node: DocNode, id: string, parent: string): CreateOp => ({
  ...createOpOf(node),
  id,
  parent,
})

/** The id that something in a clip has in the part of this id. */
function idInside({ id, type, props }: DocNode, clip: DocNode, part: string): string {
  if (type === 'envelope') return envelopeId(part, textOf(props.target))
  return clip.id === part ? id : deriveId(part, 'copy', id)
}

class Cutter {
  readonly base: Doc
  readonly mine: Doc
  readonly inSession: DocOp[] = []
  /**
   * The person's new clips that are parts of the session's now, or of which others have left nothing. Also what is in
   * those: it has other ids in the session, or others may have deleted it.
   */
  readonly cutAway: string[] = []
  private readonly former: Work
  private readonly session: Doc
  private readonly used = new Set<string>()

  constructor(former: Work, session: Doc) {
    this.former = former
    this.session = session
    this.base = former.base.clone()
    this.mine = former.mine.clone()
  }

  cut({ clip, ours, theirs, parts, isAsked }: CutClip): void {
    const { base, mine, former } = this
    if (isAsked) {
      // Neither side has it as it was.
      base.unset(clip.id, EDGES)
      return
    }
    for (const [doc, pieces] of [
      [base, [{ clip }]],
      [mine, ours],
    ] as const)
      for (const piece of pieces) doc.apply({ op: 'delete', id: piece.clip.id })
    const left: Beats[] = parts.map(({ beats }) => beats.base)
    for (const piece of theirs) {
      const inPiece = parts.filter((part) => part.theirs === piece)
      // One of them stays what the session has there.
      const keeper = inPiece.find((part) => part.ours.clip.id === piece.clip.id) ?? inPiece[0]
      for (const part of inPiece) this.shared(clip, part, part === keeper)
      if (keeper) continue
      left.push(piece)
      this.removedHere(clip, piece)
    }
    for (const piece of ours) {
      if (!former.base.has(piece.clip.id) && !mine.has(piece.clip.id))
        this.cutAway.push(piece.clip.id)
      if (parts.some((part) => part.ours === piece)) continue
      left.push(piece)
      this.removedThere(clip, piece)
    }
    // What was heard there stays known, though nobody plays it any more.
    for (const beats of beside({ from: 0, to: Number(clip.props.length) }, left)) {
      const id = deriveId(clip.id, 'gone', String(beats.from))
      this.place(base, id, this.wholeOf(clip), beats)
      for (const { node } of insideOf(former.base, clip, former.base, clip))
        base.apply(copyOf(node, idInside(node, clip, id), id))
    }
  }

  /** What both sides still play. */
  private shared(clip: DocNode, { ours, theirs, beats }: Part, isKept: boolean): void {
    const { base, mine, former, session, inSession } = this
    // No clip can change its lane, also not in Live.
    const lane = laneOf(theirs.clip)
    const here = laneOf(ours.clip) === lane ? ours.clip.id : deriveId(ours.clip.id, lane)
    const id = isKept ? theirs.clip.id : this.freeId(here, theirs.clip.id)
    const edges = edgesAt(theirs, beats.theirs)
    const now = { ...theirs.clip, props: { ...theirs.clip.props, ...edges } }
    if (!isKept) inSession.push(copyOf(now, id, now.parent!))
    else if (!valuesEqual(now.props, theirs.clip.props))
      inSession.push({ op: 'set', id, props: edges })
    this.place(base, id, this.wholeOf(clip, ours.clip), beats.base, now)
    this.place(mine, id, ours, beats.ours, now)
    const own = insideOf(former.base, clip, former.mine, ours.clip)
    const ownOf = new Map(own.map(({ node, before }) => [before, node]))
    /** What the clip had, under the ids that it has in the part. */
    const known = new Map<Inside['before'], string>()
    for (const { node, before } of insideOf(former.base, clip, session, theirs.clip)) {
      const here = before && ownOf.get(before)
      const copied = here ? idInside(here, ours.clip, id) : idInside(node, theirs.clip, id)
      const there = isKept ? node.id : copied
      if (!isKept) inSession.push(copyOf(node, there, id))
      if (before) known.set(before, there)
    }
    for (const { node, before } of own) {
      const there = (before && known.get(before)) ?? idInside(node, ours.clip, id)
      mine.apply(copyOf(node, there, id))
      this.cutAway.push(node.id)
      if (!before) continue
      known.delete(before)
      base.apply(copyOf(formerOf(before, node), there, id))
    }
    for (const [before, there] of known) base.apply(copyOf(before!, there, id))
  }

  /** The session has a part of the clip that the person has removed. */
  private removedHere(clip: DocNode, piece: Piece): void {
    const { base, former, session } = this
    const { id } = piece.clip
    this.place(base, id, this.wholeOf(clip, piece.clip), piece)
    for (const { node, before } of insideOf(former.base, clip, session, piece.clip))
      if (before) base.apply(copyOf(formerOf(before, node), node.id, id))
  }

  /** The person has a part of the clip that others have removed. */
  private removedThere(clip: DocNode, piece: Piece): void {
    const { base, mine, former } = this
    const id = this.freeId(piece.clip.id, 'left')
    this.place(base, id, this.wholeOf(clip, piece.clip), piece)
    this.place(mine, id, piece, piece)
    for (const { node, before } of insideOf(former.base, clip, former.mine, piece.clip)) {
      const inside = idInside(node, piece.clip, id)
      mine.apply(copyOf(node, inside, id))
      if (!before) continue
      this.cutAway.push(node.id)
      base.apply(copyOf(formerOf(before, node), inside, id))
    }
  }

  private readonly wholeOf = (clip: DocNode, copy = clip): Piece => ({
    clip: formerOf(clip, copy),
    from: 0,
    to: Number(clip.props.length),
  })

  /** `now`: the same clip in the session, whose edges are no others for a rounding error. */
  private place(doc: Doc, id: string, piece: Piece, beats: Beats, now?: DocNode): void {
    const edges = edgesAt(piece, beats)
    for (const key of EDGES)
      if (now && near(Number(edges[key]), Number(now.props[key]))) edges[key] = now.props[key]!
    const { props, parent } = piece.clip
    doc.apply({ ...copyOf(piece.clip, id, parent!), props: { ...props, ...edges } })
  }

  /** A clip's own id, unless the session has that elsewhere. */
  private freeId(id: string, ...made: string[]): string {
    const free = this.session.has(id) || this.used.has(id) ? deriveId(...made, 'part', id) : id
    this.used.add(free)
    return free
  }
}

/** Gives both sides the same clips, and the operations that give the session those. */
export function cutAlike(
  sides: Work,
  session: Doc,
  moves: Moves | null,
  asked: ReadonlySet<string>,
): Work & { inSession: DocOp[]; cutAway: string[] } {
  const cut = clipsCut(sides, session, moves, asked)
  if (cut.length === 0) return { ...sides, inSession: [], cutAway: [] }
  const cutter = new Cutter(sides, session)
  for (const one of cut) cutter.cut(one)
  return cutter
}
