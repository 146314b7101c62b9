// A track has one instrument: loading another takes the first one's place, moving one in fails.
import { remove } from '../actions/remove.ts'
import { Refusal, type LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

export const instrumentsOf = (set: OpenSet, track: string): LiveObject[] =>
  set.tree
    .order(`devices:${track}`)
    .map((id) => set.get(id))
    .filter(({ props }) => props.kind === 'instrument')

/**
 * `refuse` stops a move before it happens, while `settle` clears up after an instrument was added.
 */
export const chain: Habit = {
  start: true,
  refuse: (set, act) => {
    if (act.do !== 'move' || act.object.props.kind !== 'instrument') return
    // The moved device itself doesn't count, so an instrument can change places within its track.
    if (instrumentsOf(set, act.to.id).some((device) => device !== act.object)) {
      throw new Refusal('failed', "Couldn't move device: the track has an instrument")
    }
  },
  settle: (set, changes) => {
    for (const change of changes) {
      if (change.what !== 'added' || change.object.props.kind !== 'instrument') continue
      // If two instruments are added to a track at once, the first one's turn removes the second,
      // which must then be passed over, or it would remove the first.
      if (!set.tree.has(change.object.id)) continue
      for (const other of instrumentsOf(set, change.object.parent!)) {
        if (other.id !== change.object.id) remove(set, other)
      }
    }
  },
}
