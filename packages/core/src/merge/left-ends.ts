// One side has cut a clip in two, and nothing is left of the first part: somebody has deleted it, or the clip begins behind
// the cut now. The second part is a new clip, but to the other side it is still the former one.
import { nearlyEqual, valuesEqual } from '../base/index.ts'
import { diffDocs } from '../document/index.ts'
import type { Doc, DocNode, DocOp, Props } from '../document/index.ts'
import { editsInCopies } from './copied-clips.ts'
import { cutClips, fromOf, toOf, withoutCopies } from './cut-clips.ts'
import { SAME_BEAT, arrangedClips, movedTime } from './followed-time.ts'
import { recreateOps } from './recreate.ts'
import { contentsOf, isDragged, rounded, settingsIn } from './same-cuts.ts'

/** A clip with the place and the edges of another one. */
const placedAs = (doc: Doc, id: string, { parent, props }: DocNode): DocOp[] =>
  recreateOps(doc, id).map((op) => {
    if (op.op !== 'create' || op.id !== id) return op
    const { start, startMarker, length } = props
    return { ...op, parent: parent!, props: { ...op.props, start, startMarker, length } as Props }
  })

/** The ends that were cut off clips, by the ids of those. Nobody has worked inside them since. */
function endsIn(base: Doc, doc: Doc): Map<string, DocNode> {
  const cuts = withoutCopies(cutClips(diffDocs(base, doc), doc), base)
  return new Map(
    [...Map.groupBy(cuts, ({ clip }) => clip.id)].flatMap(([id, [cut, another]]) => {
      const clip = base.get(id)
      if (!clip || !cut || another || !nearlyEqual(toOf(cut.piece), toOf(clip))) return []
      const isAsCut = valuesEqual(contentsOf(doc, cut.piece), contentsOf(base, clip))
      return isAsCut ? [[id, cut.piece]] : []
    }),
  )
}

/** The clips of which `doc` has at most what the other side has removed, and that has changed the rest. */
function clipsLeft(base: Doc, doc: Doc, other: Doc): DocNode[] {
  const isChanged = (clip: DocNode, now: DocNode): boolean =>
    now.parent !== clip.parent ||
    Object.entries(clip.props).some(
      ([key, value]) => !valuesEqual(rounded(now.props[key]), rounded(value)),
    ) ||
    !valuesEqual(contentsOf(other, now), contentsOf(base, clip))
  return arrangedClips(base).filter((clip) => {
    const [here, there] = [doc.get(clip.id), other.get(clip.id)]
    const isLeft = there && (!here || fromOf(there) > toOf(here) - SAME_BEAT)
    return isLeft === true && isChanged(clip, there)
  })
}

/**
 * Gives that clip one id on both sides. `cutAway`: what the person's version has no more, though nobody has deleted it.
 */
export function leftEnds(
  former: { base: Doc; mine: Doc },
  session: Doc,
): { base: Doc; mine: Doc; cutAway: string[] } {
  const cutAway: string[] = []
  const own = clipsLeft(former.base, former.mine, session)
  // Comparing documents costs as much as the merge itself.
  if (own.length === 0 && clipsLeft(former.base, session, former.mine).length === 0)
    return { ...former, cutAway }
  const [ownTime, theirTime] = [former.mine, session].map((doc) => movedTime(former.base, doc))
  // Where both have moved time, all of that is merged as they have it.
  if (ownTime && theirTime) return { ...former, cutAway }
  const [base, mine] = [former.base.clone(), former.mine.clone()]
  const put = (doc: Doc, ops: readonly DocOp[]): void => {
    for (const op of ops) doc.apply(op)
  }
  const remove = (doc: Doc, id: string): unknown => doc.apply({ op: 'delete', id })
  const ownEnds = endsIn(base, mine)
  for (const clip of own) {
    const { id } = clip
    const [here, end] = [mine.get(id), ownEnds.get(id)]
    if (!end || session.has(end.id)) continue
    // What deleted time has left of a clip follows that.
    if (here ? isDragged(base, mine, clip, here) : ownTime) continue
    remove(mine, id)
    remove(mine, end.id)
    cutAway.push(end.id)
    put(mine, [...placedAs(base, id, end), ...settingsIn(clip, end, clip)])
    ownEnds.delete(id)
  }
  const others = clipsLeft(base, session, mine)
  const theirEnds = others.length > 0 ? endsIn(base, session) : new Map<string, DocNode>()
  for (const clip of others) {
    const { id } = clip
    const [here, now, end] = [mine.get(id)!, session.get(id), theirEnds.get(id)]
    if (!end || mine.has(end.id) || (!now && theirTime)) continue
    const isCut = toOf(here) < fromOf(end) + SAME_BEAT
    const piece = isCut ? ownEnds.get(id) : here
    if (!piece) continue
    const isInEnd = (one: string): boolean => one === end.id || session.get(one)?.parent === end.id
    const edits = editsInCopies(base, session, mine).filter((op) =>
      isInEnd(op.op === 'create' ? op.parent : op.id),
    )
    // Somebody may have dragged the first part away: that isn't deleted without a question.
    const isKept = now
      ? isDragged(base, session, clip, now)
      : isCut && isDragged(base, mine, clip, here)
    if (isCut) {
      remove(mine, piece.id)
      cutAway.push(piece.id)
    }
    put(mine, [...placedAs(session, end.id, piece), ...edits])
    put(base, placedAs(session, end.id, clip))
    if (now || !isKept) for (const doc of [base, mine]) remove(doc, id)
    else put(base, [{ op: 'set', id, props: { length: here.props.length! } }])
    if (now) put(base, placedAs(session, id, now))
    if (now && isKept) put(mine, placedAs(session, id, now))
  }
  return { base, mine, cutAway }
}
