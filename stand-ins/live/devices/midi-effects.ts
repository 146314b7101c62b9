import type { DeviceModel } from './library.ts'
import { choice, knob, knobs, steps, toggle, toggles } from './parameter.ts'

const RATES = '1/1|1/2|1/3|1/4|1/6|1/8|1/12|1/16|1/24|1/32|1/48|1/64|1/96|1/128'

export const midiEffects: Record<string, DeviceModel> = {
  MidiArpeggiator: {
    name: 'Arpeggiator',
    params: (minor) => [
      choice('Style', 'Up|Down|UpDown|DownUp|Converge|Diverge|Thumb Up|Pinky Up|Chord|Random', 0),
      toggle('Sync On', 1),
      knob('Free Rate', 10, 1000, 125),
      choice('Synced Rate', RATES, 7),
      steps('Groove', 0, 8),
      steps('Offset', -15, 15, 0),
      knob('Gate', 1, 200, 50),
      choice('Hold On', 'Off|On'),
      choice('Tranpose Mode', 'Shift|Major|Minor'),
      steps('Transp. Steps', 0, 8, 0),
      steps('Transp. Dist.', -24, 24, 12),
      choice('Retrigger Mode', 'Off|Note|Beat'),
      ...toggles('Velocity On|Vel. Retrigger'),
      ...knobs('Velocity Decay|Velocity Target', 0, 127, 64),
      ...(minor >= 1 ? [toggle('Use Scale')] : []),
    ],
  },
  MidiPitcher: {
    name: 'Pitch',
    params: () => [
      steps('Pitch', -128, 128, 0),
      steps('Range', 0, 127, 127),
      steps('Lowest', 0, 127),
    ],
  },
  MidiChord: {
    name: 'Chord',
    params: () =>
      Array.from({ length: 6 }, (_, i) => [
        steps(`Shift${i + 1}`, -36, 36, 0),
        knob(`Velocity${i + 1}`, 0.01, 2, 1),
      ]).flat(),
  },
  MidiScale: {
    name: 'Scale',
    params: () => [
      steps('Base', 0, 11),
      steps('Transpose', -36, 36, 0),
      toggle('Fold'),
      steps('Range', 0, 127, 127),
      steps('Lowest', 0, 127),
    ],
  },
  MidiVelocity: {
    name: 'Velocity',
    params: () => [
      ...knobs('Drive|Compand', -1, 1, 0),
      knob('Random', 0, 64),
      choice('Mode', 'Clip|Gate|Fixed'),
      knob('Out Hi', 0, 127, 127),
      knob('Out Low', 0, 127),
      knob('Range', 1, 127, 127),
      knob('Lowest', 0, 126),
    ],
  },
  MidiRandom: {
    name: 'Random',
    params: () => [
      knob('Chance', 0, 1, 0.5),
      steps('Choices', 1, 24, 1),
      steps('Scale', 1, 24, 1),
      choice('Sign', 'Add|Sub|Bi'),
      choice('Mode', 'Random|Alt'),
    ],
  },
  MidiNoteLength: {
    name: 'Note Length',
    params: () => [
      toggle('Sync On'),
      knob('Time Length', 10, 60_000, 500),
      choice('Synced Length', RATES, 5),
      knob('Gate', 0, 200, 100),
      choice('Trigger Mode', 'Note On|Note Off'),
      ...knobs('Release Velocity|Decay Time|Key Scale'),
    ],
  },
}
