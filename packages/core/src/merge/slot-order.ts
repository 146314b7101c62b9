// Session clips that change slots among themselves. One after the other, as they come, each would find
// its slot still taken by the next and be put somewhere else.
import { SONG_ID } from '../base/index.ts'
import type { Doc, DocOp } from '../document/index.ts'
import { sceneOf } from './places.ts'

/** A session clip's way to another slot. */
interface Trip {
  id: string
  track: string
  scene: string
  ops: DocOp[]
}

/**
 * The updates in an order in which the clips find their slots free. Whoever asks applies each to `doc`
 * before asking for the next.
 */
export function* inSlotOrder(doc: Doc, updates: readonly DocOp[]): Generator<DocOp> {
  const trips = tripsOf(doc, updates)
  const leaving = new Set(trips.keys())
  /** Trips by the clip that is still in their slot. */
  const waiting = new Map<string, Trip[]>()

  function* start(ready: Trip[]): Generator<DocOp> {
    for (let trip = ready.pop(); trip; trip = ready.pop()) {
      const { id, track, scene } = trip
      const holder = doc.sessionClipAt(track, scene)
      if (holder && holder.id !== id && leaving.has(holder.id)) {
        waiting.set(holder.id, [...(waiting.get(holder.id) ?? []), trip])
        continue
      }
      yield* trip.ops
      const clip = doc.get(id)
      // It had stepped aside, and nothing else brings it back to its scene.
      const isAside = clip?.parent === track && clip.props.scene !== scene
      if (isAside && !doc.sessionClipAt(track, scene)) yield { op: 'set', id, props: { scene } }
      leaving.delete(id)
      ready.push(...(waiting.get(id) ?? []))
      waiting.delete(id)
    }
  }

  for (const op of updates) {
    const trip = trips.get(op.id)
    if (!trip) yield op
    else if (op === trip.ops[0]) yield* start([trip])
  }
  // What still waits goes round in circles, until one steps aside.
  for (const [id, trips] of waiting) {
    const scene = freeScene(doc, doc.get(id)!.parent!)
    if (scene === undefined) leaving.delete(id)
    else yield { op: 'set', id, props: { scene } }
    waiting.delete(id)
    yield* start(trips)
  }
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

const freeScene = (doc: Doc, track: string): string | undefined =>
  doc.children(SONG_ID, 'scene').find(({ id }) => !doc.sessionClipAt(track, id))?.id
