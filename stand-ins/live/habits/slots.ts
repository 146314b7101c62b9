// A slot holds one clip. The script is refused a taken one; what a person drops replaces the clip there.
import { remove } from '../actions/remove.ts'
import { Refusal, type LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { touched, type Habit } from './habit.ts'

const othersInSlot = (
  set: OpenSet,
  track: string,
  scene: unknown,
  clip?: LiveObject,
): LiveObject[] =>
  typeof scene === 'string'
    ? set.tree
        .children(track, 'clip')
        .filter((other) => other !== clip && other.props.scene === scene)
    : []

export const slots: Habit = {
  start: true,
  refuse: (set, act) => {
    if (set.by !== 'script') return
    let taken = false
    if (act.do === 'create' && act.type === 'clip') {
      taken = othersInSlot(set, act.parent!.id, act.props.scene).length > 0
    } else if (act.do === 'set' && act.object.type === 'clip' && 'scene' in act.props) {
      taken = othersInSlot(set, act.object.parent!, act.props.scene, act.object).length > 0
    } else if (act.do === 'move' && act.object.type === 'clip') {
      taken = othersInSlot(set, act.to.id, act.object.props.scene, act.object).length > 0
    }
    if (taken) throw new Refusal('slot_occupied', 'The clip slot holds another clip')
  },
  settle: (set, changes) => {
    for (const clip of touched(set, changes, 'clip', ['scene'])) {
      if (!set.tree.has(clip.id)) continue
      for (const other of othersInSlot(set, clip.parent!, clip.props.scene, clip))
        remove(set, other)
    }
  },
}
