// A key can't be struck while it is down: of two notes at one start the newer stays, and a note that
// reaches into the next one of its pitch ends there.
import type { LiveObject } from '../set/objects.ts'
import { touched, type Habit } from './habit.ts'

const start = (note: LiveObject): number => note.props.start as number
const end = (note: LiveObject): number => start(note) + (note.props.duration as number)

export const onePitch: Habit = {
  start: true,
  settle: (set, changes) => {
    const newest = new Map<string, number>()
    const clips = new Map<string, Set<unknown>>()
    for (const note of touched(set, changes, 'note', ['pitch', 'start', 'duration'])) {
      newest.set(note.id, newest.size)
      const pitches = clips.get(note.parent!)
      if (pitches) pitches.add(note.props.pitch)
      else clips.set(note.parent!, new Set([note.props.pitch]))
    }
    const age = (note: LiveObject): number => newest.get(note.id) ?? -1
    for (const [clip, pitches] of clips) {
      const keys = new Map<unknown, LiveObject[]>()
      for (const note of set.tree.children(clip, 'note')) {
        const { pitch } = note.props
        if (!pitches.has(pitch)) continue
        const notes = keys.get(pitch)
        if (notes) notes.push(note)
        else keys.set(pitch, [note])
      }
      for (const notes of keys.values()) {
        notes.sort((a, b) => start(a) - start(b) || age(a) - age(b))
        for (let i = 0; i + 1 < notes.length; i++) {
          const [note, next] = [notes[i]!, notes[i + 1]!]
          if (start(note) === start(next)) set.tree.remove(note.id)
          else if (end(note) > start(next))
            set.tree.set(note, 'duration', start(next) - start(note))
        }
      }
    }
  },
}
