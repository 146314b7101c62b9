// A target of automation inside a rack names the rack's layout. So whoever rearranges the rack has its lanes
// deleted and made again under new targets.
import { hasPoints, textOf, valuesEqual } from '@vantoro/core'
import type { DocChange, DocNode } from '@vantoro/core'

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

/** Each lane that went and came again in these changes. */
export function movedTargets(changes: readonly DocChange[]): MovedTarget[] {
  const lanes = (kind: 'create' | 'delete'): Lane[] =>
    changes.flatMap((change) => (change.kind === kind ? inRack(change.node) : []))
  const gone = lanes('delete')
  if (gone.length === 0) return []
  const come = lanes('create')
  return gone.flatMap(({ node, rack, name, knob }) => {
    const like = come.filter((lane) => lane.knob === knob)
    // Somebody may have drawn in the only one meanwhile.
    const found =
      like.find((lane) => valuesEqual(lane.node.props.points, node.props.points)) ??
      (like.length === 1 ? like[0] : undefined)
    return found ? [{ rack, from: name, to: found.name }] : []
  })
}
