// Changes of the Set itself in words: its tempo, its key, its switches.
import { SONG_ID } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { Doc } from '../document/index.ts'
import {
  CROSSFADE_CURVES,
  LATENCY_COMPENSATIONS,
  QUANTIZE_GRIDS,
  isNoteToolKey,
} from '../schema/index.ts'
import { noteToolLabel } from './note-tool-labels.ts'
import { NOTE_NAMES, choice, entry, fmt } from './phrases.ts'

/**
 * The position is the stored value, so the order must stay: 4 is “1 Bar” and 13 is “1/32”. A
 * number past the end is shown as it is.
 */
const LAUNCH_QUANTIZATIONS: readonly string[] = [
  'None',
  '8 Bars',
  '4 Bars',
  '2 Bars',
  '1 Bar',
  '1/2',
  '1/2T',
  '1/4',
  '1/4T',
  '1/8',
  '1/8T',
  '1/16',
  '1/16T',
  '1/32',
]

/**
 * The previous value isn't passed on, so these lines can only tell what the Set has now.
 */
type SongLine = (value: Json | undefined, doc: Doc) => string

// These read the Set, not the change: both halves of a signature or a key give one line.
const timeSignature: SongLine = (_, doc) => {
  // The document must already hold the change. Without a song node, both halves read as a dash.
  const song = doc.get(SONG_ID)?.props
  return `changed the time signature to ${fmt(song?.sigNum)}/${fmt(song?.sigDen)}`
}
const musicalKey: SongLine = (_, doc) => {
  const { rootNote, scaleName } = doc.get(SONG_ID)?.props ?? {}
  // A missing root counts as 0, which is C; a number outside 0 to 11 gives a question mark.
  const root = NOTE_NAMES[Number(rootNote ?? 0)] ?? '?'
  const scale = typeof scaleName === 'string' ? scaleName : ''
  // Trimming removes the space that is left when there is no scale name.
  return `changed the key to ${`${root} ${scale}`.trim()}`
}
const arrangementLoop: SongLine = () => 'moved the arrangement loop'

/**
 * Expects a name that is already quoted, or the words “a groove”.
 */
const defaultGroove = (name: string | null): string =>
  name === null
    ? "took the Groove Pool's default groove away"
    : `made ${name} the Groove Pool's default groove`

/** A key that isn't listed isn't reported. */
const SONG_LINES: Readonly<Record<string, SongLine>> = {
  // At most two decimals are shown, so 124.5 stays 124.5 and 120.004 becomes 120.
  tempo: (value) => `set the tempo to ${fmt(value)} BPM`,
  sigNum: timeSignature,
  sigDen: timeSignature,
  rootNote: musicalKey,
  scaleName: musicalKey,
  scaleMode: (value) => `turned scale mode ${fmt(value)}`,
  metronome: (value) => `turned the metronome ${fmt(value)}`,
  swing: () => 'changed the swing amount',
  groove: () => 'changed the global groove amount',
  loop: (value) => `turned the arrangement loop ${fmt(value)}`,
  loopStart: arrangementLoop,
  loopLength: arrangementLoop,
  // A value without a name in the list appears as its number, as in “set Quantize to 9”.
  quantizeTo: (value) => `set Quantize to ${choice(QUANTIZE_GRIDS, value)}`,
  quantizeTriplets: (value) => `turned Quantize triplets ${fmt(value)}`,
  // The stored number is already a percentage: 50 is shown as 50%.
  quantizeAmount: (value) => `set the Quantize amount to ${fmt(value)}%`,
  quantizeStarts: (value) => `turned Quantize note starts ${fmt(value)}`,
  quantizeEnds: (value) => `turned Quantize note ends ${fmt(value)}`,
  crossfadeCurve: (value) => `set the crossfader curve to ${choice(CROSSFADE_CURVES, value)}`,
  latencyCompensation: (value) =>
    `set Delay Compensation to ${choice(LATENCY_COMPENSATIONS, value)}`,
  resetMidi: (value) =>
    `turned resetting non-automated MIDI controllers on clip start ${fmt(value)}`,
  launchQuantization: (value) =>
    `set the global launch quantization to ${choice(LAUNCH_QUANTIZATIONS, value)}`,
  // This key holds the groove's name itself, while defaultGrooveId holds an id that has to be
  // looked up.
  defaultGroove: (value) => defaultGroove(typeof value === 'string' ? fmt(value) : null),
  defaultGrooveId: (value, doc) => defaultGroove(grooveName(doc, value)),
}

/** The name of the groove that a `grooveId` or `defaultGrooveId` holds; null for none. */
export function grooveName(doc: Doc, id: Json | undefined): string | null {
  // An id whose node is gone, or isn't a groove, gives “a groove” without quotes. That differs
  // from null, which callers word as taking the groove away.
  if (typeof id !== 'string') return null
  const groove = doc.get(id)
  return groove?.type === 'groove' ? fmt(groove.props.name) : 'a groove'
}

export function describeSongKey(key: string, value: Json | undefined, doc: Doc): string | null {
  // Note tool keys are worded by their own labels, so they need no entry in SONG_LINES. A boolean
  // reads as “turned … on”, anything else as “set … to 5”, and null as a dash.
  if (isNoteToolKey(key)) {
    const setting = noteToolLabel(key)
    return typeof value === 'boolean'
      ? `turned ${setting} ${fmt(value)}`
      : `set ${setting} to ${fmt(value)}`
  }
  // An unlisted key such as setName ends as null, which setLine passes on as not reported.
  return entry(SONG_LINES, key)?.(value, doc) ?? null
}
