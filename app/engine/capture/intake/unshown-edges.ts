// Others have cut or moved a clip, or drawn it out again, and this Live is yet to show that. Whoever trims, cuts or
// deletes it meanwhile means only what they see: the rest stays, as a clip of its own.
import { clipSpan, copyOps, isArrangementClip, laneOf, partOf, spansOverlap } from '@vantoro/core'
import type { DocNode, Props, Span } from '@vantoro/core'
import { SAME_BEAT, editLost, isUnshared } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'

/** The person has put another clip over it. */
const isCovered = ({ ctx }: CaptureScope, clip: DocNode, part: Props): boolean =>
  ctx.shadow.children(ctx.ids.toLive(clip.parent!), 'clip').some((live) => {
    const other = ctx.client.confirmedDoc.get(ctx.ids.toDoc(live.id))
    const isBeside = isArrangementClip(other) && other.id !== clip.id
    return (
      isBeside &&
      laneOf(other) === laneOf(clip) &&
      spansOverlap(clipSpan({ props: part }), clipSpan(live))
    )
  })

const isSame = (a: number, b: number): boolean => Math.abs(a - b) < SAME_BEAT

const zeroOf = ({ start, startMarker }: Props): number => Number(start) - Number(startMarker)

/** Where an edge goes that the person has put from one beat to another. */
function edgeAt(session: number, from: number, to: number): number {
  if (isSame(from, to)) return session
  return to > from ? Math.max(session, to) : Math.min(session, to)
}

/** What somebody does to a clip in Live. */
interface ShownEdit {
  before: Props
  /** None after its delete. */
  after?: Props
}

/** The edges that this gives the clip in the session, and where Live's were until then. */
function edgesOf(clip: DocNode, { before, after }: ShownEdit) {
  const [first, last] = clipSpan(clip)
  // Others may also have moved it, and either side may have trimmed its beginning.
  const isWhole = isSame(Number(before.length), last - first)
  const by = isWhole ? first - Number(before.start) : zeroOf(clip.props) - zeroOf(before)
  const there = (props: Props): Span => {
    const [start, end] = clipSpan({ props })
    return [start + by, end + by]
  }
  const [from, to] = there(before)
  const [start, end] = after ? there(after) : [to, from]
  const edges: Span = [edgeAt(first, from, start), edgeAt(last, to, end)]
  const rests: Span[] = [
    [first, start > from ? from : first],
    [end < to ? to : last, last],
  ]
  // What the person has left of it may be in another clip by now.
  const isElsewhere = after && edges[1] - edges[0] < SAME_BEAT
  return isElsewhere ? { edges: [first, last] as const, rests: [], there } : { edges, rests, there }
}

/** Whether what the person has just trimmed off the end plays on, in a piece that Live is yet to get. */
function playsOn(scope: CaptureScope, clip: DocNode, { before, after }: ShownEdit): boolean {
  const [end, to] = [clipSpan({ props: after ?? before })[1], clipSpan({ props: before })[1]]
  if (to - end < SAME_BEAT) return false
  const { ctx, doc } = scope
  // Else the person has cut it, or put another clip there.
  const isFree = ctx.shadow
    .children(ctx.ids.toLive(clip.parent!), 'clip')
    .every((live) => live.props.view !== 'arrangement' || !spansOverlap(clipSpan(live), [end, to]))
  const isPiece = ({ id, props }: DocNode): boolean =>
    props.name === clip.props.name &&
    Number(props.startMarker) > Number(clip.props.startMarker) &&
    !scope.liveOf(id)
  return isFree && doc.children(clip.parent!, 'clip').some(isPiece)
}

/** Gives the place that the clip gets in the session, or undefined for the one that Live reports. */
export function placeAsShown(
  scope: CaptureScope,
  clip: DocNode,
  edit: ShownEdit,
): Props | undefined {
  if (!isArrangementClip(clip) || isUnshared(clip)) return undefined
  const hasMoved = edit.after && !isSame(zeroOf(edit.before), zeroOf(edit.after))
  if (hasMoved) return undefined
  const { edges, rests } = edgesOf(clip, edit)
  const { submit, computer, problem } = scope.ctx
  if (isSame(edges[1], clipSpan(clip)[1]) && playsOn(scope, clip, edit)) problem(editLost(clip.id))
  for (const rest of rests) {
    const part = partOf(clip, rest)
    if (rest[1] - rest[0] < SAME_BEAT || isCovered(scope, clip, part)) continue
    const id = computer.newId()
    for (const op of copyOps(scope.doc, clip, id, part)) submit(op)
    scope.giveBack(id)
  }
  return partOf(clip, edges)
}

interface Reported {
  up: LiveNode
  before: Props | undefined
  isBehind?: boolean
}

const isPieceOf = ({ parent, props }: LiveNode, { up, before = {} }: Reported): boolean =>
  parent === up.parent &&
  props.take === before.take &&
  Number(props.startMarker) > Number(before.startMarker)

/**
 * Gives, by Live id, the places that the session has for what the person has cut off such clips. `moved`: how far it went
 * with the time that they have moved.
 */
export function piecesAsShown(
  scope: CaptureScope,
  reported: Reported[],
  moved = 0,
): Map<string, Props> {
  const { ctx, doc } = scope
  const places = new Map<string, Props>()
  const made = reported.filter(({ up, before }) => up.type === 'clip' && !before)
  for (const cut of made.length > 0 ? reported : []) {
    if (!cut.isBehind) continue
    const id = scope.docIdOf(cut.up)
    const live = ctx.shadow.get(cut.up.id)
    const edit = { before: cut.before!, ...(live && { after: live.props }) }
    for (const { up } of made.filter((one) => isPieceOf(one.up, cut))) {
      const by = [0, moved].find((one) => isSame(zeroOf(up.props), zeroOf(edit.before) + one))
      if (by === undefined) continue
      const part = partLeft(doc.get(id), edit, { ...up.props, start: Number(up.props.start) - by })
      if (part) places.set(up.id, { ...part, start: Number(part.start) + by })
      else {
        ctx.unpaired.add(up.id)
        // Behind a clip that the person has put there, the rest is nobody's doing.
        const isSplit = !live || isSame(Number(up.props.start), clipSpan(live)[1])
        if (by === 0 && isSplit) ctx.problem(editLost(id))
      }
    }
  }
  return places
}

/** Null when others have cut the piece off already, or deleted the clip. */
function partLeft(clip: DocNode | undefined, edit: ShownEdit, piece: Props): Props | null {
  if (!clip) return null
  const { edges, there } = edgesOf(clip, edit)
  const [first, last] = clipSpan(clip)
  const [start, end] = there(piece)
  const span: Span = [Math.max(start, first, edges[1]), Math.min(end, last)]
  return span[1] - span[0] < SAME_BEAT ? null : partOf(clip, span)
}
