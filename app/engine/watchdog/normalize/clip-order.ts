// Puts a parsed clip into one order and replaces its note ids, which differ between two Lives.
import { compareText } from '../../render/index.ts'
import { normValue, SLICE } from './members.ts'
import type { Steps } from './members.ts'
import type { WatchElement } from './xml-tree.ts'

/** From 12.2 on, Live leaves out a note's attributes that have these values. */
const NOTE_DEFAULTS = Object.entries({
  VelocityDeviation: '0',
  Probability: '1',
  IsEnabled: 'true',
})

const numberOf = (text: string | undefined): number =>
  Number.isFinite(Number(text)) ? Number(text) : 0

const byNumber = (a: WatchElement, b: WatchElement, name: string): number =>
  numberOf(a.attrs.get(name)) - numberOf(b.attrs.get(name))

/** Answers each note's key, made of pitch and time, by its id. */
function* orderNotes(keyTracks: WatchElement[]): Steps<Map<string, string>> {
  const keys = new Map<string, string>()
  const counts = new Map<string, number>()
  let seen = 0
  keyTracks.sort((a, b) => numberOf(a.value('MidiKey')) - numberOf(b.value('MidiKey')))
  for (const track of keyTracks) {
    const notes = track.child('Notes')?.kids ?? []
    for (const { attrs } of notes) {
      for (const [name, value] of NOTE_DEFAULTS) if (!attrs.has(name)) attrs.set(name, value)
      if (++seen % SLICE === 0) yield
    }
    notes.sort(
      (a, b) => byNumber(a, b, 'Time') || byNumber(a, b, 'Duration') || byNumber(a, b, 'Velocity'),
    )
    const pitch = track.value('MidiKey') ?? '?'
    for (const { attrs } of notes) {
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

function* envelopeSignature({ tag, attrs, kids }: WatchElement): Steps<string> {
  const values = [...attrs].filter(([name]) => name !== 'Id')
  let text = `${tag}(${values.map(([name, value]) => `${name}=${normValue(value)}`).join(',')})[`
  for (const [index, kid] of kids.entries()) {
    if (kid.tag !== 'EnvelopeTarget') text += yield* envelopeSignature(kid)
    if (index % SLICE === SLICE - 1) yield
  }
  return `${text}]`
}

export function* canonicalize(clip: WatchElement): Steps<void> {
  const notes = clip.child('Notes')
  const keys = yield* orderNotes(notes?.child('KeyTracks')?.kids ?? [])

  const lists = notes?.child('PerNoteEventStore')?.child('EventLists')?.kids ?? []
  for (const { attrs } of lists) {
    const id = attrs.get('NoteId')
    if (id !== undefined) attrs.set('NoteId', keys.get(id) ?? '?')
  }
  const noteOf = ({ attrs }: WatchElement): string => attrs.get('NoteId') ?? ''
  lists.sort((a, b) => compareText(noteOf(a), noteOf(b)) || byNumber(a, b, 'CC'))

  const envelopes = clip.child('Envelopes')?.child('Envelopes')?.kids ?? []
  const signatures = new Map<WatchElement, string>()
  for (const envelope of envelopes) signatures.set(envelope, yield* envelopeSignature(envelope))
  envelopes.sort((a, b) => compareText(signatures.get(a)!, signatures.get(b)!))
}
