import type { DeviceModel } from './library.ts'
import { choice, knob, knobs, steps, toggle, toggles, type Listed } from './parameter.ts'

const ENVELOPE = 'Attack|Decay|Sustain|Release'
const adsr = (prefix: string): Listed[] =>
  knobs(
    ENVELOPE.split('|')
      .map((stage) => `${prefix} ${stage}`)
      .join('|'),
    0,
    1,
    0.5,
  )

const operatorVoice = (voice: string): Listed[] => [
  toggle(`Osc-${voice} On`, voice === 'A' ? 1 : 0),
  knob(`Osc-${voice} Level`, 0, 1, 1),
  ...knobs(`Osc-${voice} Lev < Vel|Osc-${voice} Lev < Key`, -1, 1, 0),
  steps(`${voice} Coarse`, 0, 48, 1),
  knob(`${voice} Fine`, 0, 1000),
  toggle(`${voice} Fix On `),
  knob(`${voice} Fix Freq`, 10, 2000, 100),
  choice(`Osc-${voice} Wave`, 'Sine|Sine 4 bit|Sine 8 bit|Saw 3|Saw D|Square D|Triangle|User'),
  knob(`Osc-${voice} Feedb`),
  ...adsr(`${voice}e`),
  choice(`${voice}e Mode`, 'None|Loop|Beat|Sync|Trigger'),
]

const SIMPLER_ENVELOPE = 'Init|Peak|End|A Slope|D Slope|R Slope|Mode|Loop|Retrig|R < Vel'

export const instruments: Record<string, DeviceModel> = {
  ProxyInstrumentDevice: { name: 'External Instrument', params: () => [knob('Gain', 0, 2, 1)] },
  Operator: {
    name: 'Operator',
    params: () => [
      steps('Algorithm', 0, 10),
      steps('Transpose', -48, 48, 0),
      ...knobs('Tone|Time|Volume', -1, 1, 0),
      knob('Panorama', -1, 1, 0),
      ...['A', 'B', 'C', 'D'].flatMap(operatorVoice),
      toggle('Filter On', 1),
      choice('Filter Type', 'Lowpass|Highpass|Bandpass|Notch|Morph'),
      knob('Filter Freq', 20, 135, 135),
      knob('Filter Res', 0, 1.25),
      ...adsr('Fe'),
      toggle('LFO On'),
      choice('LFO Type', 'Sine|Square|Triangle|Sawup|Sawdown|S&H|Noise'),
      ...knobs('LFO Rate|LFO Amt'),
      toggle('Glide On'),
      knob('Glide Time'),
    ],
    settings: { antialias: false, interpolation: true, quality: 0 },
  },
  OriginalSimpler: {
    name: 'Simpler',
    later: new RegExp(`^[PF]e (?:${SIMPLER_ENVELOPE})$`),
    params: () => [
      toggle('Snap'),
      knob('S Start'),
      knob('S Length', 0, 1, 1),
      toggle('S Loop On'),
      ...knobs('S Loop Length|S Loop Fade'),
      choice('Trigger Mode', 'Trigger|Gate'),
      toggle('Filter On', 1),
      knob('Filter Freq', 20, 135, 135),
      knob('Filter Res', 0, 1.25),
      ...adsr('Ve'),
      steps('Transpose', -48, 48, 0),
      knob('Detune', -50, 50, 0),
      knob('Volume', -36, 36, -12),
      knob('Pan', -1, 1, 0),
      ...['Pe', 'Fe'].flatMap((envelope) =>
        knobs(
          SIMPLER_ENVELOPE.split('|')
            .map((part) => `${envelope} ${part}`)
            .join('|'),
        ),
      ),
    ],
    settings: { playback_mode: 0, voices: 5, retrigger: false, 'sample.warping': false },
  },
  InstrumentVector: {
    name: 'Wavetable',
    params: () => [
      ...['1', '2'].flatMap((osc) => [
        toggle(`Osc ${osc} On`, osc === '1' ? 1 : 0),
        steps(`Osc ${osc} Transp`, -24, 24, 0),
        ...knobs(`Osc ${osc} Detune|Osc ${osc} Pos|Osc ${osc} Effect 1|Osc ${osc} Effect 2`),
        knob(`Osc ${osc} Gain`, 0, 2, 1),
      ]),
      toggle('Sub On'),
      steps('Sub Transpose', -2, 2, 0),
      knob('Sub Gain', 0, 2, 1),
      ...['1', '2'].flatMap((filter) => [
        toggle(`Filter ${filter} On`, filter === '1' ? 1 : 0),
        choice(`Filter ${filter} Type`, 'Lowpass|Highpass|Bandpass|Notch|Morph'),
        knob(`Filter ${filter} Freq`, 20, 20_000, 20_000),
        knob(`Filter ${filter} Res`, 0, 1.25),
      ]),
      ...adsr('Amp'),
      knob('Volume', 0, 2, 0.5),
    ],
    settings: { mono_poly: 1, poly_voices: 3, unison_mode: 0, unison_voice_count: 3 },
  },
  Drift: {
    name: 'Drift',
    params: (minor) => [
      choice('Osc 1 Wave', 'Sine|Triangle|Shark Tooth|Saturated|Saw|Pulse|Rectangle', 1),
      ...knobs('Osc 1 Shape|Osc 1 Gain', 0, 2, 0.5),
      choice('Osc 2 Wave', 'Sine|Triangle|Saturated|Saw|Rectangle'),
      knob('Osc 2 Gain', 0, 2, 0.4),
      knob('LP Freq', 20, 20_000, 20_000),
      knob(minor >= 2 ? 'LP Res' : 'LP Reso', 0, 1),
      knob('HP Freq', 10, 20_000, 10),
      ...adsr('Env 1'),
      knob('Drift Depth', 0, 1, 0.07),
      knob('Volume', 0, 1, 0.5),
    ],
    settings: { voice_count: 2, voice_mode: 0, pitch_bend_range: 2 },
  },
  StringStudio: {
    name: 'Tension',
    params: () => [
      steps('Octave', -3, 3, 0),
      toggle('Excitator Toggle', 1),
      ...knobs('Excitator Stiffness|Excitator Velocity|Excitator Damping', 0, 1, 0.5),
      toggle('Damper Toggle', 1),
      ...knobs('Damper Mass|Damper Stiffness|Damper Velocity', 0, 1, 0.5),
      ...knobs('String Decay|String Damping|String Inharmonicity', 0, 1, 0.5),
      toggle('Filter Toggle'),
      ...knobs('Filter Cutoff Frequency|Filter Q Factor'),
      ...knobs('Body Level|Body Mix', 0, 1, 0.5),
    ],
  },
  UltraAnalog: {
    name: 'Analog',
    params: () => [
      ...['1', '2'].flatMap((osc) => [
        toggle(`OSC${osc} On/Off`, 1),
        choice(`OSC${osc} Shape`, 'Sine|Saw|Rect|Noise', 1),
        steps(`OSC${osc} Octave`, -3, 3, 0),
        knob(`OSC${osc} Level`, 0, 1, 0.8),
        toggle(`F${osc} On/Off`, 1),
        knob(`F${osc} Freq`, 0, 1, 1),
        knob(`F${osc} Resonance`),
        ...adsr(`AEG${osc}`),
      ]),
      knob('Volume', 0, 1, 0.7),
    ],
  },
  DrumCell: {
    name: 'Drum Sampler',
    since: 1,
    params: (minor) => [
      ...knobs('Start|Length', 0, 1, 0),
      ...knobs('Attack|Hold|Decay', 0, 1, 0.2),
      steps('Transpose', -48, 48, 0),
      knob('Detune', -50, 50, 0),
      toggle('Filter On'),
      knob('Filter Freq', 20, 20_000, 20_000),
      choice('FX Type', 'Stretch|Loop|Pitch Env|Punch|8-Bit|FM|Ring Mod|Sub Osc|Noise'),
      ...knobs('FX 1 Amt|FX 2 Amt'),
      ...(minor >= 2 ? toggles('Choke On') : []),
      knob('Volume', -36, 36, -6),
    ],
  },
}
