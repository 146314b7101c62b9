// Clips and the song name grooves of the Groove Pool, by id and by name; another can't be named.
import { Refusal, type LiveObject, type Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const KEYS: Partial<Record<LiveObject['type'], readonly [name: string, id: string]>> = {
  clip: ['groove', 'grooveId'],
  song: ['defaultGroove', 'defaultGrooveId'],
}

function find(set: OpenSet, name: unknown, id: unknown): LiveObject | undefined {
  const pool = set.tree.children('song', 'groove')
  return pool.find((groove) => (id ? groove.id === id : groove.props.name === name))
}

export const grooves: Habit = {
  start: true,
  wish: (set, object, props): Props => {
    const keys = KEYS[object.type]
    if (!keys || !keys.some((key) => key in props)) return props
    const [nameKey, idKey] = keys
    const [name, id] = [props[nameKey], props[idKey]]
    if (!name && !id) return { ...props, [nameKey]: null, [idKey]: null }
    const groove = find(set, name, id)
    if (!groove) throw new Refusal('missing', 'No such groove in the Groove Pool')
    return { ...props, [nameKey]: groove.props.name!, [idKey]: groove.id }
  },
  settle: (set, changes) => {
    for (const change of changes) {
      if (change.what !== 'set' || change.object.type !== 'groove' || change.key !== 'name')
        continue
      const { id, props } = change.object
      if (set.song.props.defaultGrooveId === id)
        set.tree.set(set.song, 'defaultGroove', props.name!)
      for (const track of set.tree.order('tracks')) {
        for (const clip of set.tree.children(track, 'clip')) {
          if (clip.props.grooveId === id) set.tree.set(clip, 'groove', props.name!)
        }
      }
    }
  },
}
