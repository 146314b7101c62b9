// Racks: sixteen macros and a chain selector; what is inside them is kept with each rack.
import type { KnownDevice } from './library.ts'
import { knob, type Listed } from './parameter.ts'

const params = (): Listed[] => [
  ...Array.from({ length: 16 }, (_, i) => knob(`Macro ${i + 1}`, 0, 127)),
  knob('Chain Selector', 0, 127),
]
const settings = { visible_macro_count: 8, variations: 0 }

export const racks: readonly KnownDevice[] = [
  {
    className: 'InstrumentGroupDevice',
    kind: 'instrument',
    name: 'Instrument Rack',
    params,
    settings,
  },
  { className: 'DrumGroupDevice', kind: 'instrument', name: 'Drum Rack', params, settings },
  {
    className: 'AudioEffectGroupDevice',
    kind: 'audio_effect',
    name: 'Audio Effect Rack',
    params,
    settings,
  },
  {
    className: 'MidiEffectGroupDevice',
    kind: 'midi_effect',
    name: 'MIDI Effect Rack',
    params,
    settings,
  },
]
