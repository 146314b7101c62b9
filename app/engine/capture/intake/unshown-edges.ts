// Others have cut a clip, or drawn it out again, and this Live is yet to show that. Whoever trims, cuts or deletes it
// meanwhile means only what they see: the rest stays, as a clip of its own.
import { clipSpan, copyOps, isArrangementClip, laneOf, spansOverlap } from '@vantoro/core'
import type { DocNode, Props, Span } from '@vantoro/core'
import { SAME_BEAT, isUnshared } from '../../context/index.ts'
import type { CaptureScope } from '../scope.ts'

/** The part of the clip that lies there. */
function partOf({ props }: DocNode, [from, to]: Span): Props {
  const [loopStart, loopEnd] = [Number(props.loopStart), Number(props.loopEnd)]
  const beat = Number(props.startMarker) + from - Number(props.start)
  const isLaterRound = props.looping === true && beat >= loopEnd && loopEnd > loopStart
  const startMarker = isLaterRound ? loopStart + ((beat - loopStart) % (loopEnd - loopStart)) : beat
  return { start: from, startMarker, length: to - from }
}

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

/** Where an edge goes that the person has put from one beat to another. */
function edgeAt(session: number, from: number, to: number): number {
  if (isSame(from, to)) return session
  return to > from ? Math.max(session, to) : Math.min(session, to)
}

/**
 * `before` and `after`: the clip in Live; none after its delete. Gives the place that the clip gets in the session, or
 * undefined for the one that Live reports.
 */
export function placeAsShown(
  scope: CaptureScope,
  clip: DocNode,
  before: Props,
  after?: Props,
): Props | undefined {
  if (!isArrangementClip(clip) || isUnshared(clip)) return undefined
  const zeroOf = ({ start, startMarker }: Props): number => Number(start) - Number(startMarker)
  const hasMoved = after && !isSame(zeroOf(before), zeroOf(after))
  if (hasMoved) return undefined
  const [first, last] = clipSpan(clip)
  // With its beginning where it was, others may also have moved it.
  const by = before.startMarker === clip.props.startMarker ? first - Number(before.start) : 0
  const [from, to] = clipSpan({ props: before }).map((beat) => beat + by) as [number, number]
  const [start, end] = after
    ? (clipSpan({ props: after }).map((beat) => beat + by) as [number, number])
    : [to, from]
  const edges: Span = [edgeAt(first, from, start), edgeAt(last, to, end)]
  // What the person has left of it is in another clip by now.
  if (after && edges[1] - edges[0] < SAME_BEAT) return partOf(clip, [first, last])
  const rests: Span[] = [
    [first, start > from ? from : first],
    [end < to ? to : last, last],
  ]
  const { submit, computer } = scope.ctx
  for (const rest of rests) {
    const part = partOf(clip, rest)
    if (rest[1] - rest[0] < SAME_BEAT || isCovered(scope, clip, part)) continue
    const id = computer.newId()
    for (const op of copyOps(scope.doc, clip, id, part)) submit(op)
    scope.giveBack(id)
  }
  return partOf(clip, edges)
}
