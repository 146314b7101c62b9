// Undo joins what a step cut off a clip to it again. Where others have put one of the two elsewhere since, deleted it,
// trimmed it at the cut, or changed what the second plays, both stay.
import {
  canonicalJson,
  cloneNode,
  isArrangementClip,
  isClipSetting,
  nearlyEqual,
  setOwn,
  valuesEqual,
  zeroOf,
} from '@vantoro/core'
import type { Doc, DocChange, DocNode, SyncClient } from '@vantoro/core'
import { idOfChange, restore } from './plan-inverse.ts'
import type { HistoryStep, StepChange } from './step-lists.ts'

type Setting = Extract<StepChange, { kind: 'set' }>

interface Cut {
  /** What the clip lost. */
  length: Setting
  clip: DocNode
  piece: DocNode
}

const PLACE: ReadonlySet<string> = new Set(['start', 'length', 'startMarker'])

const endOf = ({ props }: DocNode): number => Number(props.startMarker) + Number(props.length)

/** `nodeOf` gives the clips as they were when the step was as it is now. */
function cutsOf(
  changes: readonly StepChange[],
  nodeOf: (id: string) => DocNode | undefined,
): Cut[] {
  const lengths = changes.filter(
    (change): change is Setting => change.kind === 'set' && change.key === 'length',
  )
  if (lengths.length === 0) return []
  const pieces = changes.flatMap((change) =>
    change.kind === 'create' && isArrangementClip(change.node)
      ? (nodeOf(change.node.id) ?? [])
      : [],
  )
  if (pieces.length === 0) return []
  return lengths.flatMap((length): Cut | [] => {
    const clip = nodeOf(length.id)
    if (!isArrangementClip(clip)) return []
    const from = Number(clip.props.startMarker)
    const piece = pieces.find(
      (one) =>
        one.parent === clip.parent &&
        Number(one.props.startMarker) > from &&
        nearlyEqual(endOf(one), from + Number(length.prev)),
    )
    return piece ? { length, clip, piece } : []
  })
}

/** Call it before the steps follow time that the changes have moved. */
export function followParts(
  steps: readonly HistoryStep[],
  committed: readonly DocChange[],
  { doc, confirmedDoc }: Pick<SyncClient, 'doc' | 'confirmedDoc'>,
): void {
  const placesClip = (change: DocChange): boolean => {
    if (change.kind === 'delete') return isArrangementClip(change.node)
    const isPlace = change.kind === 'move' || (change.kind === 'set' && PLACE.has(change.key))
    return isPlace && isArrangementClip(doc.get(change.id))
  }
  if (!committed.some(placesClip)) return
  const byId = Map.groupBy(committed, idOfChange)
  const before = (id: string): DocNode | undefined => formerOf(doc.get(id), byId.get(id) ?? [])
  for (const step of steps)
    for (const cut of cutsOf(step.changes, before)) {
      const [clip, piece] = [doc.get(cut.clip.id), doc.get(cut.piece.id)]
      // Without the piece, the clip gets back only the rest. What others are yet to get, they haven't touched.
      if (!piece || !confirmedDoc.has(piece.id)) continue
      step.turned = undefined
      step.changes = isJoined(cut, clip, piece)
        ? step.changes.map((change) =>
            change === cut.length ? trimmed(cut, clip!, piece) : change,
          )
        : keepApart(step.changes, cut)
    }
}

function formerOf(node: DocNode | undefined, changes: readonly DocChange[]): DocNode | undefined {
  let former = node && changes.length > 0 ? cloneNode(node) : node
  for (const change of changes.toReversed())
    if (change.kind === 'delete') former = cloneNode(change.node)
    else if (former && change.kind === 'set') restore(former, change)
    else if (former && change.kind === 'move') former.parent = change.prevParent
  return former
}

const isJoined = (before: Cut, clip: DocNode | undefined, piece: DocNode): boolean =>
  clip?.parent === before.clip.parent &&
  piece.parent === before.piece.parent &&
  nearlyEqual(endOf(clip), endOf(before.clip)) &&
  piece.props.startMarker === before.piece.props.startMarker &&
  nearlyEqual(zeroOf(piece) - zeroOf(before.piece), zeroOf(clip) - zeroOf(before.clip))

/** Whoever trims the beginning of the first or the end of the second trims that of the whole. */
function trimmed({ length, ...before }: Cut, clip: DocNode, piece: DocNode): Setting {
  const by = Number(clip.props.length) - Number(before.clip.props.length)
  const prev = Number(length.prev) + by + endOf(piece) - endOf(before.piece)
  return { ...length, value: Number(length.value) + by, prev }
}

function keepApart(changes: readonly StepChange[], { length, clip, piece }: Cut): StepChange[] {
  const rest = Number(piece.props.startMarker) - Number(clip.props.startMarker)
  // What the piece has of it counts as left alone.
  const left: StepChange[] = [{ ...length, value: length.prev! }]
  // What the step put between the two goes, and the clip is heard there again.
  if (!nearlyEqual(rest, Number(length.value))) left.push({ ...length, prev: rest })
  return changes.flatMap((change): StepChange | StepChange[] => {
    if (change === length) return left
    if (change.kind !== 'create') return change
    const { id, parent, props } = change.node
    if (parent === piece.id) return []
    if (id !== piece.id) return change
    const prev = zeroOf(clip) + Number(props.startMarker)
    // With time that the step moved, it goes back all the same.
    return prev === props.start ? [] : { kind: 'set', id, key: 'start', value: props.start!, prev }
  })
}

/** What the step made, as it left that. */
function madeBy(changes: readonly StepChange[]): Map<string, DocNode> {
  const made = new Map<string, DocNode>()
  for (const change of changes) {
    if (change.kind === 'create') made.set(change.node.id, cloneNode(change.node))
    else if (change.kind === 'delete') made.delete(change.node.id)
    else if (change.kind === 'set' && change.value !== undefined) {
      const node = made.get(change.id)
      if (node) setOwn(node.props, change.key, change.value)
    }
  }
  return made
}

/** The clip has the notes and settings of before the cut, and not what others have changed in the piece alone. */
export function leaveEdited(changes: readonly StepChange[], doc: Doc): readonly StepChange[] {
  const cuts = cutsOf(changes, (id) => doc.get(id))
  if (cuts.length === 0) return changes
  const made = madeBy(changes)
  const notesIn = (nodes: Iterable<DocNode>, { id }: DocNode): string[] =>
    Array.from(nodes)
      .filter(({ type, parent }) => type === 'note' && parent === id)
      .map(({ props }) => canonicalJson(props))
      .sort()
  return cuts.reduce((left, cut) => {
    const { clip, piece } = cut
    const now = notesIn(doc.children(piece.id), piece)
    const [before, inClip] = [notesIn(made.values(), piece), notesIn(doc.children(clip.id), clip)]
    const formerProps = [made.get(piece.id)!.props, clip.props]
    const isWhole =
      [before, inClip].some((notes) => valuesEqual(notes, now)) &&
      Object.entries(piece.props).every(
        ([key, value]) =>
          !isClipSetting(key) || formerProps.some((props) => valuesEqual(props[key], value)),
      )
    return isWhole ? left : keepApart(left, cut)
  }, changes)
}
