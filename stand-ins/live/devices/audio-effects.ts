import type { DeviceModel } from './library.ts'
import { ROAR_MATRIX } from './roar-matrix.ts'
import { choice, knob, knobs, steps, toggle, toggles, type Listed } from './parameter.ts'

const eqBand = (band: number): Listed[] => [
  toggle(`${band} Filter On A`, band <= 4 ? 1 : 0),
  choice(`${band} Filter Type A`, 'LC48|LC12|LS|Bell|Notch|HS|HC12|HC48', 3),
  knob(`${band} Frequency A`),
  knob(`${band} Gain A`, -15, 15, 0),
  knob(`${band} Resonance A`, 0, 1, 0.37),
]

export const audioEffects: Record<string, DeviceModel> = {
  Reverb: {
    name: 'Reverb',
    params: (minor) => [
      ...toggles(minor >= 2 ? 'In Lo Cut On|In Hi Cut On' : 'In LowCut On|In HighCut On'),
      knob(minor >= 2 ? 'Input Freq' : 'In Filter Freq', 50, 18_000, 830),
      knob(minor >= 2 ? 'Input Width' : 'In Filter Width', 0.5, 9, 5.85),
      knob('Predelay', 0.5, 250, 2.5),
      knob('Decay Time', 200, 60_000, 1200),
      knob('Room Size', 0.22, 500, 100),
      knob('Stereo Image', 0, 120, 100),
      ...knobs('ER Spin Rate|ER Spin Amount|ER Shape'),
      knob('Diffusion', 0.1, 96, 60),
      toggle('Freeze On'),
      toggle('Flat On', 1),
      ...knobs('Reflect Level|Diffuse Level', -30, 6, 0),
      knob('Dry/Wet', 0, 1, 0.55),
    ],
  },
  Delay: {
    name: 'Delay',
    // Live 12.4 gave the modulation its new names and put the filter before it.
    params: (minor) => {
      const times = [
        toggle('Link', 1),
        toggle('Ping Pong'),
        ...['L', 'R'].flatMap((side) => [
          toggle(`${side} Sync`, 1),
          knob(`${side} Time`, 0.001, 5, 0.25),
          steps(`${side} 16th`, 1, 16, 3),
          knob(`${side} Offset`, -0.333, 0.333, 0),
        ]),
        knob('Feedback', 0, 0.95, 0.5),
        toggle('Freeze'),
      ]
      const filter = [
        toggle('Filter On', 1),
        knob('Filter Freq', 50, 18_000, 1000),
        knob('Filter Width', 0.5, 9, 8),
      ]
      const modulation = (freq: string, delay: string, cutoff: string): Listed[] => [
        knob(freq, 0.01, 40, 0.5),
        knob(delay),
        knob(cutoff),
      ]
      const wet = knob('Dry/Wet', 0, 1, 0.5)
      return minor >= 4
        ? [
            ...times,
            ...filter,
            ...modulation('LFO Freq', 'LFO > Delay', 'LFO > Filter'),
            toggle('HiQ'),
            wet,
          ]
        : [...times, ...modulation('Mod Freq', 'Dly < Mod', 'Filter < Mod'), ...filter, wet]
    },
    settings: { compatibility_mode: false, delay_mode: 0, dry_wet_mode: 1 },
  },
  Echo: {
    name: 'Echo',
    params: (minor) => [
      ...['L', 'R'].flatMap((side) => [
        toggle(`${side} Sync`, 1),
        steps(minor >= 2 ? `${side} Synced` : `${side} Division`, -6, 0, -3),
        knob(`${side} Time`, 0.001, 10, 0.5),
      ]),
      toggle('Link', 1),
      knob('Feedback', 0, 1.5, 0.5),
      toggle(minor >= 2 ? 'FB Invert' : 'Feedback Inv'),
      choice(minor >= 2 ? 'LFO Wave' : 'Mod Wave', 'Sine|Triangle|Saw Up|Saw Down|Square|Noise'),
      knob(minor >= 2 ? 'LFO Freq' : 'Mod Freq', 0.01, 40, 0.5),
      ...knobs('Input Gain|Output Gain', -24, 24, 0),
      knob('Dry Wet', 0, 1, 0.5),
    ],
    settings: { show_filter: false },
  },
  Chorus2: {
    name: 'Chorus-Ensemble',
    params: (minor) => [
      choice('Mode', 'Chorus|Ensemble|Vibrato'),
      knob('Rate', 0.1, 15, 0.9),
      knob('Amount', 0, 1, 0.5),
      knob('Feedback', 0, 0.99),
      toggle(minor >= 4 ? 'FB Invert' : 'FB Inv'),
      toggle(minor >= 4 ? 'HP On' : 'HPF Enabled'),
      knob(minor >= 4 ? 'HP Freq' : 'HPF Freq', 20, 2000, 20),
      ...(minor >= 4 ? [knob('Taps Offset', 0, 180, 120)] : []),
      knob('Width', 0, 2, 1),
      knob('Output Gain', 0, 2, 1),
      knob('Dry/Wet', 0, 1, 0.5),
    ],
  },
  PhaserNew: {
    name: 'Phaser-Flanger',
    params: () => [
      choice('Mode', 'Phaser|Flanger|Doubler'),
      steps('Notches', 1, 42, 4),
      knob('Center Freq', 70, 18_500, 1000),
      ...knobs('Spread|Feedback|LFO Amount|LFO Blend'),
      knob('LFO 1 Freq', 0.01, 40, 0.1),
      knob('Output Gain', 0, 2, 1),
      knob('Dry/Wet', 0, 1, 0.5),
    ],
  },
  AutoFilter2: {
    name: 'Auto Filter',
    since: 2,
    params: () => [
      choice('Filter Type', 'Low-pass|High-pass|Band-pass|Notch|Morph|DJ|Comb|Resampling|Vowel'),
      knob('Frequency', 20, 20_000, 1000),
      knob('Resonance'),
      knob('LFO Amount', -1, 1, 0),
      choice('LFO Rate Mode', 'Free|Sync|Triplet|Dotted|16th'),
      knob('LFO Smooth'),
      knob('Env Amount', -1, 1, 0),
      knob('Output', -36, 36, 0),
      knob('Dry/Wet', 0, 1, 1),
    ],
  },
  AutoFilter: {
    name: 'Auto Filter Legacy',
    params: () => [
      choice('Filter Type', 'Lowpass|Highpass|Bandpass|Notch|Morph'),
      knob('Frequency', 20, 135, 128),
      knob('Resonance', 0, 1.25, 0.25),
      knob('Env. Modulation', -127, 127, 0),
      knob('LFO Amount', 0, 30, 0),
      knob('LFO Frequency'),
    ],
  },
  Compressor2: {
    name: 'Compressor',
    params: () => [
      knob('Threshold', 0, 1, 0.85),
      knob('Ratio', 0, 1, 0.75),
      knob('Attack', 0.01, 1000, 1),
      knob('Release', 1, 3000, 30),
      toggle('Auto Release On/Off'),
      knob('Output Gain', -36, 36, 0),
      toggle('Makeup', 1),
      choice('Model', 'Peak|RMS|Expand', 1),
      knob('Knee', 0, 18, 6),
      toggle('S/C On'),
      knob('S/C Gain', 0, 4, 1),
      knob('S/C Mix', 0, 1, 1),
      knob('Dry/Wet', 0, 1, 1),
    ],
    settings: { input_routing_type: 'No Input', input_routing_channel: '', view_mode: 1 },
  },
  GlueCompressor: {
    name: 'Glue Compressor',
    params: () => [
      knob('Threshold', -40, 0, 0),
      knob('Range', 0, 70, 70),
      choice('Ratio', '2|4|10', 1),
      choice('Attack', '0.01|0.1|0.3|1|3|10|30', 5),
      choice('Release', '0.1|0.2|0.4|0.6|0.8|1.2|A', 6),
      toggle('Peak Clip In'),
      knob('Makeup', 0, 20, 0),
      knob('Dry/Wet', 0, 1, 1),
    ],
  },
  Eq8: {
    name: 'EQ Eight',
    params: () => [
      ...[1, 2, 3, 4, 5, 6, 7, 8].flatMap(eqBand),
      toggle('Adaptive Q', 1),
      knob('Output Gain', -12, 12, 0),
      knob('Scale', -2, 2, 1),
    ],
    settings: { edit_mode: 0, global_mode: 0, oversample: 0, adaptive_q_shelves: true },
  },
  ChannelEq: {
    name: 'Channel EQ',
    params: () => [
      toggle('Highpass On'),
      ...knobs('Low Gain|Mid Gain|High Gain', 0.18, 5.6, 1),
      knob('Mid Freq', 120, 7500, 1500),
      knob('Gain', 0, 4, 1),
    ],
  },
  DrumBuss: {
    name: 'Drum Buss',
    params: () => [
      toggle('Compressor On'),
      knob('Drive', 0, 1, 0.2),
      choice('Drive Type', 'Soft|Medium|Hard'),
      knob('Crunch'),
      knob('Damping Freq', 500, 20_000, 9200),
      knob('Transients', -1, 1, 0),
      knob('Boom Freq', 30, 90, 50),
      knob('Boom Amt'),
      ...knobs('Boom Decay|Trim|Dry/Wet', 0, 1, 1),
    ],
  },
  Saturator: {
    name: 'Saturator',
    params: (minor) => [
      knob('Drive', -36, 36, 0),
      toggle('DC Off'),
      choice(
        'Type',
        'Analog Clip|Soft Sine|Medium Curve|Hard Curve|Sinoid Fold|Digital Clip|Waveshaper',
      ),
      toggle('Color'),
      ...knobs('Base|Freq|Width|Depth', 0, 1, 0.5),
      knob('WS Drive'),
      knob(minor >= 1 ? 'WS Linearity' : 'WS Lin', 0, 1, 0.5),
      ...(minor >= 1 ? [knob('Bass Shaper Threshold', -50, 0, 0)] : []),
      toggle('Soft Clip'),
      knob('Output', -36, 0, 0),
      knob('Dry/Wet', 0, 1, 1),
    ],
  },
  StereoGain: {
    name: 'Utility',
    params: () => [
      ...toggles('Left Inv|Right Inv'),
      choice('Channel Mode', 'Left|Stereo|Right|Swap', 1),
      knob('Stereo Width', 0, 4, 1),
      toggle('Mono'),
      toggle('Bass Mono'),
      knob('Bass Freq', 50, 500, 120),
      knob('Gain', -1, 1, 0),
      knob('Balance', -1, 1, 0),
      toggle('Mute'),
      toggle('DC Filter'),
    ],
    settings: { mid_side_balance_on: false, mid_side_balance: 1 },
  },
  Limiter: {
    name: 'Limiter',
    params: (minor) => [
      knob('Gain', -36, 36, 0),
      knob('Ceiling', -24, 0, -0.3),
      knob('Release time', 0.01, 3000, 300),
      toggle('Auto', 1),
      choice('Link Channels', 'L/R|Stereo', 1),
      ...(minor >= 1 ? [choice('Mode', 'Standard|Soft Clip|True Peak'), toggle('Maximize')] : []),
    ],
  },
  Gate: {
    name: 'Gate',
    params: () => [
      knob('Threshold', 0, 1, 0.5),
      knob('Return', 0, 24, 3),
      ...knobs('Attack|Hold|Release', 0, 1, 0.3),
      knob('Floor', -75, 0, -40),
      toggle('S/C On'),
    ],
  },
  Looper: {
    name: 'Looper',
    params: () => [
      choice('State', 'Stop|Record|Play|Overdub'),
      knob('Feedback', 0, 1, 1),
      toggle('Reverse'),
      knob('Speed', -36, 36, 0),
      choice('Monitor', 'Always|Rec/OVR|Never|Rec/OVR/Stop'),
      choice('Song Control', 'None|Start Song|Start & Stop Song'),
      choice('Tempo Control', 'None|Follow song tempo|Set & Follow song tempo', 1),
    ],
    settings: { overdub_after_record: true, record_length_index: 0 },
  },
  Redux2: {
    name: 'Redux',
    params: () => [
      knob('Sample Rate', 20, 40_000, 20_000),
      knob('Jitter'),
      knob('Bit Depth', 1, 16, 16),
      knob('Quantizer Shape'),
      knob('Dry/Wet', 0, 1, 1),
    ],
  },
  Roar: {
    name: 'Roar',
    params: (minor) => [
      knob('Drive', 0, 24, 0),
      knob('Tone Amt', -1, 1, 0),
      knob('Tone Freq', 20, 20_000, 1000),
      choice('Routing', 'Single|Serial|Parallel|Multiband|Mid Side|Feedback'),
      ...knobs('Shaper 1 Amt|Shaper 1 Bias'),
      knob(minor >= 2 ? 'Feedback' : 'Fb Amt'),
      knob(minor >= 2 ? 'FB Time' : 'Fb Time', 0, 1, 0.2),
      knob('Output', -36, 36, 0),
      knob('Dry/Wet', 0, 1, 1),
    ],
    settings: {
      routing_mode: 0,
      show_modulation: false,
      ...Object.fromEntries(ROAR_MATRIX.map(([name]) => [name, 0])),
    },
  },
  SpectrumAnalyzer: { name: 'Spectrum', params: () => [] },
  Tuner: { name: 'Tuner', params: () => [] },
  MultibandDynamics: {
    name: 'Multiband Dynamics',
    params: () => [
      knob('Split Low Mid', 30, 3000, 120),
      knob('Split Mid High', 300, 15_000, 2500),
      toggle('Soft Knee', 1),
      knob('Output Gain', -24, 24, 0),
      knob('Global Amount', 0, 1, 1),
      knob('Global Time', 0.1, 10, 1),
      ...['Low', 'Mid', 'High'].flatMap((band) => [
        toggle(`Active ${band}`, 1),
        knob(`Input Gain ${band}`, -24, 24, 0),
        knob(`Gain ${band}`, -24, 24, 0),
        knob(`Above Threshold ${band}`, -80, 0, -20),
        knob(`Above Ratio ${band}`, -1, 1, 0),
        knob(`Below Threshold ${band}`, -80, 0, -60),
        knob(`Below Ratio ${band}`, -3, 1, 0),
        knob(`Attack ${band}`, 0.1, 5000, 10),
        knob(`Release ${band}`, 0.1, 5000, 200),
      ]),
    ],
  },
}
