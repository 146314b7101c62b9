// Session clips that change slots among themselves. Applied in their original order, each would find
// its slot still taken by the next and be put somewhere else; and so would new clips, once the first of
// them finds someone else's clip in its slot.
import { SONG_ID } from '../base/index.ts'
import type { CreateOp, Doc, DocNode, DocOp } from '../document/index.ts'
import { sceneOf } from './places.ts'

/** A session clip's way to another slot. */
interface Trip {
  id: string
  track: string
  scene: string
  ops: DocOp[]
}

/**
 * The updates in an order in which clips find their slots free. Whoever asks applies each to `doc`
 * before asking for the next.
 */
export function* inSlotOrder(doc: Doc, updates: readonly DocOp[]): Generator<DocOp> {
  const holder = ({ track, scene }: Trip): DocNode | undefined => doc.sessionClipAt(track, scene)
  const trips = tripsOf(doc, updates)
  let waiting: Trip[] = []
  for (const op of updates) {
    const trip = trips.get(op.id)
    if (!trip) yield op
    else if (op !== trip.ops[0]) continue
    else if (holder(trip)) waiting.push(trip)
    else yield* trip.ops
  }
  while (waiting.length > 0) {
    const still: Trip[] = []
    for (const trip of waiting) {
      if (holder(trip)) still.push(trip)
      else yield* trip.ops
    }
    if (still.length === waiting.length) {
      const inTheWay = new Set(still.map((trip) => holder(trip)!.id))
      const circling = still.find(({ id }) => inTheWay.has(id) && freeScene(doc, id) !== undefined)
      if (!circling) break
      // They form a cycle until one moves to a spare slot. It returns to its own scene at the end.
      const { id, scene, ops } = circling
      yield { op: 'set', id, props: { scene: freeScene(doc, id)! } }
      ops.push({ op: 'set', id, props: { scene } })
    }
    // Clips mostly move in step: in one of the two directions each frees the slot of the next.
    waiting = still.toReversed()
  }
  // The others find someone else's clips in their slots and get what is left.
  for (const { ops } of waiting) yield* ops
}

function tripsOf(doc: Doc, updates: readonly DocOp[]): Map<string, Trip> {
  const trips = new Map<string, Trip>()
  for (const op of updates) {
    const clip = doc.get(op.id)
    const scene = clip ? sceneOf(clip) : null
    if (!clip || scene === null) continue
    const trip = trips.get(op.id) ?? { id: op.id, track: clip.parent!, scene, ops: [] }
    trip.ops.push(op)
    if (op.op === 'move') trip.track = op.parent
    if (op.op === 'set' && typeof op.props.scene === 'string') trip.scene = op.props.scene
    trips.set(op.id, trip)
  }
  for (const { id, track, scene } of trips.values()) {
    if (doc.sessionClipAt(track, scene)?.id === id) trips.delete(id)
  }
  return trips
}

/** A scene in which the clip's track has room. */
const freeScene = (doc: Doc, clip: string): string | undefined =>
  doc.children(SONG_ID, 'scene').find(({ id }) => !doc.sessionClipAt(doc.get(clip)!.parent!, id))
    ?.id

/** New nodes that aren't structural, with those clips last whose slots are taken. */
export function clipsInSlotOrder(doc: Doc, creates: readonly CreateOp[]): CreateOp[] {
  const isDisplaced = (op: CreateOp): boolean => {
    const scene = sceneOf(op)
    return scene !== null && doc.sessionClipAt(op.parent, scene) !== undefined
  }
  const isInClip = ({ type }: CreateOp): boolean => type === 'note' || type === 'envelope'
  const {
    displaced = [],
    inside = [],
    others = [],
  } = Object.groupBy(creates, (op) =>
    isInClip(op) ? 'inside' : isDisplaced(op) ? 'displaced' : 'others',
  )
  return [...others, ...displaced, ...inside]
}
