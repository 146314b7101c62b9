// The helper names a knob of Live's own devices by its index, the Set file by its path. Neither can place the
// other's lanes, so a lane must not be removed merely because it appears under its other name, as its twin.
import { MIXER_NAMES } from '../../sets/index.ts'
import type { LaneRecord } from '../../sets/index.ts'

/** Up to version 1.1.1, files had their own names for a mixer's controls as well. */
const commonName = (target: string): string =>
  target
    .replace(/(?<=^mixer:)\w+$/, (path) => MIXER_NAMES.get(path) ?? path)
    .replace(/^song:/, 'mixer:')
    .toLowerCase()

const headOf = (target: string): string | undefined => target.split(':', 1)[0]
/** Behind the device's id: an index, or the key of something inside a rack. */
const HELPERS_KNOB = /^[^:]+:(?:\d+$|[nc]:)/
const INSIDE_RACK = /^[^:]+:(?:[nc]:|(?:Return)?Branches\/)/
/** It has the same name for both. */
const ON_SWITCH = /^[^:]+:0$/

/** Which index is which path isn't known, so any two knobs of one device may be the same. */
function areTwins(a: string, b: string): boolean {
  if (a !== b && commonName(a) === commonName(b)) return true
  const differIn = (pattern: RegExp): boolean => pattern.test(a) !== pattern.test(b)
  return (
    headOf(a) === headOf(b) &&
    differIn(HELPERS_KNOB) &&
    !differIn(INSIDE_RACK) &&
    !differIn(ON_SWITCH)
  )
}

/** Clip envelopes have none: only the helper reads them. */
export function hasTwin(lane: LaneRecord, among: ReadonlyMap<string, LaneRecord>): boolean {
  const { type, parent, target } = lane
  return (
    type !== 'envelope' &&
    among.values().some((other) => other.parent === parent && areTwins(target, other.target))
  )
}
