// Roar's modulation matrix: how far each source moves each target.
const SOURCES = ['Env', 'Lfo1', 'Lfo2', 'Noise']
const STAGE = ['Amount', 'Bias', 'Frequency', 'Morph', 'PeakGain', 'Resonance', 'Trim']
const TARGETS = [
  ...[1, 2, 3].flatMap((stage) => STAGE.map((name) => `Stage${stage}${name}`)),
  ...['Amount', 'Bandwidth', 'Frequency', 'Time'].map((name) => `Feedback${name}`),
].concat(
  'Blend DryWet Input Output ToneAmount ToneFrequency'.split(' '),
  'Lfo1Morph Lfo1Rate Lfo2Morph Lfo2Rate NoiseRate'.split(' '),
)

/** Pairs of a setting's name and what files call it. */
export const ROAR_MATRIX: (readonly [name: string, tag: string])[] = TARGETS.flatMap((target) =>
  SOURCES.map((source) => {
    const tag = `ModulationMatrix_${target}_${source}`
    return [tag.toLowerCase(), tag] as const
  }),
)
