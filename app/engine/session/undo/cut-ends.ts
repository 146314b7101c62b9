// Undo joins what a step cut off a clip to it again. What others have put elsewhere since, trimmed at the cut or changed
// stays, and so does all behind that.
import {
  canonicalJson,
  cloneNode,
  isArrangementClip,
  isClipSetting,
  nearlyEqual,
  valuesEqual,
  zeroOf,
} from '@vantoro/core'
import type { Doc, DocChange, DocNode } from '@vantoro/core'
import { idOfChange, restore } from './changes.ts'
import type { CutOff, HistoryStep, StepChange } from './step-lists.ts'

type Setting = Extract<StepChange, { kind: 'set' }>

export const PLACE: ReadonlySet<string> = new Set(['start', 'length', 'startMarker'])

const startMarkerOf = ({ props }: DocNode): number => Number(props.startMarker)
const endOf = (clip: DocNode): number => startMarkerOf(clip) + Number(clip.props.length)

/** By the change of a clip's length: what that cut off. */
function cutsIn(
  changes: readonly StepChange[],
  nodeOf: (id: string) => DocNode | undefined,
): Map<Setting, CutOff> {
  const lengths = changes.filter(
    (change): change is Setting => change.kind === 'set' && change.key === 'length',
  )
  if (lengths.length === 0) return new Map()
  const pieces = changes.flatMap((change) =>
    change.kind === 'create' && isArrangementClip(change.node) ? change.node : [],
  )
  if (pieces.length === 0) return new Map()
  const cutOff = (length: Setting): CutOff | undefined => {
    const clip = nodeOf(length.id)
    if (length.cutOff || !isArrangementClip(clip)) return length.cutOff
    const from = startMarkerOf(clip)
    const piece = pieces.find(
      (one) =>
        one.parent === clip.parent &&
        startMarkerOf(one) > from &&
        nearlyEqual(endOf(one), from + Number(length.prev)),
    )
    return piece && { id: piece.id, shift: zeroOf(piece) - zeroOf(clip) }
  }
  return new Map(
    lengths.flatMap((length) => {
      const cut = cutOff(length)
      return cut ? [[length, cut]] : []
    }),
  )
}

function formerOf(node: DocNode | undefined, changes: readonly DocChange[]): DocNode | undefined {
  let former = node && changes.length > 0 ? cloneNode(node) : node
  for (const change of changes.toReversed())
    if (change.kind === 'delete') former = cloneNode(change.node)
    else if (former && change.kind === 'set') restore(former, change)
    else if (former && change.kind === 'move') former.parent = change.prevParent
  return former
}

/** Once others have moved or trimmed the parts, they no longer tell. Call it before the steps follow `committed`. */
export function noteCuts(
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
  const since = Map.groupBy(committed, idOfChange)
  const asLeft = (id: string): DocNode | undefined => formerOf(doc.get(id), since.get(id) ?? [])
  for (const step of steps.toReversed()) {
    const cuts: ReadonlyMap<StepChange, CutOff> = cutsIn(step.changes, asLeft)
    // The person's next step may have moved the clip.
    for (const [id, own] of Map.groupBy(step.changes.filter(placesClip), idOfChange))
      since.set(id, [...own, ...(since.get(id) ?? [])])
    if (cuts.size === 0) continue
    step.changes = step.changes.map((change) => {
      const cutOff = cuts.get(change)
      return cutOff ? { ...change, cutOff } : change
    })
  }
}

/** What the step made, as it left that. */
function madeBy(changes: readonly StepChange[]): Map<string, DocNode> {
  const made = new Map<string, DocNode>()
  for (const change of changes) {
    if (change.kind === 'create') made.set(change.node.id, change.node)
    else if (change.kind === 'delete') made.delete(change.node.id)
    else if (change.kind === 'set' && change.value !== undefined) {
      const node = made.get(change.id)
      if (node)
        made.set(change.id, { ...node, props: { ...node.props, [change.key]: change.value } })
    }
  }
  return made
}

/** What Live's own Undo brings back also has what it lacked before, as null. */
const asText = ({ type, props }: DocNode): string =>
  canonicalJson([
    type,
    Object.fromEntries(Object.entries(props).filter(([, value]) => value !== null)),
  ])

const contentsOf = (nodes: readonly DocNode[]): string[] => nodes.map(asText).sort()

const isSame = (one: DocNode | undefined, other: DocNode): boolean =>
  one !== undefined && (valuesEqual(one.props, other.props) || asText(one) === asText(other))

const haveSameContents = (some: readonly DocNode[], others: readonly DocNode[]): boolean =>
  some.length === others.length && valuesEqual(contentsOf(some), contentsOf(others))

export function joinParts(changes: readonly StepChange[], doc: Doc): readonly StepChange[] {
  const cuts = cutsIn(changes, (id) => doc.get(id))
  if (cuts.size === 0) return changes
  const made = madeBy(changes)
  const madeIn = Map.groupBy(made.values(), ({ parent }) => parent)
  /** It has what it had before the cut, and not what others have changed in it alone. */
  const isUnchanged = (piece: DocNode, clip: DocNode): boolean => {
    const now = doc.children(piece.id)
    const before = madeIn.get(piece.id) ?? []
    const settings = [made.get(piece.id)?.props ?? {}, clip.props]
    const hasAll =
      now.length === before.length && before.every((node) => isSame(doc.get(node.id), node))
    return (
      (hasAll || [before, doc.children(clip.id)].some((nodes) => haveSameContents(nodes, now))) &&
      Object.entries(piece.props).every(
        ([key, value]) =>
          !isClipSetting(key) || settings.some((props) => valuesEqual(props[key] ?? null, value)),
      )
    )
  }
  const lengths = new Map<StepChange, StepChange[]>()
  /** By the clips that aren't joined: how far the step had moved them. */
  const apart = new Map<string | null, number>()
  for (const [length, { id, shift, until }] of cuts) {
    const [first] = changes.flatMap((change) =>
      change.kind === 'create' && change.node.id === id ? change.node : [],
    )
    // The step has deleted it again, or made the clip as well.
    if (!first || !made.has(id) || made.has(length.id)) continue
    const clip = doc.get(length.id)
    const cutAt = endOf(first) - Number(length.prev) + Number(length.value)
    const isCut = clip !== undefined && nearlyEqual(endOf(clip), cutAt)
    // What the step put between the two goes in any case, such as a take that has grown.
    let end = until ?? startMarkerOf(made.get(id)!)
    const isNext = (piece: DocNode): boolean =>
      isCut &&
      piece.parent === clip.parent &&
      nearlyEqual(startMarkerOf(piece), end) &&
      [0, shift].some((by) => nearlyEqual(zeroOf(piece) - zeroOf(clip), by)) &&
      isUnchanged(piece, clip)
    const ids = withCutFrom(id, changes, cuts)
    const pieces = ids.flatMap((one) => doc.get(one) ?? [])
    for (const one of ids) apart.set(one, shift)
    for (const piece of pieces.sort((a, b) => startMarkerOf(a) - startMarkerOf(b)))
      if (isNext(piece)) {
        end = endOf(piece)
        apart.delete(piece.id)
      }
    const isLeft = !isCut || pieces.some((piece) => apart.has(piece.id))
    const [from, now] = clip ? [startMarkerOf(clip), Number(clip.props.length)] : [0, 0]
    lengths.set(length, [
      // It counts as left alone.
      ...(isLeft ? [{ ...length, value: length.prev! }] : []),
      // Not what the session has refused, as others cut the clip in front of that.
      ...(isCut && end > cutAt && !nearlyEqual(end, cutAt)
        ? [{ ...length, value: now, prev: end - from }]
        : []),
    ])
  }
  return changes.flatMap((change): StepChange | StepChange[] => {
    const id = idOfChange(change)
    const shift = apart.get(id)
    const node = 'node' in change ? change.node : doc.get(id)
    if (shift === undefined && !apart.has(node?.parent ?? null))
      return lengths.get(change) ?? change
    // With time that the step moved, they go back all the same. What a growing take has trimmed hasn't moved.
    if (change.kind === 'set' && change.key === 'start' && shift !== undefined)
      return isTrim(change, changes) ? [] : change
    if (change.kind !== 'create' || !shift) return []
    const value = Number(change.node.props.start)
    return { kind: 'set', id, key: 'start', value, prev: value - shift }
  })
}

function isTrim({ id, value, prev }: Setting, changes: readonly StepChange[]): boolean {
  const by = Number(value) - Number(prev)
  return changes.some(
    (one) =>
      one.kind === 'set' &&
      one.id === id &&
      one.key === 'startMarker' &&
      nearlyEqual(Number(one.value) - Number(one.prev), by),
  )
}

/** The clip that the step made, and what it or others have cut off that. */
function withCutFrom(
  id: string,
  changes: readonly StepChange[],
  cuts: ReadonlyMap<StepChange, CutOff>,
): string[] {
  const ids = [id]
  for (const change of changes) {
    const isFrom = change.kind === 'create' ? change.cutFrom : idOfChange(change)
    const piece = change.kind === 'create' ? change.node.id : cuts.get(change)?.id
    if (piece && isFrom && ids.includes(isFrom)) ids.push(piece)
  }
  return ids
}
