// Somebody cut a clip, and it is whole again in the session. Whoever trims, cuts or deletes it while their Live still
// shows the cut means only what they see: the rest stays, as a clip of its own.
import { clipSpan, copyOps, isArrangementClip, laneOf, spansOverlap } from '@vantoro/core'
import type { DocNode, Props } from '@vantoro/core'
import { SAME_BEAT, isUnshared } from '../../context/index.ts'
import type { CaptureScope } from '../scope.ts'

/** The part of the clip that lies there. */
function partOf({ props }: DocNode, from: number, to: number): Props {
  const [loopStart, loopEnd] = [Number(props.loopStart), Number(props.loopEnd)]
  const beat = Number(props.startMarker) + from - Number(props.start)
  const isLaterRound = props.looping === true && beat >= loopEnd && loopEnd > loopStart
  const startMarker = isLaterRound ? loopStart + ((beat - loopStart) % (loopEnd - loopStart)) : beat
  return { start: from, startMarker, length: to - from }
}

/** `shown`: the clip in Live, before and after the edit. */
export function keepUnshown(scope: CaptureScope, clip: DocNode, shown: readonly Props[]): void {
  if (!isArrangementClip(clip) || isUnshared(clip)) return
  const [first, last] = clipSpan(clip)
  const [before] = shown
  // With its beginning where it was, it may also have moved.
  const by = before!.startMarker === clip.props.startMarker ? first - Number(before!.start) : 0
  const spans = shown.map((props) => clipSpan({ props }))
  const from = Math.max(first, Math.min(...spans.map(([start]) => start + by)))
  const to = Math.min(last, Math.max(...spans.map(([, end]) => end + by)))
  const { submit, computer, client, ids, shadow } = scope.ctx
  /** The person has put another clip over it. */
  const isCovered = (part: Props): boolean =>
    shadow.children(ids.toLive(clip.parent!), 'clip').some((live) => {
      const other = client.confirmedDoc.get(ids.toDoc(live.id))
      const isBeside = isArrangementClip(other) && other.id !== clip.id
      return (
        isBeside &&
        laneOf(other) === laneOf(clip) &&
        spansOverlap(clipSpan({ props: part }), clipSpan(live))
      )
    })
  const rests = [partOf(clip, first, from), partOf(clip, to, last)].filter(
    (part) => Number(part.length) > SAME_BEAT && !isCovered(part),
  )
  if (rests.length === 0 || from >= to) return
  for (const rest of rests) {
    const id = computer.newId()
    for (const op of copyOps(scope.doc, clip, id, rest)) submit(op)
    scope.giveBack(id)
  }
  submit({ op: 'set', id: clip.id, props: partOf(clip, from, to) })
}
