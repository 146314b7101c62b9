// Live analyses a file that it hasn't seen, keeps what it found beside it, and then warps the clip its
// own way. The setting is how long that takes, in milliseconds.
import { existsSync, utimesSync, writeFileSync } from 'node:fs'
import { isDelay, type Habit } from './habit.ts'

/** Live hears a slightly faster song than the tempo says: the file holds fewer beats. */
const HEARD = 0.9875
const USUAL_MS = 2000
const BEATS = ['loopEnd', 'endMarker', 'length']

export const autoWarp: Habit = {
  start: false,
  accepts: isDelay,
  settle: (set, changes, setting) => {
    for (const change of changes) {
      if (change.what !== 'added' || change.object.type !== 'clip') continue
      const path = change.object.props._path
      if (typeof path !== 'string' || !path || existsSync(`${path}.asd`)) continue
      const { id } = change.object
      set.later(setting === true ? USUAL_MS : Number(setting), () => {
        const clip = set.tree.get(id)
        // Its drive may be gone by now.
        if (!clip || !existsSync(path)) return
        writeFileSync(`${path}.asd`, 'analysis')
        const now = new Date(set.options.clock.now())
        utimesSync(`${path}.asd`, now, now)
        const warps = clip.props.warps as [number, number][]
        const edges = BEATS.map((key) => [key, (clip.props[key] as number) * HEARD])
        set.put(clip, {
          warps: warps.map(([beat, second]) => [beat * HEARD, second]),
          ...Object.fromEntries(edges),
        })
      })
    }
  },
}
