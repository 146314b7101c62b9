// Somebody cuts a clip in two, as also when they insert time inside it.
import { nearlyEqual } from '../base/index.ts'
import type { Doc, DocChange, DocNode } from '../document/index.ts'
import { isFileRef } from '../schema/index.ts'
import { SAME_BEAT, isArrangementClip } from '../words/index.ts'

export interface Cut {
  clip: DocNode
  /** What came off its end. */
  piece: DocNode
  /** What was copied with it. */
  inside: DocChange[]
}

/** Where in the song the clip's own time begins. */
export const zeroOf = ({ props }: Pick<DocNode, 'props'>): number =>
  Number(props.start) - Number(props.startMarker ?? 0)

const toOf = ({ props }: DocNode): number => Number(props.startMarker) + Number(props.length)

/** Live makes the rest anew where time is deleted over a clip's beginning, and its sound is shared only later. */
const isUnsharedRest = (piece: DocNode, clip: DocNode): boolean =>
  [piece, clip].every(({ props }) => props.kind === 'audio') &&
  !isFileRef(piece.props.file) &&
  nearlyEqual(toOf(piece), toOf(clip))

/**
 * The clips that lost a part to a new one, or all but that. `doc` is the document then, or later. `movedBy`: so far the
 * part may have gone with the clips behind it.
 */
export function cutClips(
  changes: readonly DocChange[],
  doc: Pick<Doc, 'get' | 'has' | 'children'>,
  movedBy = 0,
): Cut[] {
  const gone = changes.flatMap((change) => (change.kind === 'delete' ? change.node : []))
  const cut = changes
    .flatMap((change) => (change.kind === 'set' && change.key === 'length' ? change.id : []))
    .flatMap((id) => doc.get(id) ?? [])
  const clips = Map.groupBy([...cut, ...gone.filter(isArrangementClip)], ({ parent }) => parent)
  if (clips.size === 0) return []
  const goneIds = new Set(gone.map(({ id }) => id))
  const made = changes.filter((change) => change.kind === 'create')
  const pieces = made
    .filter(({ node }) => isArrangementClip(node) && !goneIds.has(node.id))
    .map(({ node }) => doc.get(node.id) ?? node)
  if (pieces.length === 0) return []
  const madeInside = Map.groupBy(made, ({ node }) => node.parent)
  const goneFrom = Map.groupBy(gone, ({ parent }) => parent)
  /** What a clip plays, under whatever ids. */
  const contentsOf = ({ id, props }: DocNode): Set<string> => {
    if (isFileRef(props.file)) return new Set([props.file.sha256])
    const inside = doc.has(id)
      ? doc.children(id)
      : (goneFrom.get(id) ?? madeInside.get(id)?.map(({ node }) => node) ?? [])
    const notes = inside.filter(({ type }) => type === 'note')
    return new Set(notes.map((note) => JSON.stringify([note.props.pitch, note.props.start])))
  }
  /** In its place, the piece may lack what others have just written. */
  const isCopied = (piece: DocNode, clip: DocNode): boolean => {
    const [copied, all] = [contentsOf(piece), contentsOf(clip)]
    const isInPlace = copied.size > 0 && nearlyEqual(zeroOf(piece), zeroOf(clip))
    return copied.isSubsetOf(all) && (copied.size === all.size || isInPlace)
  }
  return pieces.flatMap((piece): Cut[] => {
    // Of equal loops it is the one that lay there.
    const shift = (one: DocNode): number => {
      const by = zeroOf(piece) - zeroOf(one)
      // As likely both ways, it has gone along.
      return Math.min(Math.abs(by - movedBy), Math.abs(by) + SAME_BEAT)
    }
    const [clip] = (clips.get(piece.parent) ?? [])
      .filter(
        (one) =>
          Number(piece.props.startMarker) > Number(one.props.startMarker) &&
          (isUnsharedRest(piece, one) || isCopied(piece, one)),
      )
      .sort((a, b) => shift(a) - shift(b))
    return clip ? [{ clip, piece, inside: madeInside.get(piece.id) ?? [] }] : []
  })
}

/** Of several ends alike the nearest was cut off, and others are copies, as where time was duplicated. */
export function withoutCopies<One extends Pick<Cut, 'clip' | 'piece'>>(
  cuts: readonly One[],
  base: Pick<Doc, 'get'>,
): One[] {
  const shift = ({ clip, piece }: One): number =>
    Math.abs(zeroOf(piece) - zeroOf(base.get(clip.id) ?? clip))
  const byPart = Map.groupBy(
    cuts,
    ({ clip, piece }) => `${clip.id} ${Number(piece.props.startMarker)}`,
  )
  return [...byPart.values()].flatMap((alike) =>
    alike.sort((a, b) => shift(a) - shift(b)).slice(0, 1),
  )
}
