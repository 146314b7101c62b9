// A device says by name which track it listens to, but Live knows the track itself: when that is renamed, the
// device follows, also while another track has the same name.
import type { Json } from '@vantoro/core'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const SOURCE = /(?:^x:|:e\.)(?:input_|(?:audio|midi)_inputs\.\d+\.)routing_type$/

/** By device and key: the track that it listens to. */
const heard = new WeakMap<LiveObject, Map<string, LiveObject>>()

const listen = (device: LiveObject, key: string, track: LiveObject): void =>
  void heard.set(device, (heard.get(device) ?? new Map<string, LiveObject>()).set(key, track))

const tracksOf = ({ tree }: OpenSet): LiveObject[] =>
  ['tracks', 'returns'].flatMap((list) => tree.order(list)).flatMap((id) => tree.get(id) ?? [])

export const sideChains: Habit = {
  start: true,
  derives: true,
  settle: (set, changes) => {
    const renamed = new Map<Json, LiveObject>()
    for (const change of changes) {
      if (change.what !== 'set') continue
      const { object, key, before, after } = change
      if (object.type === 'track' || object.type === 'return') {
        if (key === 'name' && before !== undefined && !renamed.has(before))
          renamed.set(before, object)
      } else if (SOURCE.test(key) && heard.get(object)?.get(key)?.props.name !== after) {
        heard.get(object)?.delete(key)
        const track = tracksOf(set).find(({ props }) => props.name === after)
        if (track) listen(object, key, track)
      }
    }
    if (renamed.size === 0) return
    const moved = new Set(renamed.values())
    for (const device of set.tree.all()) {
      if (device.type !== 'device') continue
      for (const [key, source] of Object.entries(device.props)) {
        if (!SOURCE.test(key)) continue
        const track = heard.get(device)?.get(key) ?? renamed.get(source)
        if (!track || !moved.has(track)) continue
        listen(device, key, track)
        set.tree.set(device, key, track.props.name!)
      }
    }
  },
}
