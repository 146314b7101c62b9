// Live plays one Arrangement clip at a time in a lane: whatever is put there cuts what it covers.
import { endOf, splitClip, startOf, trimClip } from '../actions/clips.ts'
import { remove } from '../actions/remove.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { touched, type Habit } from './habit.ts'

const TINY = 1e-6

/** The clips of a lane (a take lane, or the track's main one) between two times. */
export function clipsBetween(
  set: OpenSet,
  track: string,
  take: unknown,
  start: number,
  end: number,
): LiveObject[] {
  return set.tree
    .children(track, 'clip')
    .filter(
      (clip) =>
        clip.props.view === 'arrangement' &&
        (clip.props.take ?? null) === (take ?? null) &&
        startOf(clip) < end - TINY &&
        endOf(clip) > start + TINY,
    )
}

export const laneCut: Habit = {
  start: true,
  settle: (set, changes) => {
    for (const clip of touched(set, changes, 'clip', ['start', 'length'])) {
      if (clip.props.view !== 'arrangement' || !set.tree.has(clip.id)) continue
      const [start, end] = [startOf(clip), endOf(clip)]
      for (const other of clipsBetween(set, clip.parent!, clip.props.take, start, end)) {
        if (other === clip) continue
        const before = startOf(other) < start - TINY
        const after = endOf(other) > end + TINY
        const last = endOf(other)
        if (before && after) trimClip(set, splitClip(set, other, start), end, last)
        else if (before) trimClip(set, other, startOf(other), start)
        else if (after) trimClip(set, other, end, last)
        else remove(set, other)
      }
    }
  },
}
