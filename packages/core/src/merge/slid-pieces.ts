// One side slid what a clip plays, and the other has cut the clip in two: what came off its end plays as much later.
import { nearlyEqual } from '../base/index.ts'
import { diffDocs } from '../document/index.ts'
import type { Doc, DocOp } from '../document/index.ts'
import { clipSpan } from '../words/index.ts'
import { partOf } from './clip-part.ts'
import { cutClips, fromOf, toOf, withoutCopies } from './cut-clips.ts'
import { SAME_BEAT, arrangedClips } from './followed-time.ts'
import { isSlid } from './same-cuts.ts'

/** Gives what the side that cuts has then. */
export function slidPieces(base: Doc, slides: Doc, cuts: Doc): DocOp[] {
  const slid = arrangedClips(base).filter((clip) => {
    const there = cuts.get(clip.id)
    const isCut = there && there.props.length !== clip.props.length
    return isCut && nearlyEqual(fromOf(there), fromOf(clip)) && isSlid(base, slides, clip)
  })
  // Comparing documents costs as much as the merge itself.
  if (slid.length === 0) return []
  return withoutCopies(cutClips(diffDocs(base, cuts), cuts), base).flatMap(
    ({ clip, piece }): DocOp | [] => {
      const before = slid.find(({ id }) => id === clip.id)
      if (!before || toOf(piece) > toOf(before) + SAME_BEAT) return []
      const now = slides.get(before.id)!
      const [start, end] = clipSpan(now)
      const { startMarker } = partOf(now, [start + fromOf(piece) - fromOf(before), end])
      return { op: 'set', id: piece.id, props: { startMarker: startMarker! } }
    },
  )
}
