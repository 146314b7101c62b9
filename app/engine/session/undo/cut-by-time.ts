// Others may insert or delete time inside what a step has deleted or covered. That comes back in parts then, as if it had
// been there.
import {
  deriveId,
  envelopeId,
  isArrangementClip,
  nearlyEqual,
  partsInTime,
  textOf,
  zeroOf,
} from '@vantoro/core'
import type { Doc, DocNode, Props, TimePart, TimeStep } from '@vantoro/core'
import { SAME_BEAT } from '../../context/index.ts'
import { idOfChange } from './changes.ts'
import type { StepChange } from './step-lists.ts'

interface CutClip {
  /** As it was before the step. */
  clip: DocNode
  inside: readonly DocNode[]
  /** It comes back as this part. */
  own: TimePart
  others: readonly TimePart[]
}

interface Song {
  doc: Doc
  /** Where its clips began before the step. */
  starts: ReadonlyMap<string, number>
}

const placeOf = ({ from, length, startMarker }: TimePart): Props => ({
  start: from,
  length,
  startMarker,
})

/** The part as another clip, with copies of what is inside. */
function pieceOf({ clip, inside }: CutClip, part: TimePart): DocNode[] {
  const id = deriveId(clip.id, String(part.startMarker))
  const copyIdOf = (node: DocNode): string =>
    node.type === 'envelope'
      ? envelopeId(id, textOf(node.props.target))
      : deriveId(id, 'copy', node.id)
  const copies = inside.map((node) => ({ ...node, id: copyIdOf(node), parent: id }))
  return [{ ...clip, id, props: { ...clip.props, ...placeOf(part) } }, ...copies]
}

function cutDeleted(
  clip: DocNode,
  changes: readonly StepChange[],
  time: readonly TimeStep[],
): CutClip | [] {
  const [own, ...others] = (isArrangementClip(clip) && partsInTime(clip, time)) || []
  // What the step has made itself, or changed before, doesn't come back like this.
  if (!own || changes.filter((change) => idOfChange(change) === clip.id).length > 1) return []
  const inside = changes.flatMap((change) =>
    change.kind === 'delete' && change.node.parent === clip.id ? change.node : [],
  )
  return { clip, inside, own, others }
}

/** `length`: the step has made the clip shorter, at its end or its beginning, and left it where it was. */
function cutCovered(
  length: Extract<StepChange, { kind: 'set' }>,
  changes: readonly StepChange[],
  time: readonly TimeStep[],
  { doc, starts }: Song,
): CutClip | [] {
  const [clip, start] = [doc.get(length.id), starts.get(length.id)]
  if (!clip || start === undefined) return []
  const now: Props = { ...clip.props, start }
  const before: Props = { ...now }
  for (const change of changes)
    if (change.kind === 'set' && change.id === clip.id && change.prev !== undefined)
      [now[change.key], before[change.key]] = [change.value!, change.prev]
  const marker = Number(now.startMarker)
  const [from, to] = [Number(now.start), Number(now.start) + Number(now.length)]
  if (!nearlyEqual(from - marker, start - Number(before.startMarker))) return []
  const { cutOff } = length
  if (cutOff) {
    // That part is still there.
    const [piece] = changes.flatMap((change) =>
      change.kind === 'create' && change.node.id === cutOff.id ? change.node : [],
    )
    before.length = (cutOff.until ?? Number(piece?.props.startMarker)) - marker
  }
  const parts = partsInTime({ ...clip, props: before }, time) ?? []
  const own = parts.find(
    (part) => part.from < from + SAME_BEAT && part.from + part.length > to - SAME_BEAT,
  )
  if (!own) return []
  const others = parts.filter((part) => part !== own)
  return { clip: { ...clip, props: before }, inside: doc.children(clip.id), own, others }
}

/** `time`: as it came or went in the song from before the step. */
export function cutByTime(
  changes: readonly StepChange[],
  time: readonly TimeStep[],
  song: Song,
): readonly StepChange[] {
  if (time.length === 0) return changes
  const cuts = changes.flatMap((change) => {
    if (change.kind === 'delete') return cutDeleted(change.node, changes, time)
    const isCovered =
      change.kind === 'set' && change.key === 'length' && Number(change.prev) > Number(change.value)
    return isCovered ? cutCovered(change, changes, time, song) : []
  })
  if (cuts.length === 0) return changes
  const places = new Map(cuts.map(({ clip, own }) => [clip.id, placeOf(own)]))
  const followed = changes.map((change): StepChange => {
    const place = places.get(idOfChange(change))
    if (!place) return change
    if (change.kind === 'delete')
      return { ...change, node: { ...change.node, props: { ...change.node.props, ...place } } }
    if (change.kind !== 'set' || !(change.key in place)) return change
    if (!change.cutOff) return { ...change, prev: place[change.key]! }
    const until = Number(place.startMarker) + Number(place.length)
    return { ...change, cutOff: { ...change.cutOff, until } }
  })
  const partOf = new Map(
    changes.flatMap((change) =>
      change.kind === 'delete' && change.partOf ? [[change.node.id, change.partOf]] : [],
    ),
  )
  const pieces = cuts.flatMap((cut) =>
    cut.others
      .flatMap((part) => pieceOf(cut, part))
      .map((node): StepChange => ({
        kind: 'delete',
        node,
        ...(node.type === 'clip' && { partOf: partOf.get(cut.clip.id) ?? cut.clip.id }),
      })),
  )
  return [...followed, ...pieces]
}

/** Others may take that time back: then the parts are one clip again. */
export function joinByTime(changes: readonly StepChange[], doc: Doc): readonly StepChange[] {
  const parts = changes.filter((change) => change.kind === 'delete' && change.partOf !== undefined)
  return parts.reduce((left, part) => {
    const { node, partOf } = part as Extract<StepChange, { kind: 'delete' }>
    const [from, length] = [Number(node.props.startMarker), Number(node.props.length)]
    const isNext = (clip: DocNode | undefined, end: number): boolean =>
      clip !== undefined && nearlyEqual(end, from) && nearlyEqual(zeroOf(clip), zeroOf(node))
    let isJoined = false
    const joined = left.map((change): StepChange => {
      if (idOfChange(change) !== partOf) return change
      if (change.kind === 'delete') {
        const { props } = change.node
        if (!isNext(change.node, Number(props.startMarker) + Number(props.length))) return change
        isJoined = true
        const whole = { ...props, length: Number(props.length) + length }
        return { ...change, node: { ...change.node, props: whole } }
      }
      const clip = doc.get(partOf!)
      if (change.kind !== 'set' || change.key !== 'length' || !clip) return change
      const { cutOff } = change
      const end = cutOff ? cutOff.until : Number(clip.props.startMarker) + Number(change.prev)
      if (end === undefined || !isNext(clip, end)) return change
      isJoined = true
      return cutOff
        ? { ...change, cutOff: { ...cutOff, until: end + length } }
        : { ...change, prev: Number(change.prev) + length }
    })
    const isPart = (change: StepChange): boolean =>
      change.kind === 'delete' && [change.node.id, change.node.parent].includes(node.id)
    return isJoined ? joined.filter((change) => !isPart(change)) : left
  }, changes)
}
