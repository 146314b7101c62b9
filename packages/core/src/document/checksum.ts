// What is hashed of a node, to the bit: two copies of a document are equal when the sums of their
// nodes' hashes are.
import {
  ZERO_HASH,
  addHashes,
  canonicalJson,
  fnv1a64,
  hashBytes,
  hashToBigInt,
} from '../base/index.ts'
import type { Hash64, Json, Point } from '../base/index.ts'
import type { NodeType } from '../schema/index.ts'
import type { DocNode, Props } from './types.ts'

/** The version of this scheme, which a relay announces. */
export const CHECKSUM_VERSION = 2

export const hasPoints = (type: NodeType): boolean => type === 'envelope' || type === 'lane'

const asPoints = (value: Json | undefined): Point[] =>
  (Array.isArray(value) ? value : []) as Point[]

export const pointsOf = (node: DocNode): Point[] => asPoints(node.props['points'])

/** The props that are hashed as text. */
export function textProps({ type, props }: DocNode): Props {
  if (!hasPoints(type)) return props
  const { points: _, ...others } = props
  return others
}

/** The beginning of what is hashed of a node; its props and "]" follow. */
export const placeText = ({ id, type, parent, order }: DocNode): string =>
  `[${canonicalJson(id)},"${type}",${canonicalJson(parent)},${canonicalJson(order)},`

// The longest point has six values; its rank comes first.
const scratch = new Uint8Array(56)
const floats = new DataView(scratch.buffer)

/** `rank` numbers the points that share one time. */
function hashPoint(point: Point, rank: number): Hash64 {
  floats.setFloat64(0, rank, true)
  for (let i = 0; i < point.length; i++) {
    // Adding 0 makes a negative zero positive.
    floats.setFloat64(8 * (i + 1), point[i]! + 0, true)
  }
  return hashBytes(scratch, 8 * (point.length + 1))
}

export function hashPoints(points: Point[]): Hash64 {
  let sum = ZERO_HASH
  let rank = 0
  for (let i = 0; i < points.length; i++) {
    rank = i > 0 && points[i]![0] === points[i - 1]![0] ? rank + 1 : 0
    sum = addHashes(sum, hashPoint(points[i]!, rank))
  }
  return sum
}

export const baseHash = (node: DocNode): bigint =>
  fnv1a64(`${placeText(node)}${canonicalJson(textProps(node))}]`)
export const pointHash = (point: Point, rank: number): bigint =>
  hashToBigInt(hashPoint(point, rank))
export const pointsSum = (points: Point[]): bigint => hashToBigInt(hashPoints(points))
