// The names that Live shows for numbered values.

/** By `quantizeTo`. */
export const QUANTIZE_GRIDS: readonly string[] = [
  'Grid',
  '1/4',
  '1/8',
  '1/8T',
  '1/8 + 1/8T',
  '1/16',
  '1/16T',
  '1/16 + 1/16T',
  '1/32',
]

/** By `crossfadeCurve`. */
export const CROSSFADE_CURVES: readonly string[] = [
  'Dipped',
  'Intermediate',
  'Constant Power',
  'Slow Fade',
  'Slow Cut',
  'Fast Cut',
  'Transition',
]

/** By `latencyCompensation`. */
export const LATENCY_COMPENSATIONS: readonly string[] = ['Off', 'PlayThrough', 'Strict']

/** By a clip's `scale.name`. */
export const SCALE_NAMES: readonly string[] = [
  'Major',
  'Minor',
  'Dorian',
  'Mixolydian',
  'Lydian',
  'Phrygian',
  'Locrian',
  'Whole Tone',
  'Half-whole Dim.',
  'Whole-half Dim.',
  'Minor Blues',
  'Minor Pentatonic',
  'Major Pentatonic',
  'Harmonic Minor',
  'Harmonic Major',
  'Dorian #4',
  'Phrygian Dominant',
  'Melodic Minor',
  'Lydian Augmented',
  'Lydian Dominant',
  'Super Locrian',
  '8-Tone Spanish',
  'Bhairav',
  'Hungarian Minor',
  'Hirajoshi',
  'In-Sen',
  'Iwato',
  'Kumoi',
  'Pelog Selisir',
  'Pelog Tembung',
  'Messiaen 3',
  'Messiaen 4',
  'Messiaen 5',
  'Messiaen 6',
  'Messiaen 7',
]
