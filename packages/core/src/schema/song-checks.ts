// The structured values of the song: its name, its tuning system and the chords of a note tool.
import { isPlainObject } from '../base/index.ts'

const TUNING_NOTES_MAX = 1024
const TUNING_FILE_MAX = 65_536
/** The lowest and highest value of each member of a chord. */
const CHORD_RANGES: readonly (readonly [low: number, high: number])[] = [
  [0, 11],
  [-2, 8],
  [0, 127],
  [-2, 2],
  [0, 15],
  [0, 16],
  [-8, 8],
]

const LONGEST_TUNING_NAME = 200
const TUNING_KEYS: readonly string[] = ['name', 'octave', 'cents', 'ref', 'range', 'file']
const MAX_CHORDS = 64
// Slashes, and control characters as what lies outside the other ranges.
const NOT_IN_A_SET_NAME = /[/\\]|[^ -~\u0080-\uffff]/

/**
 * Blank names go out first, so a name of spaces gets its own text instead of passing the pattern,
 * which takes spaces. Null never gets here: validateValue settles it by the spec.
 */
export function checkSetName(value: unknown): string | null {
  if (typeof value !== 'string' || value.trim() === '') return 'an empty name'
  return NOT_IN_A_SET_NAME.test(value) ? 'a control character, a slash or a backslash' : null
}

export function checkTuning(value: unknown): string | null {
  if (!isPlainObject(value)) return 'must be a tuning system'
  const { name, octave, cents, ref, range, file } = value
  if (typeof name !== 'string' || name.trim() === '' || name.length > LONGEST_TUNING_NAME) {
    return 'a tuning has a name'
  }
  // Both ends are shut out, and the negated form also refuses NaN, which fails every comparison.
  if (typeof octave !== 'number' || !(octave > 0 && octave < 1_000_000)) {
    return "a tuning's pseudo-octave is a positive number of cents"
  }
  // Number.isFinite converts nothing, so '100' as a string is refused.
  if (
    !Array.isArray(cents) ||
    cents.length < 1 ||
    cents.length > TUNING_NOTES_MAX ||
    !cents.every(Number.isFinite)
  ) {
    return 'a tuning has its note tunings (numbers of cents)'
  }
  if (cents[0] !== 0) return "a tuning's first note tuning is 0"
  // The first two members must be whole; the frequency may be a fraction but must lie above 0.
  if (
    !Array.isArray(ref) ||
    ref.length !== 3 ||
    !ref.slice(0, 2).every(Number.isInteger) ||
    !Number.isFinite(ref[2]) ||
    ref[2] <= 0
  ) {
    return "a tuning's reference pitch is [octave, index, frequency]"
  }
  if (!Array.isArray(range) || range.length !== 4 || !range.every(Number.isInteger)) {
    return "a tuning's range is [octave, index, octave, index]"
  }
  // The loose comparison lets a file be left out or be null.
  if (file != null && (typeof file !== 'string' || file.length > TUNING_FILE_MAX)) {
    return "a tuning's file is its text"
  }
  // Unknown keys come last, so a tuning with a blank name and a stray key is told about the name.
  const unknown = Object.keys(value).find((key) => !TUNING_KEYS.includes(key))
  return unknown === undefined ? null : `a tuning has no '${unknown}'`
}

export function checkChordList(value: unknown): string | null {
  if (!Array.isArray(value)) return 'the chord list is an array'
  if (value.length > MAX_CHORDS) return `at most ${MAX_CHORDS} chords`
  // An empty list skips the loop and is valid.
  for (const chord of value as unknown[]) {
    if (!Array.isArray(chord) || chord.length !== CHORD_RANGES.length) {
      return `each chord is ${CHORD_RANGES.length} numbers`
    }
    for (const [i, [low, high]] of CHORD_RANGES.entries()) {
      const member = chord[i] as number
      // This must precede the range test: null compares as 0 and would pass for any range that
      // holds 0.
      if (!Number.isFinite(member)) return "a chord's members are numbers"
      // A second member of 9 lies outside -2..8 and yields "(-2..8)".
      if (member < low || member > high) return `a chord member is out of range (${low}..${high})`
    }
  }
  return null
}
