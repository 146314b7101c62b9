// Splits operations that are too large for one message: the relay closes the socket on an oversized
// frame, and would do so again at every attempt.
import { specFor } from '../schema/index.ts'
import { MAX_PROPS_PER_OP } from '../document/index.ts'
import type { DocOp, Props, SpliceOp } from '../document/index.ts'

/** Most JSON text in one batch, in characters. */
export const MAX_BATCH_TEXT = 4 * 1024 * 1024
// A point with six long numbers is about 150 characters: fewer points than this always fit.
const POINTS_THAT_FIT = 20_000

export function splitForWire(op: DocOp): DocOp[] {
  if (op.op === 'splice') return splitSplice(op)
  if (op.op !== 'create' && op.op !== 'set') return [op]
  const keys = Object.keys(op.props)
  if (keys.length <= MAX_PROPS_PER_OP) return [op]
  // What a `set` may not give has to come with the `create`.
  if (op.op === 'create') {
    const early = (key: string): number => {
      const spec = specFor(op.type, key)
      return spec?.required || spec?.immutable ? 0 : 1
    }
    keys.sort((a, b) => early(a) - early(b))
  }
  const parts: DocOp[] = []
  for (let i = 0; i < keys.length; i += MAX_PROPS_PER_OP) {
    const props: Props = {}
    for (const key of keys.slice(i, i + MAX_PROPS_PER_OP)) props[key] = op.props[key]!
    parts.push(i === 0 ? { ...op, props } : { op: 'set', id: op.id, props })
  }
  return parts
}

/** The first part clears the whole range; each further one adds its own stretch of time. */
function splitSplice(op: SpliceOp): DocOp[] {
  if (op.points.length <= POINTS_THAT_FIT) return [op]
  const parts: SpliceOp[] = []
  let start = 0
  let text = 0
  const cut = (end: number): void => {
    const points = op.points.slice(start, end)
    const range = parts.length === 0 ? op : { from: points[0]![0]!, to: points.at(-1)![0]! }
    parts.push({ op: 'splice', id: op.id, from: range.from, to: range.to, points })
    start = end
    text = 0
  }
  op.points.forEach((point, i) => {
    text += JSON.stringify(point).length + 1
    // Points that share a time stay together: a splice replaces every point of its times.
    const last = i === op.points.length - 1
    if (last || (text > MAX_BATCH_TEXT / 2 && op.points[i + 1]![0] !== point[0])) cut(i + 1)
  })
  return parts
}
