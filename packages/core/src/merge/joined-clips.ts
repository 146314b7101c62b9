// The person joined several clips into a new one. That and those it was made of are two versions of one passage: where
// others have worked on one of them, the session keeps all of them until the person has decided.
import type { DocNode } from '../document/index.ts'
import { clipSpan, laneOf, spansOverlap } from '../words/index.ts'
import { zeroOf } from './cut-clips.ts'
import { arrangedClips, near } from './followed-time.ts'
import type { Versions } from './versions.ts'

/** The new clips, by the ids of those that they were made of. Of sound, nobody knows what was in it. */
export function joinedClips({ base, mine, current }: Versions): Map<string, DocNode> {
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
          holds(clip, one),
      )
      return joined ? [[clip.id, joined] as const] : []
    }),
  )

  /** Whether most of what was heard in the clip is at the same beats of the other one. */
  function holds(clip: DocNode, joined: DocNode): boolean {
    const by = zeroOf(clip) - zeroOf(joined)
    const [from, length] = [Number(clip.props.startMarker ?? 0), Number(clip.props.length)]
    const heard = base.children(clip.id, 'note').filter(({ props }) => {
      const beat = Number(props.start) - from
      return beat >= 0 && beat < length
    })
    const byPitch = Map.groupBy(mine.children(joined.id, 'note'), ({ props }) => props.pitch)
    const isThere = ({ props }: DocNode): boolean =>
      byPitch
        .get(props.pitch)
        ?.some((one) => near(Number(one.props.start), Number(props.start) + by)) === true
    return 2 * heard.filter(isThere).length > heard.length
  }
}
