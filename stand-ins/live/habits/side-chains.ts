// A device says by name which track it listens to. When that track is renamed, the device follows.
import type { Json } from '@vantoro/core'
import type { Habit } from './habit.ts'

const SOURCE = /(?:^x:|:e\.)(?:input_|(?:audio|midi)_inputs\.\d+\.)routing_type$/

export const sideChains: Habit = {
  start: true,
  derives: true,
  settle: (set, changes) => {
    const names = new Map<Json | undefined, Json>()
    for (const change of changes) {
      if (change.what !== 'set' || change.key !== 'name' || change.before === undefined) continue
      if (['track', 'return'].includes(change.object.type)) names.set(change.before, change.after!)
    }
    if (names.size === 0) return
    for (const device of set.tree.all()) {
      if (device.type !== 'device') continue
      for (const [key, source] of Object.entries(device.props))
        if (names.has(source) && SOURCE.test(key)) set.tree.set(device, key, names.get(source)!)
    }
  },
}
