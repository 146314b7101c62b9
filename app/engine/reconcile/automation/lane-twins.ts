// The helper and the Set file name one parameter differently: "mixer:volume" and "mixer:Volume", a
// knob's index and its path. Neither can place the other's lanes, so a lane must not be removed merely
// because it appears under its other name, as its twin.
import type { LaneRecord } from '../../sets/index.ts'

const FILE_NAMES = new Map([
  ['mixer:panL', 'mixer:SplitStereoPanL'],
  ['mixer:panR', 'mixer:SplitStereoPanR'],
  ['song:tempo', 'mixer:Tempo'],
])

const commonName = (target: string): string => (FILE_NAMES.get(target) ?? target).toLowerCase()
const headOf = (target: string): string | undefined => target.split(':', 1)[0]
/** Behind the device's id: an index, or the key of something inside a rack. */
const isHelpersKnob = (target: string): boolean => /^[^:]+:(?:\d+$|[nc]:)/.test(target)

/** Which index is which path isn't known, so any two knobs of one device may be the same. */
function areTwins(a: string, b: string): boolean {
  if (a !== b && commonName(a) === commonName(b)) return true
  return headOf(a) === headOf(b) && isHelpersKnob(a) !== isHelpersKnob(b)
}

/** Clip envelopes have none: only the helper reads them. */
export function hasTwin(lane: LaneRecord, among: ReadonlyMap<string, LaneRecord>): boolean {
  const { type, parent, target } = lane
  return (
    type !== 'envelope' &&
    among.values().some((other) => other.parent === parent && areTwins(target, other.target))
  )
}
