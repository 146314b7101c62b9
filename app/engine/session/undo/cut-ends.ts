// Undo joins what a step cut off a clip to it again. Where others have put one of the two elsewhere since, deleted it or
// trimmed it at the cut, both stay.
import { cloneNode, cutClips, isArrangementClip, nearlyEqual, zeroOf } from '@vantoro/core'
import type { Cut, Doc, DocChange, DocNode } from '@vantoro/core'
import type { Song } from '../../context/index.ts'
import { idOfChange, restore } from './plan-inverse.ts'
import type { HistoryStep, StepChange } from './step-lists.ts'

type Setting = Extract<StepChange, { kind: 'set' }>

const PLACE: ReadonlySet<string> = new Set(['start', 'length', 'startMarker'])

const endOf = ({ props }: DocNode): number => Number(props.startMarker) + Number(props.length)

const isJoined = (before: Cut, clip: DocNode | undefined, piece: DocNode): boolean =>
  clip?.parent === before.clip.parent &&
  piece.parent === before.piece.parent &&
  // Whoever trims the beginning of the first leaves the cut in place.
  nearlyEqual(endOf(clip), endOf(before.clip)) &&
  piece.props.startMarker === before.piece.props.startMarker &&
  nearlyEqual(zeroOf(piece) - zeroOf(before.piece), zeroOf(clip) - zeroOf(before.clip))

/** Call it before the steps follow time that the changes have moved. */
export function followParts(
  steps: readonly HistoryStep[],
  committed: readonly DocChange[],
  doc: Doc,
): void {
  const placesClip = (change: DocChange): boolean => {
    if (change.kind === 'delete') return isArrangementClip(change.node)
    const isPlace = change.kind === 'move' || (change.kind === 'set' && PLACE.has(change.key))
    return isPlace && isArrangementClip(doc.get(change.id))
  }
  if (!committed.some(placesClip)) return
  const byId = Map.groupBy(committed, idOfChange)
  const before: Song = {
    get: (id) => {
      const node = doc.get(id)
      return node && formerOf(node, byId.get(id) ?? [])
    },
    has: (id) => doc.has(id),
    children: (id, type) => doc.children(id, type),
  }
  const deletes = committed.filter(({ kind }) => kind === 'delete')
  for (const step of steps)
    for (const cut of cutClips([...step.changes, ...deletes], before)) followPart(step, cut, doc)
}

function formerOf(node: DocNode, changes: readonly DocChange[]): DocNode {
  if (changes.length === 0) return node
  const former = cloneNode(node)
  for (const change of changes.toReversed())
    if (change.kind === 'set') restore(former, change)
    else if (change.kind === 'move') former.parent = change.prevParent
  return former
}

function followPart(step: HistoryStep, cut: Cut, doc: Doc): void {
  const [clip, piece] = [doc.get(cut.clip.id), doc.get(cut.piece.id)]
  const length = step.changes.find(
    (change) => change.kind === 'set' && change.id === cut.clip.id && change.key === 'length',
  )
  // Without the piece, the clip gets back only the rest.
  if (length?.kind !== 'set' || !piece) return
  step.turned = undefined
  if (!isJoined(cut, clip, piece)) {
    step.changes = step.changes.flatMap((change) => keepApart(change, cut, length))
    return
  }
  const by = Number(clip!.props.length) - Number(cut.clip.props.length)
  const value = Number(length.value) + by
  // Whoever trims the end of the second trims that of the whole.
  const prev = Number(length.prev) + by + endOf(piece) - endOf(cut.piece)
  step.changes = step.changes.with(step.changes.indexOf(length), { ...length, value, prev })
}

function keepApart(change: StepChange, { clip, piece }: Cut, length: Setting): StepChange | [] {
  // The step has done nothing there that could be taken back.
  if (change === length) return { ...length, value: length.prev! }
  if (change.kind !== 'create') return change
  const { id, parent, props } = change.node
  if (parent === piece.id) return []
  if (id !== piece.id) return change
  const prev = zeroOf(clip) + Number(props.startMarker)
  // With time that the step moved, it goes back all the same.
  return prev === props.start ? [] : { kind: 'set', id, key: 'start', value: props.start!, prev }
}
