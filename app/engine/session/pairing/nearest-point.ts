// Several files may name one point: work at home is saved under the name that the Set had before. Which of those
// files the open Set goes back to shows in what it holds.
import { inTurns } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { ResumePoint } from '../store/index.ts'

const NODES_IN_TURN = 2000

/** Without what names other objects: each run of Live has its own ids. */
function factsOf({ type, props }: LiveNode): string {
  const facts = Object.entries(props).filter(
    ([key, value]) =>
      !/^(?:_|send)/.test(key) && (key === 'name' || ['number', 'boolean'].includes(typeof value)),
  )
  return JSON.stringify([type, ...facts.sort(([a], [b]) => (a < b ? -1 : 1))])
}

function* distance(
  nodes: readonly LiveNode[],
  live: ReadonlyMap<string, number>,
): Generator<void, number> {
  const left = new Map(live)
  let others = 0
  for (const [place, node] of nodes.entries()) {
    const facts = factsOf(node)
    const count = left.get(facts) ?? 0
    if (count > 0) left.set(facts, count - 1)
    else others++
    if (place % NODES_IN_TURN === 0) yield
  }
  return left.values().reduce((sum, count) => sum + count, others)
}

function* countFacts(nodes: Iterable<LiveNode>): Generator<void, Map<string, number>> {
  const counts = new Map<string, number>()
  let place = 0
  for (const node of nodes) {
    const facts = factsOf(node)
    counts.set(facts, (counts.get(facts) ?? 0) + 1)
    if (++place % NODES_IN_TURN === 0) yield
  }
  return counts
}

/** The first of those that are equally near; all are without `live`. */
export async function nearestPoint(
  points: readonly ResumePoint[],
  live: Iterable<LiveNode> | undefined,
): Promise<ResumePoint | undefined> {
  if (points.length < 2 || !live) return points[0]
  const facts = await inTurns(countFacts(live))
  const distances: number[] = []
  for (const point of points) distances.push(await inTurns(distance(point.live.nodes, facts)))
  return points[distances.indexOf(Math.min(...distances))]
}
