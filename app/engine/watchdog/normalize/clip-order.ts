// Puts a parsed clip into one order and replaces its note ids, which differ between two Lives.
import { compareText } from '@vantoro/core'
import { normValue, SLICE } from './members.ts'
import type { Steps } from './members.ts'
import type { WatchElement } from './xml-tree.ts'

/** From 12.2 on, Live leaves out a note's attributes that have these values. */
const NOTE_DEFAULTS = Object.entries({
  VelocityDeviation: '0',
  Probability: '1',
  IsEnabled: 'true',
})

/**
 * Missing or unreadable text counts as 0, because a NaN in a comparison would leave the order of a
 * sort undefined.
 */
const numberOf = (text: string | undefined): number =>
  Number.isFinite(Number(text)) ? Number(text) : 0

/** Returns each note's key, made of pitch and time, by the note's id. */
function* orderNotes(keyTracks: WatchElement[]): Steps<Map<string, string>> {
  const keys = new Map<string, string>()
  const counts = new Map<string, number>()
  let seen = 0
  // Sorts the tree's own array, so the tracks also stand in this order when the clip is walked
  // later.
  keyTracks.sort((a, b) => numberOf(a.value('MidiKey')) - numberOf(b.value('MidiKey')))
  for (const track of keyTracks) {
    const notes = track.child('Notes')?.kids ?? []
    // The numbers are read once: the sort can't be paused.
    const ranked = []
    for (const note of notes) {
      const { attrs } = note
      // Filling the defaults in makes a note that leaves them out equal to one that writes them.
      for (const [name, value] of NOTE_DEFAULTS) if (!attrs.has(name)) attrs.set(name, value)
      const number = (name: string): number => numberOf(attrs.get(name))
      ranked.push({
        note,
        time: number('Time'),
        duration: number('Duration'),
        velocity: number('Velocity'),
      })
      if (++seen % SLICE === 0) yield
    }
    ranked.sort((a, b) => a.time - b.time || a.duration - b.duration || a.velocity - b.velocity)
    // Writes the order back into the element's own array, which the later walk reads.
    ranked.forEach(({ note }, i) => (notes[i] = note))
    const pitch = track.value('MidiKey') ?? '?'
    for (const { attrs } of notes) {
      // A note of pitch 60 at time 2 gets '60@2', and the next one at the same place '60@2#1'. The
      // numbers follow the sorted order, so the keys must be made after the sort.
      const key = `${pitch}@${normValue(attrs.get('Time') ?? '0')}`
      const earlier = counts.get(key) ?? 0
      counts.set(key, earlier + 1)
      const id = attrs.get('NoteId')
      if (id !== undefined) keys.set(id, earlier > 0 ? `${key}#${earlier}` : key)
      if (++seen % SLICE === 0) yield
    }
  }
  return keys
}

/**
 * Describes an envelope without its ids and its target, which differ between two Lives. An event
 * becomes 'FloatEvent(Time=0,Value=0.1)[]', and its parents wrap it in the same way.
 */
function* envelopeSignature({ tag, attrs, kids }: WatchElement): Steps<string> {
  const values = [...attrs].filter(([name]) => name !== 'Id')
  let text = `${tag}(${values.map(([name, value]) => `${name}=${normValue(value)}`).join(',')})[`
  for (const [index, kid] of kids.entries()) {
    if (kid.tag !== 'EnvelopeTarget') text += yield* envelopeSignature(kid)
    if (index % SLICE === SLICE - 1) yield
  }
  return `${text}]`
}

/**
 * Changes the clip in place and has to finish before its members are collected, as their paths
 * depend on the order of the elements.
 */
export function* canonicalize(clip: WatchElement): Steps<void> {
  const notes = clip.child('Notes')
  const keys = yield* orderNotes(notes?.child('KeyTracks')?.kids ?? [])

  const lists = notes?.child('PerNoteEventStore')?.child('EventLists')?.kids ?? []
  for (const { attrs } of lists) {
    const id = attrs.get('NoteId')
    // An event list whose note isn't in the clip gets '?', so no id from one Set remains in the
    // result.
    if (id !== undefined) attrs.set('NoteId', keys.get(id) ?? '?')
  }
  const noteOf = ({ attrs }: WatchElement): string => attrs.get('NoteId') ?? ''
  const controllerOf = ({ attrs }: WatchElement): number => numberOf(attrs.get('CC'))
  // Sorted after the ids are replaced: by the old ids, two Lives would give two orders. Lists of
  // the same note follow their controller number.
  lists.sort((a, b) => compareText(noteOf(a), noteOf(b)) || controllerOf(a) - controllerOf(b))

  const envelopes = clip.child('Envelopes')?.child('Envelopes')?.kids ?? []
  const signatures = new Map<WatchElement, string>()
  // Computed before the sort, since a comparison can't yield and would build the same texts many
  // times.
  for (const envelope of envelopes) signatures.set(envelope, yield* envelopeSignature(envelope))
  envelopes.sort((a, b) => compareText(signatures.get(a)!, signatures.get(b)!))
}
