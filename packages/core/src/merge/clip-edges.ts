// Where a clip lies in the song, and where it begins and ends, are three things that somebody can change, but several
// keys hold each of them. So what both sides did to one clip is merged here by those three.
import { nearlyEqual } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { Doc, DocNode, DocOp, Props } from '../document/index.ts'
import { isArrangementClip } from '../words/index.ts'
import { moveOpOf, setOpOf } from './recreate.ts'
import type { MergeState } from './merge-state.ts'
import type { Sides } from './versions.ts'

const KEYS = ['start', 'startMarker', 'length'] as const
/** In beats. */
const SHORTEST = 1e-3

interface Edges {
  /** The clip's place: its track, and how far what it plays has moved. */
  parent: string | null
  by: number
  /** How much less of it is heard at its beginning, and what it begins with. */
  head: number
  startMarker: Json | undefined
  /** How much more of it is heard at its end. */
  tail: number
}

/** Null where the place can't be told from the edges: without warping, the marker is in seconds. */
function edgesOf(before: DocNode, { parent, props }: DocNode): Edges | null {
  const [start, marker, length] = KEYS.map(
    (key) => Number(props[key] ?? 0) - Number(before.props[key] ?? 0),
  ) as [number, number, number]
  // The marker of a loop goes around in it.
  const isTrimmed = !nearlyEqual(marker, 0) && nearlyEqual(start + length, 0)
  if (props.warping === false && !isTrimmed && !nearlyEqual(marker, 0)) return null
  const by = isTrimmed ? 0 : start - marker
  const head = start - by
  return { parent, by, head, startMarker: props.startMarker, tail: length + head }
}

type Part = 'place' | 'head' | 'tail'

const SAME: Record<Part, (one: Edges, other: Edges) => boolean> = {
  place: (one, other) => one.parent === other.parent && nearlyEqual(one.by, other.by),
  head: (one, other) => nearlyEqual(one.head, other.head),
  tail: (one, other) => nearlyEqual(one.tail, other.tail),
}

/** Whether what is missing at the clip's end is in a clip of its own, where somebody may have worked on it. */
function hasRest(base: Doc, doc: Doc, { parent, props }: DocNode): boolean {
  const end = Number(props.startMarker ?? 0) + Number(props.length)
  return doc
    .children(parent!, 'clip')
    .some((one) => !base.has(one.id) && nearlyEqual(Number(one.props.startMarker), end))
}

/**
 * Puts what only one side changed of the clip's place and edges into the session, and gives both sides as they are with
 * that: they differ in what both have changed.
 */
export function withEdgesMerged(merge: MergeState, sides: Sides): Sides {
  const { before, mine, now } = sides
  if (!before || !isArrangementClip(mine)) return sides
  const [still, ours, theirs] = [before, mine, now].map((node) => edgesOf(before, node))
  const { id } = mine
  if (!still || !ours || !theirs || KEYS.some((key) => merge.isHeld(id, key))) return sides
  const isChanged = (one: Edges, part: Part): boolean => !SAME[part](one, still)
  const parts = Object.keys(SAME) as Part[]
  if (![ours, theirs].every((one) => parts.some((part) => isChanged(one, part)))) return sides
  // Of two cuts at one end both stand, unless each side has cut out a part of its own.
  const isDisputed = [ours, theirs].every((one) => isChanged(one, 'head') && isChanged(one, 'tail'))
  const bothCut = (part: 'head' | 'tail', key: string, cut: (one: Edges) => number): boolean =>
    !isDisputed &&
    !merge.own(id, key) &&
    [ours, theirs].every((one) => isChanged(one, part) && cut(one) > 0)
  const later = bothCut('head', 'startMarker', ({ head }) => head)
  const sooner =
    bothCut('tail', 'length', ({ tail }) => -tail) &&
    !hasRest(merge.base, merge.mine, mine) &&
    !hasRest(merge.base, merge.current, now)
  /** The side with its own changes, and with the other's where it has none. */
  const merged = (side: DocNode, own: Edges, other: Edges): DocNode => {
    const from = (part: Part): Edges => {
      if (!isChanged(own, part)) return other
      return SAME[part](own, other) ? theirs : own
    }
    const place = from('place')
    const head = later && own.head < other.head ? other : from('head')
    const { tail } = sooner && own.tail > other.tail ? other : from('tail')
    const start = Number(before.props.start) + place.by + head.head
    const length = Number(before.props.length) - head.head + tail
    const props: Props = { ...side.props, start, length }
    if (head.startMarker !== undefined) props.startMarker = head.startMarker
    return { ...side, parent: place.parent, props }
  }
  const [here, there] = [merged(mine, ours, theirs), merged(now, theirs, ours)]
  // One may have cut off what the other has left.
  if ([here, there].some(({ props }) => Number(props.length) < SHORTEST)) return sides
  const isNew = (key: string): boolean =>
    !nearlyEqual(Number(there.props[key] ?? 0), Number(now.props[key] ?? 0))
  const set = setOpOf(there, KEYS.filter(isNew))
  if (there.parent !== now.parent) merge.updates.push(moveOpOf(there, there.parent!))
  if (set) merge.updates.push(set)
  // Where they still differ, neither has it as it was.
  const unlike = Object.fromEntries(KEYS.map((key) => [key, null]))
  return { before: { ...before, props: { ...before.props, ...unlike } }, mine: here, now: there }
}

/** Whether the operation gives a clip another place than the person did, as others have changed it too. */
export function hasOthersEdges(op: DocOp, mine: Doc): boolean {
  if (op.op !== 'set' || !('start' in op.props)) return false
  const clip = mine.get(op.id)
  const keys = Object.keys(op.props)
  return (
    clip !== undefined &&
    keys.every((key) => KEYS.some((one) => one === key)) &&
    keys.some((key) => !nearlyEqual(Number(clip.props[key] ?? 0), Number(op.props[key])))
  )
}
