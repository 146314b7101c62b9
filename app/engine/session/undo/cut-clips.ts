// What the steps from before somebody cut a clip in two did to the clip, they did to both pieces.
import { cloneNode } from '@vantoro/core'
import type { Cut, DocChange, DocNode } from '@vantoro/core'
import { idOfChange, restore } from './plan-inverse.ts'
import type { HistoryStep } from './step-lists.ts'

/** `cut` has the pieces as the step left them. Returns them as they were before it. */
export function followCut(step: HistoryStep, cut: Cut): Cut {
  const { clip, piece, inside } = cut
  const concerned = step.changes.filter((change) => idOfChange(change) === clip.id)
  if (concerned.length === 0) return cut
  const wasCutInFront = concerned.some((change) => 'key' in change && change.key === 'startMarker')
  step.turned = undefined
  step.changes = step.changes.flatMap((change): DocChange[] => {
    if (change.kind === 'create' && change.node.id === clip.id)
      return [change, { kind: 'create', node: piece }, ...inside]
    if (change.kind !== 'set' || change.id !== clip.id || change.prev === undefined) return [change]
    const by = Number(change.value) - Number(change.prev)
    const on = ({ id, props }: DocNode): DocChange => {
      const value = Number(props[change.key])
      return { ...change, id, value, prev: value - by }
    }
    // Whoever trims a clip's beginning leaves the rest in place.
    if (change.key === 'start') return wasCutInFront ? [change] : [change, on(piece)]
    return change.key === 'length' ? [on(wasCutInFront ? clip : piece)] : [change]
  })
  const before = (node: DocNode): DocNode => {
    const former = cloneNode(node)
    for (const change of step.changes)
      if (change.kind === 'set' && change.id === node.id) restore(former, change)
    return former
  }
  return { clip: before(clip), piece: before(piece), inside }
}
