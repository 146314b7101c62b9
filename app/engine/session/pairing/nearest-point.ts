// Several files may name one point: work at home is saved under the name that the Set had before. Which of those
// files the open Set goes back to shows in what it holds of that in which they differ.
import { inTurns } from '../../context/index.ts'
import { samePath } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { ResumePoint, SetFileStamp } from '../store/index.ts'

const NODES_IN_TURN = 2000
/** A copy from a stick or an archive may have a time in steps of two seconds. */
const STAMP_STEP_MS = 2000

interface NearestPoint {
  nearest: ResumePoint
  /** Another one if the person may as well have taken back, in the last file, what they had done there. */
  last: ResumePoint
}

interface Thing {
  /** What it may be known by once it has changed. */
  traits: number[]
  /** What it lies in. */
  within: number
}

interface Things {
  /** By a number for what a thing is, and where. */
  all: Map<number, Thing>
  /** How often there is each of those, and each trait. */
  counts: Map<number, number>
}

/** Without what names other objects: each run of Live has its own ids. */
const valuesIn = ({ props }: LiveNode): unknown[] =>
  Object.entries(props)
    .filter(([key, value]) => !/^(?:_|send)/.test(key) && /^(?:number|boolean)$/.test(typeof value))
    .sort(([a], [b]) => (a < b ? -1 : 1))

/** `numbers`: by their text, those of all things and traits. */
function* thingsIn(
  nodes: Iterable<LiveNode>,
  numbers: Map<string, number>,
): Generator<void, Things> {
  const things: Things = { all: new Map(), counts: new Map() }
  const numberOf = (...facts: unknown[]): number => {
    const text = JSON.stringify(facts)
    const number = numbers.get(text) ?? numbers.size
    numbers.set(text, number)
    return number
  }
  const notes = new Map<string | null, number[]>()
  const others: LiveNode[] = []
  let looked = 0
  for (const node of nodes) {
    if (node.type !== 'note') others.push(node)
    else {
      const inClip = notes.get(node.parent) ?? []
      inClip.push(numberOf(valuesIn(node)))
      notes.set(node.parent, inClip)
    }
    if (++looked % NODES_IN_TURN === 0) yield
  }
  const places = new Map<string | null, number>()
  for (const node of others) {
    const { id, type, parent, props } = node
    // An automatic one changes with the track's place and devices.
    const name = props.nameOwn === '' ? '' : (props.name ?? '')
    const within = places.get(parent) ?? numberOf('')
    const place = numberOf(within, type, name)
    places.set(id, place)
    const played = notes.get(id)?.sort((a, b) => a - b)
    const values = [valuesIn(node), played]
    const traits = [
      ...(name ? [place] : []),
      ...(name && type === 'clip' ? [numberOf(name)] : []),
      ...(played ? [numberOf(played)] : []),
    ]
    const thing = numberOf(place, values)
    things.all.set(thing, { traits, within })
    for (const number of new Set([thing, place, ...traits]))
      things.counts.set(number, (things.counts.get(number) ?? 0) + 1)
    if (++looked % NODES_IN_TURN === 0) yield
  }
  return things
}

/** How much more the Set has than it lacks of what is only in `one`, and not in `other`. */
function* held(now: Things, one: Things, other: Things): Generator<void, number> {
  const count = ({ counts }: Things, number: number): number => counts.get(number) ?? 0
  let balance = 0
  let looked = 0
  for (const [thing, { traits, within }] of one.all) {
    if (++looked % NODES_IN_TURN === 0) yield
    const more = count(one, thing) - count(other, thing)
    if (more <= 0) continue
    const isMore = (number: number): boolean => count(now, number) > count(other, number)
    // Any new track without a name is like another one.
    if (traits.some(isMore)) balance += more
    // What lies in a thing that is gone went with it.
    else if (!isMore(thing) && count(now, within) > 0) balance -= more
  }
  return balance
}

/** `loads` give the points, the last one first; without `live`, which is what the Set holds, it is that. */
export async function nearestPoint(
  loads: readonly (() => Promise<ResumePoint | null>)[],
  live: Iterable<LiveNode> | undefined,
  { file, platform }: { file: SetFileStamp | null; platform: NodeJS.Platform },
): Promise<NearestPoint | null> {
  if (loads.length < 2 || !live) {
    const only = await loads[0]?.()
    return only ? { nearest: only, last: only } : null
  }
  const numbers = new Map<string, number>()
  const now = await inTurns(thingsIn(live, numbers))
  let nearest: { point: ResumePoint; things: Things } | undefined
  let last: ResumePoint | null = null
  for (const load of loads) {
    const point = await load()
    // No file comes from a later one.
    if (!point || (file && point.file && file.mtimeMs <= point.file.mtimeMs - STAMP_STEP_MS))
      continue
    const things = await inTurns(thingsIn(point.live.nodes, numbers))
    const isLast = !last && !!file && !!point.set && samePath(file.path, point.set, platform)
    if (isLast) last = point
    if (nearest) {
      const more = await inTurns(held(now, things, nearest.things))
      const less = await inTurns(held(now, nearest.things, things))
      if (more < less || (more === less && !isLast)) continue
    }
    nearest = { point, things }
  }
  return nearest ? { nearest: nearest.point, last: last ?? nearest.point } : null
}
