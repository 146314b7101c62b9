// Live makes a clip longer while somebody records notes into it. Where only its edge is dragged, no more of them play.
import type { Props } from '@vantoro/core'
import { SAME_BEAT } from './moved-time.ts'
import type { Song } from './moved-time.ts'

/** Up to which beat of its contents a clip plays. */
const endInside = ({ startMarker, length }: Props): number => Number(startMarker) + Number(length)

/** Whether somebody has gone on playing a part into the clip since it was so long. */
export function isPlayedOn(song: Song, clip: string, was: Props): boolean {
  const [from, to] = [endInside(was), endInside(song.get(clip)?.props ?? {}) - SAME_BEAT]
  const starts = song.children(clip, 'note').map(({ props }) => Number(props.start))
  return starts.some((start) => start >= from && start < to)
}
