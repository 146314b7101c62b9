// Which knobs of the devices inside a rack its macros move. Live stores that as a controller on a
// seventeenth MIDI channel.
import type { InnerDevice } from '../set/objects.ts'
import { knobsOf } from './knobs.ts'
import type { XmlElement } from './xml.ts'

const MACRO_CHANNEL = 16

/**
 * Returns -1 for a missing knob and for one mapped on another channel, so callers only test for a
 * negative number.
 */
export const macroOf = (knob: XmlElement | undefined): number =>
  knob?.numberAt('KeyMidi/Channel') === MACRO_CHANNEL
    ? knob.numberAt('KeyMidi/NoteOrController')
    : -1

export function mapToMacro(knob: XmlElement, macro: number): void {
  // The -1 that macroOf gives for "no macro" can therefore be passed in directly, and leaves the
  // knob as it was.
  if (macro < 0) return
  knob.make('KeyMidi').put({
    PersistentKeyString: '',
    IsNote: false,
    Channel: MACRO_CHANNEL,
    NoteOrController: macro,
  })
}

export function readMacros(device: XmlElement, minor: number): Pick<InnerDevice, 'macros'> {
  // A knob is named by its place in the list from knobsOf, and writeMacros looks it up by that
  // same place, so the order of that list must not differ between reading and writing.
  const macros = knobsOf(device, minor).flatMap(({ element }, knob) => {
    const [macro, range] = [macroOf(element), element?.at('MidiControllerRange')]
    return macro < 0 || !range?.at('Min')
      ? []
      : [{ knob, macro, min: range.numberAt('Min'), max: range.numberAt('Max') }]
  })
  return macros.length > 0 ? { macros } : {}
}

export function writeMacros(device: XmlElement, { macros = [] }: InnerDevice, minor: number): void {
  const knobs = macros.length > 0 ? knobsOf(device, minor) : []
  for (const { knob, macro, min, max } of macros) {
    const element = knobs[knob]?.element
    if (!element) continue
    mapToMacro(element, macro)
    element.make('MidiControllerRange').put({ Min: min, Max: max })
  }
}
