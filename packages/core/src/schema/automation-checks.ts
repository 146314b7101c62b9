// The structured values of envelopes and lanes.
import { checkPointList } from '../base/index.ts'
import { BEATS_MAX } from './specs.ts'

/**
 * The order is the format: the value at index 4 is `loopOn`, and errors take their field name from
 * here.
 */
const ENVELOPE_LOOP_FIELDS: readonly string[] = [
  'loopStart',
  'loopEnd',
  'startRelative',
  'startAbsolute',
  'loopOn',
  'outMarker',
  'hiddenLoopStart',
  'hiddenLoopEnd',
]

export const checkPoints = (value: unknown): string | null => checkPointList(value)

/** One number for each of `ENVELOPE_LOOP_FIELDS`. */
export function checkEnvelopeLoop(value: unknown): string | null {
  if (!Array.isArray(value) || value.length !== ENVELOPE_LOOP_FIELDS.length) {
    return `an envelope's loop is ${ENVELOPE_LOOP_FIELDS.length} numbers`
  }
  for (const [i, field] of ENVELOPE_LOOP_FIELDS.entries()) {
    const number = value[i] as number
    // `Number.isFinite` is false for anything that isn't a number, so the cast above needs no type
    // check of its own.
    if (!Number.isFinite(number) || Math.abs(number) > BEATS_MAX) {
      return `the envelope loop's ${field} is not a time`
    }
    if (field === 'loopOn' && number !== 0 && number !== 1) {
      return "the envelope loop's loopOn is 0 or 1"
    }
  }
  const [loopStart, loopEnd] = value as [number, number]
  // Equal ends are refused too: a loop from 0 to 4 passes, one from 4 to 4 doesn't.
  return loopEnd > loopStart ? null : "an envelope's loop ends after it starts"
}
