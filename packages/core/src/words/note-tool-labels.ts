// The settings of Live's MIDI Tools in words: "Strum's breakpoint 2 time".
import { NOTE_TOOL_PREFIX } from '../schema/index.ts'
import { NOTE_NAMES, entry, ordinal, spaced } from './phrases.ts'

const NOTE_TOOL_NAMES: Readonly<Record<string, string>> = {
  arp: 'Arpeggiate',
  span: 'Span',
  connect: 'Connect',
  ornament: 'Ornament',
  recombine: 'Recombine',
  strum: 'Strum',
  timewarp: 'Time Warp',
  rhythm: 'Rhythm',
  shape: 'Shape',
  seed: 'Seed',
  pitchfilter: 'Pitch Filter',
  timefilter: 'Time Filter',
}

const SWITCHES: Readonly<Record<string, string>> = {
  flamEnabled: 'Flam',
  graceNotesEnabled: 'Grace Notes',
}
const BREAKPOINT: Readonly<Record<string, string>> = {
  Time: 'time',
  Value: 'value',
  Active: 'on/off',
}

/**
 * Tries the numbered forms first and then plain words. For "bp1Control1Y" the index is 1, what is
 * undefined, the handle is 1 and the axis Y, which gives "breakpoint 2 curve handle 1 y".
 */
function settingWords(name: string): string {
  const breakpoint = /^bp(\d+)(?:(Time|Value|Active)|Control([12])([XY]))$/.exec(name)
  if (breakpoint) {
    const [, index, what, handle, axis] = breakpoint
    const words = what ? BREAKPOINT[what] : `curve handle ${handle} ${axis!.toLowerCase()}`
    return `breakpoint ${ordinal(index!)} ${words}`
  }
  const level = /^level(\d+)$/.exec(name)
  if (level) return `drawn level ${ordinal(level[1]!)}`
  const pitchClass = /^pc(\d+)$/.exec(name)
  // "pc1" reads C#; a number beyond the note names gives the setting's own name back.
  if (pitchClass) return NOTE_NAMES[Number(pitchClass[1])] ?? name
  // Without an entry in SWITCHES the name is split into words: "chordThreshold" becomes "chord
  // threshold".
  return entry(SWITCHES, name) ?? spaced(name).toLowerCase()
}

export function noteToolLabel(key: string): string {
  // The defaults cover a key without a dot, whose setting is then empty; an unknown tool keeps its
  // raw name.
  const [tool = '', setting = ''] = key.slice(NOTE_TOOL_PREFIX.length).split('.')
  return `${entry(NOTE_TOOL_NAMES, tool) ?? tool}'s ${settingWords(setting)}`
}
