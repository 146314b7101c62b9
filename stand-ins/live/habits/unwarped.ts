// A clip that isn't warped plays as long as its sound lasts, whatever the tempo: another tempo gives it more or fewer
// beats in the Arrangement, up to the next clip.
import { startOf } from '../actions/clips.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

export const unwarped: Habit = {
  start: true,
  settle: (set, changes) => {
    let factor = 1
    for (const change of changes)
      if (change.what === 'set' && change.object === set.song && change.key === 'tempo')
        factor *= Number(change.after) / Number(change.before)
    if (factor === 1) return
    for (const clip of set.tree.all()) {
      const { kind, view, warping, length } = clip.props
      if (clip.type !== 'clip' || kind !== 'audio' || view !== 'arrangement' || warping) continue
      set.tree.set(clip, 'length', Math.min(Number(length) * factor, roomFor(set, clip)))
    }
  },
}

function roomFor({ tree }: OpenSet, clip: LiveObject): number {
  const start = startOf(clip)
  const behind = tree
    .children(clip.parent!, 'clip')
    .filter(({ props }) => props.view === 'arrangement' && props.take === clip.props.take)
    .map(startOf)
    .filter((other) => other > start)
  return Math.min(...behind) - start
}
