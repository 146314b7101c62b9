// What the steps from before somebody cut a clip in two did to the clip and in it, they did to both pieces.
import {
  cloneNode,
  editInCopy,
  envelopeId,
  isClipSetting,
  nearlyEqual,
  textOf,
} from '@vantoro/core'
import type { Cut, Doc, DocChange, DocNode } from '@vantoro/core'
import { idOfChange, restore } from './changes.ts'
import type { HistoryStep, StepChange } from './step-lists.ts'

type IsUnconfirmed = (id: string, key: string) => boolean

/** `steps`: the newest last. `doc`: as the session has just got it. */
export function followCut(
  steps: readonly HistoryStep[],
  cut: Cut,
  doc: Doc,
  isUnconfirmed: IsUnconfirmed,
): void {
  // Where the clip is gone, its contents come back with it.
  const followInside = doc.has(cut.clip.id) ? insideFollower(cut, doc) : null
  steps.reduceRight((later, step) => {
    const isWhole = step.changes.some(
      (change) => 'node' in change && change.node.id === cut.clip.id,
    )
    if (!isWhole) followInside?.(step)
    return followEdges(step, later, isUnconfirmed)
  }, cut)
}

/** Repeats in the piece what steps did in the clip. */
function insideFollower({ clip, piece }: Cut, doc: Doc): (step: HistoryStep) => void {
  const editIn = editInCopy({ clip, piece, by: 0 }, doc)
  const copies = new Map<string, string | undefined>()
  const noteCopy = ({ id, type, parent, props }: DocNode): void => {
    if (parent !== clip.id || copies.has(id)) return
    if (type === 'envelope') return void copies.set(id, envelopeId(piece.id, textOf(props.target)))
    // What the session lacks by now, or as yet, gets the id there that every peer would give it.
    const [copy] = editIn(
      doc.has(id)
        ? { op: 'set', id, props: {} }
        : { op: 'create', id, type: 'note', parent, props },
    )
    copies.set(id, copy?.id)
  }
  return (step) => {
    for (const change of step.changes) {
      const node = 'node' in change ? change.node : doc.get(change.id)
      if (node) noteCopy(node)
    }
    const followed = step.changes.flatMap((change): StepChange[] => {
      const id = copies.get(idOfChange(change))
      if (id === undefined) return [change]
      if (!('node' in change)) return [change, { ...change, id }]
      return [change, { ...change, node: { ...change.node, id, parent: piece.id } }]
    })
    if (followed.length === step.changes.length) return
    step.turned = undefined
    step.changes = followed
  }
}

/** `cut` has the pieces as the step left them. Returns them as they were before it. */
function followEdges(step: HistoryStep, cut: Cut, isUnconfirmed: IsUnconfirmed): Cut {
  const { clip, piece, inside } = cut
  const concerned = step.changes.filter((change) => idOfChange(change) === clip.id)
  if (concerned.length === 0) return cut
  const marker = concerned.find((change) => change.kind === 'set' && change.key === 'startMarker')
  const inFront = marker?.kind === 'set' ? Number(marker.value) - Number(marker.prev) : 0
  step.turned = undefined
  step.changes = step.changes.flatMap((change): StepChange[] => {
    if (change.kind === 'create' && change.node.id === clip.id)
      return [change, { kind: 'create', node: piece, cutFrom: clip.id }, ...inside]
    if (idOfChange(change) !== clip.id) return [change]
    if (change.kind === 'move' || (change.kind === 'set' && isClipSetting(change.key)))
      return [change, { ...change, id: piece.id }]
    if (change.kind !== 'set' || change.prev === undefined) return [change]
    // In the session's order it comes after the cut.
    if (isUnconfirmed(clip.id, change.key)) return [{ ...change, prev: clip.props[change.key]! }]
    const on = ({ id, props }: DocNode, by: number): DocChange => {
      const value = Number(props[change.key])
      return { ...change, id, value, prev: value - by }
    }
    const by = Number(change.value) - Number(change.prev)
    // Whoever trims a clip's beginning leaves the rest in place.
    if (change.key === 'start') return inFront === 0 ? [change, on(piece, by)] : [change]
    if (change.key !== 'length') return [change]
    const behind = by + inFront
    return [
      ...(inFront === 0 ? [] : [on(clip, -inFront)]),
      ...(nearlyEqual(behind, 0) ? [] : [on(piece, behind)]),
    ]
  })
  const before = (node: DocNode): DocNode => {
    const former = cloneNode(node)
    for (const change of step.changes)
      if (change.kind === 'set' && change.id === node.id) restore(former, change)
    return former
  }
  return { clip: before(clip), piece: before(piece), inside }
}
