// A Session clip is as long as its loop, or as its markers lie apart.
import { touched, type Habit } from './habit.ts'

const EDGES = ['looping', 'loopStart', 'loopEnd', 'startMarker', 'endMarker', 'length']

export const lengths: Habit = {
  start: true,
  settle: (set, changes) => {
    for (const clip of touched(set, changes, 'clip', EDGES)) {
      if (clip.props.view !== 'session') continue
      const { looping, loopStart, loopEnd, startMarker, endMarker } = clip.props
      const [from, to] = looping ? [loopStart, loopEnd] : [startMarker, endMarker]
      const length = (to as number) - (from as number)
      if (length > 0 && length !== clip.props.length) set.tree.set(clip, 'length', length)
    }
  },
}
