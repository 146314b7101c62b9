// Live fades audio in and out where a clip is cut, unless the person has switched that off: “Create Fades on Clip Edges”.
import { touched, type Habit } from './habit.ts'

const SECONDS = 0.004

export const edgeFades: Habit = {
  start: false,
  settle: (set, changes) => {
    for (const clip of touched(set, changes, 'clip', ['start', 'length'])) {
      const { kind, view, fades } = clip.props
      if (kind !== 'audio' || view !== 'arrangement' || fades) continue
      set.tree.set(clip, 'fades', { in: SECONDS, out: SECONDS })
    }
  },
}
