// Both sides have cut a clip in two. At the same beat, one of them perhaps by inserting time there, that is one cut, so
// the person's new clip takes the place of the session's. At different beats it becomes three.
import { compareText, nearlyEqual, valuesEqual } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { isArrangementClip } from '../words/index.ts'
import { isClipSetting } from './copied-clips.ts'
import { zeroOf } from './cut-clips.ts'
import { arrangedClips } from './followed-time.ts'

export interface SameCuts {
  /** Deletes the session's new clips, or ends its clips at the person's cut. */
  inSession: DocOp[]
  /** Gives the person's what was changed of the session's. */
  inMine: DocOp[]
  /** Puts the person's where they belong, as the session is now, and ends them at its cuts. */
  inMerge: DocOp[]
}

/** As far as two Lives agree on them. */
const rounded = (value: unknown): unknown =>
  typeof value === 'number' ? Number(value.toFixed(4)) : value

function contentsOf(doc: Doc, { id, props: { file } }: DocNode): Json {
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

/** The clip from whose end the new one came. */
function cutClip(base: Doc, doc: Doc, piece: DocNode): DocNode | undefined {
  const from = Number(piece.props.startMarker)
  const shift = (one: DocNode): number => Math.abs(zeroOf(piece) - zeroOf(one))
  const [clip] = doc
    .children(piece.parent!, 'clip')
    .filter(
      (one) =>
        isArrangementClip(one) &&
        base.has(one.id) &&
        nearlyEqual(Number(one.props.startMarker) + Number(one.props.length), from),
    )
    .sort((a, b) => shift(a) - shift(b))
  return clip
}

/** New clips by what they are of which clip. Nobody knows of several alike which is the cut, and which its copy. */
const byCut = (base: Doc, doc: Doc, made: DocNode[]): Map<string, DocNode[]> =>
  Map.groupBy(made, (piece) => {
    const { startMarker, length, take } = piece.props
    const clip = cutClip(base, doc, piece)?.id ?? piece.id
    return JSON.stringify([clip, rounded(startMarker), rounded(length), take ?? null])
  })

/** Whether the piece lies behind its clip still, or went as far as others: else it may be a copy, put elsewhere. */
const wentAlong = (base: Doc, doc: Doc, clip: DocNode, piece: DocNode): boolean =>
  arrangedClips(doc).some(({ id, props }) => {
    const by = Number(props.start) - Number(base.get(id)?.props.start)
    return nearlyEqual(by, zeroOf(piece) - zeroOf(clip))
  })

const fromOf = ({ props }: DocNode): number => Number(props.startMarker)
const toOf = ({ props }: DocNode): number => Number(props.startMarker) + Number(props.length)

/** Ends a clip at a place in what it plays. */
const upTo = ({ id, props }: DocNode, to: number): DocOp => ({
  op: 'set',
  id,
  props: { length: to - Number(props.startMarker) },
})

/** What somebody has set for one part of the clip, and nobody for the other. */
function settingsIn(clip: DocNode, from: DocNode, to: DocNode): DocOp[] {
  const isAsCut = (node: DocNode, key: string): boolean =>
    valuesEqual(node.props[key] ?? null, clip.props[key] ?? null)
  const changed = Object.entries(from.props).filter(
    ([key]) => isClipSetting(key) && !isAsCut(from, key) && isAsCut(to, key),
  )
  return changed.length > 0 ? [{ op: 'set', id: to.id, props: Object.fromEntries(changed) }] : []
}

/** The ends that came off clips, by those. */
const byClip = (base: Doc, doc: Doc, made: DocNode[]): Map<DocNode | undefined, DocNode[]> =>
  Map.groupBy(made, (piece) => {
    const clip = base.get(cutClip(base, doc, piece)?.id ?? '')
    return clip && nearlyEqual(toOf(clip), toOf(piece)) ? clip : undefined
  })

export function sameCuts(base: Doc, mine: Doc, session: Doc): SameCuts {
  const cuts: SameCuts = { inSession: [], inMine: [], inMerge: [] }
  const madeIn = (doc: Doc, other: Doc): DocNode[] =>
    arrangedClips(doc).filter(({ id }) => !base.has(id) && !other.has(id))
  const own = madeIn(mine, session)
  const others = own.length > 0 ? madeIn(session, mine) : []
  if (others.length === 0) return cuts
  const isTogether = (clip: DocNode, piece: DocNode, there: DocNode): boolean =>
    nearlyEqual(zeroOf(piece), zeroOf(there)) ||
    (wentAlong(base, mine, clip, piece) && wentAlong(base, session, clip, there))
  const theirEnds = byClip(base, session, others)
  for (const [clip, [piece, ...more]] of byClip(base, mine, own)) {
    const [there, ...theirMore] = theirEnds.get(clip) ?? []
    if (!clip || !piece || !there || more.length > 0 || theirMore.length > 0) continue
    if (nearlyEqual(fromOf(piece), fromOf(there)) || !isTogether(clip, piece, there)) continue
    const sides = [
      { doc: mine, end: piece, ops: cuts.inMerge, settings: cuts.inMine },
      { doc: session, end: there, ops: cuts.inSession, settings: cuts.inSession },
    ] as const
    const [first, last] = sides.toSorted((a, b) => fromOf(a.end) - fromOf(b.end))
    // What somebody has done inside it since would no longer be heard.
    if (!valuesEqual(contentsOf(first!.doc, first!.end), contentsOf(base, clip))) continue
    first!.ops.push(upTo(first!.end, fromOf(last!.end)))
    last!.ops.push(upTo(last!.doc.get(clip.id)!, fromOf(first!.end)))
    last!.settings.push(...settingsIn(clip, first!.end, last!.end))
  }
  const theirs = byCut(base, session, others)
  for (const [what, [piece, ...copies]] of byCut(base, mine, own)) {
    const [there, ...theirCopies] = theirs.get(what) ?? []
    const clip = there && base.get(cutClip(base, session, there)!.id)
    if (!piece || !clip || copies.length > 0 || theirCopies.length > 0) continue
    if (!isTogether(clip, piece, there)) continue
    // What somebody has done inside it since stays theirs.
    if (!valuesEqual(contentsOf(session, there), contentsOf(base, clip))) continue
    cuts.inMine.push(...settingsIn(clip, there, piece))
    cuts.inSession.push({ op: 'delete', id: there.id })
    const hasMoved = !nearlyEqual(zeroOf(piece), zeroOf(clip))
    const { start } = (hasMoved ? piece : there).props
    cuts.inMerge.push({ op: 'set', id: piece.id, props: { start: Number(start) } })
  }
  return cuts
}
