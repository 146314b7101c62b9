// What changed from one resume point to the next, as lines of JSON: a point is taken every two seconds while
// anyone works, and nearly all of it is as before. A line that is a list carries changed values; they count
// once the object follows that ends their point.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isPlainObject, parseJson, valuesEqual } from '@vantoro/core'
import type { DocOp, Pieces } from '@vantoro/core'
import { laneKey } from '../../reconcile/index.ts'
import type { ResumePoint, TakenPoint } from './resume-point.ts'

const VALUES_IN_LINE = 500
const LINES_AT_ONCE = 200
/** Of those that changed: after a pairing, all of a large Set's have. */
const PIECES_AT_ONCE = 10

/** The parts of a point whose values change one by one, each under its key. */
const RECORDS = ['agreed', 'outdated', 'previews', 'watch'] as const
/** The fields of a point that lines of their own carry. */
const IN_LINES: ReadonlySet<string> = new Set(['doc', 'live', 'ids', 'lanes', ...RECORDS])

type Part = 'doc' | 'live' | 'ids' | 'orders' | 'lanes' | (typeof RECORDS)[number]

interface Changes {
  gone: string[]
  /** In the order in which they came. One that went and came again is in both. */
  values: [key: string, value: unknown][]
}

type ChangeLine = [part: Part, gone: string[], values: [key: string, value: unknown][]]

/** The rest of a point, with its own operations as a stretch of those before and what follows. */
interface PointEnd extends Omit<ResumePoint, 'doc' | 'live' | 'ids' | 'pending' | 'lanes'> {
  /** The whole point beneath all changes. */
  base: string
  schema: number
  hasLanes: boolean
  pending: { from: number; to: number; ops: DocOp[] }
}

const idOf = ({ id }: { id: string }): string => id
const liveIdOf = ([liveId]: readonly [string, string]): string => liveId
const entriesOf = (record: object = {}) => new Map<string, unknown>(Object.entries(record))
const lanesOf = ({ lanes = [] }: Pick<ResumePoint, 'lanes'>) =>
  new Map<string, unknown>(lanes.map((lane) => [laneKey(lane), lane]))

/** The lines that lead from one point to the next. */
export async function* changeLines(
  base: string,
  was: TakenPoint,
  now: TakenPoint,
): AsyncGenerator<string> {
  yield* linesOf('doc', await changedPieces(was.doc.nodes, now.doc.nodes, idOf))
  yield* linesOf('live', await changedPieces(was.live.nodes, now.live.nodes, idOf))
  yield* linesOf('ids', await changedPieces(was.ids, now.ids, liveIdOf))
  yield* linesOf('orders', changedEntries(entriesOf(was.live.orders), entriesOf(now.live.orders)))
  for (const part of RECORDS) {
    if (was[part] === now[part]) continue
    yield* linesOf(part, changedEntries(entriesOf(was[part]), entriesOf(now[part])))
  }
  if (was.lanes !== now.lanes) yield* linesOf('lanes', changedEntries(lanesOf(was), lanesOf(now)))

  const end = {
    ...Object.fromEntries(Object.entries(now).filter(([field]) => !IN_LINES.has(field))),
    base,
    schema: now.doc.schema,
    hasLanes: now.lanes !== undefined,
    pending: changedOps(was.pending, now.pending),
  }
  yield `${JSON.stringify(end)}\n`
}

function* linesOf(part: Part, { gone, values }: Changes): Generator<string> {
  for (
    let from = 0;
    from < values.length || (from === 0 && gone.length > 0);
    from += VALUES_IN_LINE
  ) {
    const line: ChangeLine = [
      part,
      from === 0 ? gone : [],
      values.slice(from, from + VALUES_IN_LINE),
    ]
    yield `${JSON.stringify(line)}\n`
  }
}

function changedEntries(was: Map<string, unknown>, now: Map<string, unknown>): Changes {
  return {
    gone: [...was.keys()].filter((key) => !now.has(key)),
    values: [...now].filter(([key, value]) => !valuesEqual(was.get(key), value)),
  }
}

/** Looks only into pieces that are no longer the same. */
async function changedPieces<Value>(
  was: Pieces<Value>,
  now: Pieces<Value>,
  keyOf: (value: Value) => string,
): Promise<Changes> {
  const still = new Set(now)
  const starts = new Map<readonly Value[], number>()
  const before = new Map<string, { value: Value; place: number }>()
  let length = 0
  for (const piece of was) {
    starts.set(piece, length)
    if (!still.has(piece))
      for (const [at, value] of piece.entries())
        before.set(keyOf(value), { value, place: length + at })
    length += piece.length
  }
  const changes: Changes = { gone: [], values: [] }
  let last = -1
  let looked = 0
  for (const piece of now) {
    const start = starts.get(piece)
    if (start !== undefined) last = start + piece.length - 1
    else if (++looked % PIECES_AT_ONCE === 0) await nextTurn()
    for (const value of start === undefined ? piece : []) {
      const key = keyOf(value)
      const known = before.get(key)
      before.delete(key)
      const hasStayed = known !== undefined && known.place > last
      if (known && !hasStayed) changes.gone.push(key)
      if (!hasStayed || !valuesEqual(known.value, value)) changes.values.push([key, value])
      last = hasStayed ? known.place : length
    }
  }
  changes.gone.push(...before.keys())
  return changes
}

/** What the relay confirmed is gone from the front, and new operations come at the end. */
function changedOps(was: readonly DocOp[], now: readonly DocOp[]): PointEnd['pending'] {
  const from = now.length === 0 ? -1 : was.findIndex((op) => valuesEqual(op, now[0]))
  if (from < 0) return { from: 0, to: 0, ops: [...now] }
  let to = from
  while (to < was.length && valuesEqual(was[to], now[to - from])) to++
  return { from, to, ops: now.slice(to - from) }
}

type Parts = Map<Part, Map<string, unknown>>

/** The point as the lines leave it. Those of another point, and all from a torn one on, are left out. */
export async function withChanges(point: ResumePoint, lines: string): Promise<ResumePoint> {
  const parts: Parts = new Map()
  let waiting: ChangeLine[] = []
  let end: PointEnd | undefined
  let { pending } = point
  for (const [place, text] of lines.split('\n').entries()) {
    if (place % LINES_AT_ONCE === 0) await nextTurn()
    const line = parseJson(text)
    if (Array.isArray(line)) {
      waiting.push(line as ChangeLine)
      continue
    }
    if (!isPlainObject(line) || line.base !== point.id) break
    end = line as unknown as PointEnd
    pending = [...pending.slice(end.pending.from, end.pending.to), ...end.pending.ops]
    for (const [part, gone, values] of waiting) {
      const entries = parts.get(part) ?? partOf(point, part)
      for (const key of gone) entries.delete(key)
      for (const [key, value] of values) entries.set(key, value)
      parts.set(part, entries)
    }
    waiting = []
  }
  return end ? changedPoint(point, parts, end, pending) : point
}

/** The points before the lines first name any of the ids, and once they have named them all. */
export async function pointsAround(
  point: ResumePoint,
  lines: string,
  ids: readonly string[],
): Promise<[ResumePoint, ResumePoint] | null> {
  const all = lines.split('\n')
  const places = ids
    .map((id) => all.findIndex((line) => line.includes(JSON.stringify(id))))
    .filter((place) => place >= 0)
  if (places.length === 0) return null
  const last = Math.max(...places)
  const end = all.findIndex((line, place) => place >= last && line.startsWith('{'))
  const upTo = (place: number): Promise<ResumePoint> =>
    withChanges(point, all.slice(0, place).join('\n'))
  return [await upTo(Math.min(...places)), await upTo(end + 1)]
}

function partOf(point: ResumePoint, part: Part): Map<string, unknown> {
  if (part === 'doc' || part === 'live')
    return new Map(point[part].nodes.map((one) => [one.id, one]))
  if (part === 'ids') return new Map(point.ids.map((pair) => [pair[0], pair]))
  if (part === 'lanes') return lanesOf(point)
  return entriesOf(part === 'orders' ? point.live.orders : point[part])
}

function changedPoint(
  point: ResumePoint,
  parts: Parts,
  { base: _, schema, hasLanes, ...rest }: PointEnd,
  pending: DocOp[],
): ResumePoint {
  const list = <Value>(part: Part, before: Value[]): Value[] => {
    const entries = parts.get(part)
    return entries ? ([...entries.values()] as Value[]) : before
  }
  const record = <Value extends object>(part: Part, before: Value): Value =>
    parts.has(part) ? (Object.fromEntries(parts.get(part)!) as Value) : before
  const records = RECORDS.map((part) => [part, record(part, point[part] ?? {})] as const)
  return {
    ...rest,
    doc: { schema, nodes: list('doc', point.doc.nodes) },
    live: { nodes: list('live', point.live.nodes), orders: record('orders', point.live.orders) },
    ids: list('ids', point.ids),
    pending,
    ...(hasLanes && { lanes: list('lanes', [...(point.lanes ?? [])]) }),
    ...Object.fromEntries(records.filter(([, values]) => Object.keys(values).length > 0)),
  }
}
