// Live analyses a file that it hasn't seen, keeps what it found beside it, and then warps the clip its
// own way. The setting is how long that takes, in milliseconds.
import { existsSync, writeFileSync } from 'node:fs'
import type { Habit } from './habit.ts'

/** Live hears a slightly slower song than the tempo says. */
const HEARD = 1.0125

export const autoWarp: Habit = {
  start: false,
  settle: (set, changes, setting) => {
    for (const change of changes) {
      if (change.what !== 'added' || change.object.type !== 'clip') continue
      const path = change.object.props._path
      if (typeof path !== 'string' || !path || existsSync(`${path}.asd`)) continue
      const { id } = change.object
      set.later(Number(setting), () => {
        const clip = set.tree.get(id)
        if (!clip) return
        writeFileSync(`${path}.asd`, 'analysis')
        const warps = clip.props.warps as [number, number][]
        set.put(clip, { warps: warps.map(([beat, second]) => [beat, second * HEARD]) })
      })
    }
  },
}
