// The person duplicates time in which somebody else's clip lies that Live lacks until its file is here: it is in the copy
// too.
import { clipSpan, copyOps, deriveId, partOf } from '@vantoro/core'
import type { Doc, DocNode, DocOp } from '@vantoro/core'
import { SAME_BEAT } from '../../context/index.ts'
import type { MovedTime } from '../../context/index.ts'

/** Whether what the person has `placed` in the time that came are copies of what lies right before it. */
export function isDuplicated(doc: Doc, placed: Iterable<string>, { from, by }: MovedTime): boolean {
  const isInGap = ({ props }: DocNode): boolean => {
    const beat = Number(props.start) + SAME_BEAT
    return beat > from && beat < from + by
  }
  const came = [...placed].flatMap((id) => doc.get(id) ?? []).filter(isInGap)
  const isCopy = ({ parent, props }: DocNode): boolean =>
    doc.children(parent!, 'clip').some((clip) => {
      const { start, length, startMarker } = clip.props
      const isBehind = Math.abs(Number(start) + by - Number(props.start)) < SAME_BEAT
      return isBehind && length === props.length && startMarker === props.startMarker
    })
  return came.length > 0 && came.every(isCopy)
}

export function copyInTime(doc: Doc, clip: DocNode, { from, by }: MovedTime, now: number): DocOp[] {
  const [start, end] = clipSpan(clip)
  const [first, last] = [Math.max(start, from - by), Math.min(end, from)]
  const isCut = last - first < end - start - SAME_BEAT
  // The markers of what isn't warped don't follow the beats.
  if (last - first < SAME_BEAT || (isCut && clip.props.warping === false)) return []
  const part = { ...partOf(clip, [first, last]), start: first + by }
  return copyOps(doc, clip, deriveId(clip.id, `duplicated ${now}`), part)
}
