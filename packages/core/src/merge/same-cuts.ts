// Both sides have cut a clip in two at the same beat, one of them perhaps by inserting time there. That is one cut, so
// the person's new clip takes the place of the session's.
import { compareText, nearlyEqual, valuesEqual } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { Doc, DocNode, DocOp } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { isArrangementClip } from '../words/index.ts'
import { isClipSetting } from './copied-clips.ts'
import { zeroOf } from './cut-clips.ts'
import { arrangedClips } from './followed-time.ts'

export interface SameCuts {
  /** Deletes the session's new clips. */
  inSession: DocOp[]
  /** Gives the person's what was changed of the session's. */
  inMine: DocOp[]
  /** Where the person's belong. */
  starts: Map<string, number>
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

export function sameCuts(base: Doc, mine: Doc, session: Doc): SameCuts {
  const cuts: SameCuts = { inSession: [], inMine: [], starts: new Map() }
  const madeIn = (doc: Doc, other: Doc): DocNode[] =>
    arrangedClips(doc).filter(({ id }) => !base.has(id) && !other.has(id))
  const own = madeIn(mine, session)
  const others = own.length > 0 ? madeIn(session, mine) : []
  if (others.length === 0) return cuts
  const theirs = byCut(base, session, others)
  for (const [what, [piece, ...copies]] of byCut(base, mine, own)) {
    const [there, ...theirCopies] = theirs.get(what) ?? []
    const clip = there && base.get(cutClip(base, session, there)!.id)
    if (!piece || !clip || copies.length > 0 || theirCopies.length > 0) continue
    const isInOnePlace = nearlyEqual(zeroOf(piece), zeroOf(there))
    if (
      !isInOnePlace &&
      !(wentAlong(base, mine, clip, piece) && wentAlong(base, session, clip, there))
    )
      continue
    // What somebody has done inside it since stays theirs.
    if (!valuesEqual(contentsOf(session, there), contentsOf(base, clip))) continue
    const isAsCut = (node: DocNode, key: string): boolean =>
      valuesEqual(node.props[key] ?? null, clip.props[key] ?? null)
    const changed = Object.entries(there.props).filter(
      ([key]) => isClipSetting(key) && !isAsCut(there, key) && isAsCut(piece, key),
    )
    if (changed.length > 0)
      cuts.inMine.push({ op: 'set', id: piece.id, props: Object.fromEntries(changed) })
    cuts.inSession.push({ op: 'delete', id: there.id })
    const hasMoved = !nearlyEqual(zeroOf(piece), zeroOf(clip))
    cuts.starts.set(piece.id, Number((hasMoved ? piece : there).props.start))
  }
  return cuts
}
