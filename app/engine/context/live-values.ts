// When a value of Live's counts as the session's, and what a device's routing values mean.
import { nearlyEqual, pointListsEqual, pointsOf, pointsWithin, valuesEqual } from '@vantoro/core'
import type { Doc, Point, Props, SpliceOp } from '@vantoro/core'

const SMALLEST_STEP = 1e-5
/** Live keeps numbers as 32-bit floats, which are this close to what they were set to. */
const FLOAT_ERROR = 2 ** -22
/** A knob's value also went through the curve of its scale: 700 Hz comes back as 699.99945. */
const KNOB_ERROR = 1e-5

const near = (a: number, b: number, error: number): boolean =>
  Math.abs(a - b) <= SMALLEST_STEP || nearlyEqual(a, b, error)

/** Only a device's values and a strip's sends have a colon in their key. */
const isKnobKey = (key: string): boolean => key.includes(':')

/**
 * Whether two values of a key are the same to Live. A beat is compared more closely than a knob: late in
 * a song a clip's small move would else count as none.
 */
export function sameValue(a: unknown, b: unknown, key: string): boolean {
  if (typeof a === 'number' && typeof b === 'number')
    return near(a, b, isKnobKey(key) ? KNOB_ERROR : FLOAT_ERROR)
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => sameValue(item, b[index], key))
  }
  return valuesEqual(a, b)
}

/** Points of a lane: a beat, and the values of the knob that it moves. */
export const samePoint = (a: Point, b: Point): boolean =>
  a.length === b.length &&
  a.every((value, i) => near(value, b[i]!, i === 0 ? FLOAT_ERROR : KNOB_ERROR))

const SAME_TIME = 1e-9

/** Of several points at one time Live keeps the first and the last. */
function twoAtATime(points: readonly Point[]): Point[] {
  const together = (a: Point | undefined, b: Point | undefined): boolean =>
    a !== undefined && b !== undefined && Math.abs(a[0]! - b[0]!) <= SAME_TIME
  return points.filter(
    (point, i) => !together(points[i - 1], point) || !together(point, points[i + 1]),
  )
}

/** Whether two lanes of points are the same once Live was given them. */
export const samePoints = (a: Point[], b: Point[]): boolean =>
  a === b || pointListsEqual(twoAtATime(a), twoAtATime(b), samePoint)

/** Whether the lane has in that range what was to be drawn there. */
export function isDrawn(
  { id, from, to, points }: Pick<SpliceOp, 'id' | 'from' | 'to' | 'points'>,
  doc: Doc,
): boolean {
  const lane = doc.get(id)
  return lane !== undefined && samePoints(pointsWithin(pointsOf(lane), from, to), points)
}

/** A track's name as Live shows it: without the spaces around it. */
export const liveName = (name: string): string => name.replace(/^ +| +$/g, '')

/** Not of an inner rack's chain: there a layout follows, which may be made of digits alone. */
const CHAIN_PREFIX = /^c:r?\d+:(?=[^:]+$)/

/** As Live makes a rack without its helper. */
export const isEmptyRack = ({ _nshape: shape }: Props): boolean =>
  Array.isArray(shape) && shape.length === 0

/** Whether the key is of a chain that the rack in Live hasn't got: only the rack's contents bring one. */
export function isOfLackingChain(live: Props, key: string): boolean {
  const chain = CHAIN_PREFIX.exec(key)?.[0]
  // Live says null of a chain that was deleted.
  const exists = (prefix: string): boolean => (live[`${prefix}name`] ?? null) !== null
  return chain !== undefined && (exists('c:0:') || isEmptyRack(live)) && !exists(chain)
}

const RETURN_LETTER = /^[A-L]-/

/** Equal apart from the letter that Live puts before a return track's name. */
export const sameReturnName = (a: unknown, b: unknown): boolean =>
  typeof a === 'string' &&
  typeof b === 'string' &&
  a.replace(RETURN_LETTER, '') === b.replace(RETURN_LETTER, '')

const ROUTE_KEY =
  /(?:^|[:.])(?:(?:input_)?routing_(?:type|track|channel)|(?:(?:midi_)?side_chain|carrier_source)(?:_channel)?|audio_to)$/

/** What Live gives a labelled source that is set to no input. */
export const NO_INPUT_LABEL = 6_411_357

/** By the end of a routing key: the values that mean no input or no output. */
const NO_ROUTE: readonly [ending: RegExp, values: readonly unknown[]][] = [
  [/(?:side_chain|carrier_source)$/, [NO_INPUT_LABEL, -1]],
  [/(?:side_chain|carrier_source)_channel$/, [0, -1]],
  [/routing_type$/, ['No Input', 'No Output']],
  [/routing_channel$/, ['', null]],
]

/** Whether a device's key says where its sound comes from or goes. */
export const isRouteKey = (key: string): boolean => ROUTE_KEY.test(key)

export const isRouteNone = (key: string, value: unknown): boolean =>
  isRouteKey(key) && NO_ROUTE.some(([ending, values]) => ending.test(key) && values.includes(value))

/** The key of the channel that goes with a routing type or a labelled source. */
export function routeChannelKey(key: string): string | undefined {
  if (!isRouteKey(key)) return undefined
  if (key.endsWith('routing_type')) return key.replace(/type$/, 'channel')
  return /(?:side_chain|carrier_source)$/.test(key) ? `${key}_channel` : undefined
}
