// A rack that a preset is loaded over is a new one to Max: the mappings to it lose their target.
import { asText } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const NOTICED_MS = 100

export const mapCleared: Habit = {
  start: false,
  settle: (set, changes) => {
    if (set.by !== 'script') return
    for (const change of changes) {
      if (change.what !== 'inside' || change.before?.chains === change.after?.chains) continue
      set.later(NOTICED_MS, () => clearMappingsTo(set, change.object.id))
    }
  },
}

function clearMappingsTo(set: OpenSet, id: string): void {
  for (const object of set.tree.all()) {
    if (object.type !== 'device') continue
    for (const [key, value] of Object.entries(object.props)) {
      if (!/^(?:mx|nm):/.test(key)) continue
      const [kind, target = ''] = asText(value).split('|')
      if (target.split(/[:/]/).includes(id)) set.tree.set(object, key, `${kind}|`)
    }
  }
}
