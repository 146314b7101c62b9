// A computer that goes down during a recording takes the steps to undo along. What a take covered as it began is then
// told by the session just before that and just after.
import {
  clipSpan,
  cutClips,
  diffDocs,
  isArrangementClip,
  laneOf,
  nearlyEqual,
  spansOverlap,
} from '@vantoro/core'
import type { Doc, DocChange } from '@vantoro/core'
import { PLACE } from './cut-ends.ts'

export interface TakesBegun {
  before: Doc
  after: Doc
}

/** What the take did to the clips that lay there. Others may have worked on them in the same moment: those are left. */
export function recordedOver(id: string, { before, after }: TakesBegun): DocChange[] {
  const take = after.get(id)
  if (!take || before.has(id)) return []
  const changes = diffDocs(before, after)
  const cuts = cutClips(changes, after)
  const [from, to] = clipSpan(take)
  const isCovered = (clip: string | null): boolean => {
    const was = clip === null ? undefined : before.get(clip)
    if (!isArrangementClip(was) || was.parent !== take.parent || laneOf(was) !== laneOf(take))
      return false
    const [start, end] = clipSpan(was)
    if (!spansOverlap([start, end], [from, to])) return false
    const now = after.get(was.id)
    if (!now) return (start >= from && end <= to) || cuts.some((cut) => cut.clip.id === was.id)
    const [startNow, endNow] = clipSpan(now)
    return (
      [start, to].some((beat) => nearlyEqual(startNow, beat)) &&
      [end, from].some((beat) => nearlyEqual(endNow, beat))
    )
  }
  const pieces = new Set<string | null>(
    cuts.flatMap(({ clip, piece }) => (isCovered(clip.id) ? piece.id : [])),
  )
  return changes.filter((change) => {
    if (change.kind === 'set') return PLACE.has(change.key) && isCovered(change.id)
    if (!('node' in change)) return false
    const { id: node, parent } = change.node
    if (change.kind === 'create') return pieces.has(node) || pieces.has(parent)
    return isCovered(node) || (isCovered(parent) && !after.has(parent!))
  })
}
