// What the steps from before somebody cut a clip in two did to the clip, they did to both pieces.
import type { DocChange, DocNode } from '@vantoro/core'
import type { Cut } from '../../context/index.ts'
import { idOfChange } from './plan-inverse.ts'
import type { HistoryStep } from './step-lists.ts'

export function followCut(step: HistoryStep, { clip, piece, inside }: Cut): void {
  const concerned = step.changes.filter((change) => idOfChange(change) === clip.id)
  if (concerned.length === 0) return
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
    if (change.key === 'start') return [change, on(piece)]
    return change.key === 'length' ? [on(wasCutInFront ? clip : piece)] : [change]
  })
}
