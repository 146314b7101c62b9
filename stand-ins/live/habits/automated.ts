// Live lists the values that the Arrangement's automation moves. Whoever changes one overrides its lane
// until automation is enabled again. What a lane does to a value is never reported, so it isn't played.
import { valuesEqual } from '@vantoro/core'
import { controlOf } from '../set/controls.ts'
import { keySpec } from '../set/keys.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

/**
 * The keys of an object's automated values, or none if it was never listed.
 */
const listed = ({ props }: LiveObject): string[] => (props._automated ?? []) as string[]

export const automated: Habit = {
  start: true,
  derives: true,
  // Lists aren't taken from the file but worked out from its lanes. Lanes inside clips don't
  // count, and a track with several lanes is done once.
  opened: (set) => {
    const owners = new Set(set.tree.allLanes().flatMap(({ parent, clip }) => (clip ? [] : parent)))
    set.build(() => owners.forEach((id) => relist(set, set.get(id))))
  },
  // Changing a listed value also overrides its lane: with `volume` listed, `{volume: 0.5}` becomes
  // `{'ov:volume': true, volume: 0.5}`. The given props come last, so an `ov:` key among them
  // wins. Changes by Live itself override nothing.
  wish: (set, object, props) => {
    if (set.by === 'live') return props
    const overridden = listed(object)
      .filter((key) => key in props && keySpec(object.type, `ov:${key}`, object.props))
      .map((key) => [`ov:${key}`, true])
    return overridden.length === 0 ? props : { ...Object.fromEntries(overridden), ...props }
  },
  // Nothing can be overridden where no lane moves the value, so such a flag turns false.
  keep: (_set, { object, key, value }) =>
    key.startsWith('ov:') && !listed(object).includes(key.slice('ov:'.length)) ? false : value,
  settle: (set, changes) => {
    const tracks = new Set<string>()
    for (const change of changes) {
      if (change.what === 'lane') {
        // A lane that was removed has just a `before`, a new one just an `after`.
        const { parent, clip } = (change.before ?? change.after)!
        if (!clip) tracks.add(parent)
      } else if (change.what === 'added' && '_automated' in change.object.props) {
        // A copy brings the list, and perhaps not the lanes.
        const track = set.trackOf(change.object)
        if (track) tracks.add(track.id)
      }
    }
    // A track may have been removed in the same changes as its lanes.
    for (const id of tracks) if (set.tree.has(id)) relist(set, set.get(id))
  },
}

function relist({ tree, song }: OpenSet, track: LiveObject): void {
  // A lane with fewer than two points moves nothing and is left out.
  const controls = tree
    .lanesOf(track.id)
    .flatMap(({ target, points }) => (points.length > 1 && controlOf(tree, track, target)) || [])
  const objects = [
    track,
    ...tree.children(track.id, 'device'),
    ...(track.type === 'master' ? [song] : []),
  ]
  for (const object of objects) {
    // Sorted, so that another order of lanes doesn't pass for a change.
    const keys = controls.flatMap((one) => (one.object === object ? one.keys : [])).sort()
    if (valuesEqual(listed(object), keys)) continue
    for (const key of listed(object)) {
      // A value that lost its lane can't stay overridden.
      if (!keys.includes(key) && object.props[`ov:${key}`] === true)
        tree.set(object, `ov:${key}`, false)
    }
    tree.set(object, '_automated', keys)
  }
}
