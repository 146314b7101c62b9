// A target of automation inside a rack names the rack's layout. So whoever rearranges the rack has its lanes
// deleted and made again under new targets.
import { textOf, valuesEqual } from '../base/index.ts'
import { hasPoints, pointsOf } from './checksum.ts'
import type { DocChange, DocNode } from './types.ts'

export interface MovedTarget {
  rack: string
  /** Behind the rack's id. */
  from: string
  to: string
}

interface Lane {
  node: DocNode
  rack: string
  name: string
  /** What tells the knob, but for its place in the rack. */
  knob: string
}

function inRack(node: DocNode): Lane[] {
  const target = hasPoints(node.type) ? textOf(node.props.target) : ''
  const [, rack, name, kind, knob] = /^([^:]+):(([nc]):[0-9a-f]{6}:[^:]+:(.+))$/.exec(target) ?? []
  return rack && name ? [{ node, rack, name, knob: `${node.parent} ${rack} ${kind} ${knob}` }] : []
}

/** Each lane that went and came again in these changes, with what it is now. */
function pairedLanes(changes: readonly DocChange[]): Map<Lane, Lane> {
  const lanes = (kind: 'create' | 'delete'): Lane[] =>
    changes.flatMap((change) => (change.kind === kind ? inRack(change.node) : []))
  const gone = lanes('delete')
  const found = new Map<Lane, Lane>()
  if (gone.length === 0) return found
  const come = lanes('create')
  // A lane is emptied before it is deleted.
  const emptied = Map.groupBy(
    changes.filter((change) => change.kind === 'splice'),
    ({ id }) => id,
  )
  const pair = (lane: Lane, one: Lane | undefined): void => {
    if (!one) return
    come.splice(come.indexOf(one), 1)
    found.set(lane, one)
  }
  for (const lane of gone) {
    const removed = emptied.get(lane.node.id)?.flatMap((splice) => splice.removed) ?? []
    const points = [...pointsOf(lane.node), ...removed]
    const isSame = ({ node, knob }: Lane): boolean =>
      knob === lane.knob && valuesEqual(pointsOf(node), points)
    pair(lane, come.find(isSame))
  }
  // Somebody may have drawn in it meanwhile. Where two lanes went and one came, it could be either's.
  const left = gone.filter((lane) => !found.has(lane))
  for (const [knob, lanes] of Map.groupBy(left, (lane) => lane.knob)) {
    const like = come.filter((lane) => lane.knob === knob)
    if (lanes.length === 1 && like.length === 1) pair(lanes[0]!, like[0])
  }
  return found
}

export const movedTargets = (changes: readonly DocChange[]): MovedTarget[] =>
  Array.from(pairedLanes(changes), ([{ rack, name }, { name: to }]) => ({ rack, from: name, to }))

/** By its former id: what each of them is now. */
export const movedLanes = (changes: readonly DocChange[]): Map<string, DocNode> =>
  new Map(Array.from(pairedLanes(changes), ([{ node }, now]) => [node.id, now.node]))
