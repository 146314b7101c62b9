// Several files may name one point: work at home is saved under the name that the Set had before. Which of those
// files the open Set goes back to shows in what it holds.
import { SONG_ID } from '@vantoro/core'
import { inTurns } from '../../context/index.ts'
import { samePath } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { ResumePoint, SetFileStamp } from '../store/index.ts'

const NODES_IN_TURN = 2000
/** A thing that has changed is missing on either side. */
const ONE_CHANGE = 2

interface Thing {
  /** Equal for things with the same values in the same place. */
  key: number
  /** What lies in it has this in its key. */
  place: number
  parent: string | null
}

type Things = ReadonlyMap<string, Thing>

/** Without what names other objects: each run of Live has its own ids. */
const valuesIn = ({ props }: LiveNode): unknown[] =>
  Object.entries(props)
    .filter(([key, value]) => !/^(?:_|send)/.test(key) && /^(?:number|boolean)$/.test(typeof value))
    .sort(([a], [b]) => (a < b ? -1 : 1))

/** `numbers`: by their text, those of all keys and places. */
function* thingsIn(
  nodes: Iterable<LiveNode>,
  numbers: Map<string, number>,
): Generator<void, Things> {
  const things = new Map<string, Thing>()
  const numberOf = (...facts: unknown[]): number => {
    const text = JSON.stringify(facts)
    const number = numbers.get(text) ?? numbers.size
    numbers.set(text, number)
    return number
  }
  for (const node of nodes) {
    const { id, type, parent, props } = node
    // An automatic one changes with the track's place and devices.
    const name = props.nameOwn === '' ? null : (props.name ?? null)
    const key = numberOf(things.get(parent ?? '')?.place, type, name, valuesIn(node))
    things.set(id, { key, place: parent === SONG_ID ? numberOf(type, name) : key, parent })
    if (things.size % NODES_IN_TURN === 0) yield
  }
  return things
}

/** How many of the things the others lack. What lies in one that is gone doesn't count. */
function* countMissing(things: Things, others: Things): Generator<void, number> {
  const left = new Map<number, number>()
  const places = new Map<number, number>()
  let looked = 0
  for (const { key, place } of others.values()) {
    left.set(key, (left.get(key) ?? 0) + 1)
    places.set(place, (places.get(place) ?? 0) + 1)
    if (++looked % NODES_IN_TURN === 0) yield
  }
  const takes = (from: Map<number, number>, number: number): boolean => {
    const count = from.get(number) ?? 0
    from.set(number, count - 1)
    return count > 0
  }
  const missing: [id: string, thing: Thing][] = []
  for (const [id, thing] of things) {
    if (takes(left, thing.key)) takes(places, thing.place)
    else missing.push([id, thing])
    if (++looked % NODES_IN_TURN === 0) yield
  }
  const gone = new Set<string | null>()
  let count = 0
  for (const [id, { place, parent }] of missing) {
    if (!gone.has(parent)) count++
    if (gone.has(parent) || !takes(places, place)) gone.add(id)
  }
  return count
}

/**
 * `loads` give the points, the last one first; without `live`, which is what the Set holds, it is that. Whoever has
 * opened a file as they last left it may have taken back one thing that they had done there: then the Set is like an
 * earlier file. With more of that, nobody can tell whether the earlier one was put back: null.
 */
export async function nearestPoint(
  loads: readonly (() => Promise<ResumePoint | null>)[],
  live: Iterable<LiveNode> | undefined,
  { file, platform }: { file: SetFileStamp | null; platform: NodeJS.Platform },
): Promise<ResumePoint | null> {
  if (loads.length < 2 || !live) return (await loads[0]?.()) ?? null
  const numbers = new Map<string, number>()
  const now = await inTurns(thingsIn(live, numbers))
  let nearest: ResumePoint | null = null
  let last: ResumePoint | null = null
  let least = Infinity
  for (const load of loads) {
    const point = await load()
    // No file comes from a later one.
    if (!point || (file && point.file && file.mtimeMs < point.file.mtimeMs)) continue
    const then = await inTurns(thingsIn(point.live.nodes, numbers))
    const isThere = !!file && !!point.set && samePath(file.path, point.set, platform)
    const more = await inTurns(countMissing(now, then))
    const less = await inTurns(countMissing(then, now))
    if (isThere) last ??= point
    const distance = more + less - (point === last ? ONE_CHANGE : 0)
    if (distance < least) [nearest, least] = [point, distance]
  }
  return last && last !== nearest ? null : nearest
}
