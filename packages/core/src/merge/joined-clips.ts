// The person joined several clips into a new one. That and those it was made of are two versions of one passage: where
// others have worked on one of them, the session keeps all of them until the person has decided.
import type { DocNode } from '../document/index.ts'
import { clipSpan, laneOf, spansOverlap } from '../words/index.ts'
import { zeroOf } from './cut-clips.ts'
import { arrangedClips, near } from './followed-time.ts'
import type { Versions } from './versions.ts'

/** Whether most of what was heard in the clip is at the same beats of the other one. */
function isIn(joined: DocNode, clip: DocNode, { base, mine }: Versions): boolean {
  const by = zeroOf(clip) - zeroOf(joined)
  const { startMarker, length } = clip.props
  const heard = base.children(clip.id, 'note').filter(({ props }) => {
    const beat = Number(props.start) - Number(startMarker ?? 0)
    return beat >= 0 && beat < Number(length)
  })
  const byPitch = Map.groupBy(mine.children(joined.id, 'note'), ({ props }) => props.pitch)
  const there = heard.filter(({ props }) =>
    byPitch
      .get(props.pitch)
      ?.some((one) => near(Number(one.props.start), Number(props.start) + by)),
  )
  return 2 * there.length > heard.length
}

/** The new clips, by the ids of those that they were made of. Of sound, nobody knows what was in it. */
export function joinedClips(versions: Versions): Map<string, DocNode> {
  const { base, mine, current } = versions
  const made = arrangedClips(mine).filter(
    ({ id, props }) => props.kind === 'midi' && !base.has(id) && !current.has(id),
  )
  if (made.length === 0) return new Map()
  const gone = arrangedClips(base).filter(({ id }) => !mine.has(id) && current.has(id))
  return new Map(
    gone.flatMap((clip) => {
      const joined = made.find(
        (one) =>
          one.parent === clip.parent &&
          laneOf(one) === laneOf(clip) &&
          spansOverlap(clipSpan(one), clipSpan(clip)) &&
          isIn(one, clip, versions),
      )
      return joined ? [[clip.id, joined] as const] : []
    }),
  )
}
