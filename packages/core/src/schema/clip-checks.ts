// The structured values of clips and notes: warp markers, fades, transients and expression curves.
import { isPlainObject } from '../base/index.ts'
import { BEATS_MAX } from './specs.ts'

const ONSETS_MAX = 16_384
const EXPR_EVENTS_MAX = 4096
const FADE_KEYS: readonly string[] = ['in', 'out', 'inCurve', 'outCurve', 'xfadeIn']
/**
 * Both limits apply to the absolute value, so a skew runs from -1 to 1 and a slope from -0.9 to
 * 0.9.
 */
const FADE_SKEW_MAX = 1
const FADE_SLOPE_MAX = 0.9

const MAX_WARP_ENTRIES = 50_000
const LONGEST_SAMPLE_SECONDS = 86_400
const MAX_CONTROLLERS = 16
/**
 * Refuses leading zeros, signs other than a minus, fractions and exponents. Ten digits can still
 * exceed 32 bits, which `checkExpr` tests separately.
 */
const CONTROLLER = /^-?(?:0|[1-9][0-9]{0,9})$/

/** [beat, second] of each marker; the last entry is the sample's end. */
export function checkWarps(value: unknown): string | null {
  // Two is the least possible: one marker plus the entry for the sample's end.
  if (!Array.isArray(value) || value.length < 2) {
    return "must list warp markers and the sample's end"
  }
  if (value.length > MAX_WARP_ENTRIES) return 'too many warp markers'
  // Starting below any number lets the first marker sit on a negative beat. Negative seconds are
  // caught by their own check.
  let lastBeat = -Infinity
  let lastSecond = -Infinity
  for (const marker of value as unknown[]) {
    if (!Array.isArray(marker) || marker.length !== 2) {
      return 'each warp marker must be [beat, second]'
    }
    const [beat, second] = marker as [number, number]
    if (!Number.isFinite(beat) || !Number.isFinite(second)) {
      return 'warp marker positions must be finite numbers'
    }
    if (second < 0) return "a warp marker can't be before the sample"
    // Both must rise strictly. [0, 0] then [4, 2] passes; [0, 0] then [4, 0] fails, since two
    // beats would share one second and the stretch between them would have no length in the
    // sample.
    if (beat <= lastBeat || second <= lastSecond) {
      return 'warp markers must rise in beats and seconds'
    }
    lastBeat = beat
    lastSecond = second
  }
  return null
}

export function checkFades(value: unknown): string | null {
  if (!isPlainObject(value)) return 'must be an object or null'
  // The set of keys is closed, so a misspelled key is reported instead of being ignored.
  const unknown = Object.keys(value).find((key) => !FADE_KEYS.includes(key))
  if (unknown !== undefined) return `unknown key '${unknown}'`
  if (value['xfadeIn'] !== undefined && value['xfadeIn'] !== true) {
    return 'xfadeIn must be true (leave it out for no crossfade)'
  }
  // The fade-in is checked first, so its error is the one returned when both sides are wrong.
  return checkFade('in', value) ?? checkFade('out', value)
}

function checkFade(side: 'in' | 'out', fades: Record<string, unknown>): string | null {
  const length = fades[side]
  const curve = fades[`${side}Curve`]
  // A missing length stands for the default fade, which is why a curve without one is an error. `{
  // inCurve: [0, 0] }` fails, while `{ in: 0, inCurve: [0, 0] }` passes.
  if (length === undefined) {
    return curve === undefined ? null : `a default fade has no curve (${side}Curve without ${side})`
  }
  if (!Number.isFinite(length) || (length as number) < 0 || (length as number) > BEATS_MAX) {
    return `${side} must be a length in beats`
  }
  if (curve === undefined) return null
  if (!Array.isArray(curve) || curve.length !== 2) return `${side}Curve must be [skew, slope]`
  const [skew, slope] = curve as [number, number]
  if (!Number.isFinite(skew) || !Number.isFinite(slope)) return `${side}Curve must be two numbers`
  // The limits themselves are allowed: [1, 0.9] passes and [1, 0.95] is out of range.
  return Math.abs(skew) > FADE_SKEW_MAX || Math.abs(slope) > FADE_SLOPE_MAX
    ? `${side}Curve is out of range`
    : null
}

/** [time, energy, volatile] of each transient of the sample. */
export function checkOnsets(value: unknown): string | null {
  if (!Array.isArray(value)) return 'must list transients'
  if (value.length > ONSETS_MAX) return 'too many transients'
  // Zero works as the start because negative times are refused before the comparison.
  let lastTime = 0
  for (const onset of value as unknown[]) {
    if (!Array.isArray(onset) || onset.length !== 3) {
      return 'each transient must be [time, energy, volatile]'
    }
    const [time, energy, volatile] = onset as [number, number, number]
    if (!Number.isFinite(time) || !Number.isFinite(energy)) {
      return "a transient's time and energy must be finite numbers"
    }
    if (time < 0 || time > LONGEST_SAMPLE_SECONDS) {
      return "a transient's time must be within the sample"
    }
    // Equal times are allowed here, unlike with warp markers: 1, 1, 2 passes and 1, 2, 1 fails.
    if (time < lastTime) return 'transients must be in order of time'
    if (volatile !== 0 && volatile !== 1) return "a transient's volatile must be 0 or 1"
    lastTime = time
  }
  return null
}

/** From each controller's number to its events [offset, value, c1x, c1y, c2x, c2y]. */
export function checkExpr(value: unknown): string | null {
  if (!isPlainObject(value)) return 'must map controllers to their events'
  const controllers = Object.entries(value)
  // An empty object is refused so that "no expression" has a single form, null.
  if (controllers.length === 0) return 'a note without expression has null'
  if (controllers.length > MAX_CONTROLLERS) return 'too many controllers'
  for (const [controller, events] of controllers) {
    // `| 0` wraps to a signed 32-bit integer, so the comparison fails for anything outside that
    // range: 2147483647 stays itself, but 2147483648 becomes -2147483648.
    if (!CONTROLLER.test(controller) || Number(controller) !== (Number(controller) | 0)) {
      return 'a controller must be a whole number'
    }
    // A controller without events must be left out of the map; an empty list is an error.
    if (!Array.isArray(events) || events.length === 0) {
      return 'a controller must have a list of events'
    }
    if (events.length > EXPR_EVENTS_MAX) return 'too many events'
    const error = checkEvents(events)
    if (error) return error
  }
  return null
}

function checkEvents(events: unknown[]): string | null {
  let lastOffset = 0
  for (const event of events) {
    if (!Array.isArray(event) || event.length !== 6) {
      return 'each event must be [offset, value, c1x, c1y, c2x, c2y]'
    }
    // Covers all six values, so the cast of the offset below holds. The curve's control points get
    // no further range check.
    if (!event.every(Number.isFinite)) return "an event's numbers must be finite"
    const offset = event[0] as number
    if (offset < 0 || offset > BEATS_MAX) return "an event's offset must be within the note"
    // Several events may share an offset, so 0, 1, 1 passes, but going back from 1 to 0.5 fails.
    // The tracking starts afresh for each controller.
    if (offset < lastOffset) return 'events must be in order of offset'
    lastOffset = offset
  }
  return null
}
