// Lanes as Live keeps them. Automation follows the object that it controls.
import type { Point } from '@vantoro/core'
import { controlOf } from '../set/controls.ts'
import { FIRST_POINT_TIME, type Lane, type LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { targetReferences } from '../set/targets.ts'

/** Every song has these two; they can only be emptied. */
export const ALWAYS_THERE: ReadonlySet<string> = new Set(['mixer:Tempo', 'mixer:TimeSignature'])

export const isFirstPoint = (point: Point | undefined): boolean =>
  point !== undefined && point[0]! <= -63_000_000

/** Of several points at one time Live keeps the first and the last. */
export const twoAtATime = (points: readonly Point[]): Point[] =>
  points.filter(([time], i) => points[i - 1]?.[0] !== time || points[i + 1]?.[0] !== time)

/** Gives a track's or clip's lane these points, and makes it if need be. */
export function drawLane(
  { tree }: OpenSet,
  owner: LiveObject,
  target: string,
  points: readonly Point[],
  kind?: Lane['kind'],
): void {
  const present = tree.lane(owner.id, target)
  const control = controlOf(tree, owner, target)
  const first = [points[0], present?.points[0]].find(isFirstPoint)
  tree.putLane({
    parent: owner.id,
    target,
    kind: kind ?? present?.kind ?? control?.kind ?? 'float',
    clip: owner.type === 'clip',
    points: [
      first ?? [FIRST_POINT_TIME, control?.value ?? 0],
      ...twoAtATime(points.filter((point) => !isFirstPoint(point))),
    ],
    loop: present?.loop ?? null,
  })
}

export function clearLane(set: OpenSet, owner: LiveObject, target: string): void {
  const lane = set.tree.lane(owner.id, target)
  if (lane && ALWAYS_THERE.has(target)) drawLane(set, owner, target, [])
  else if (lane) set.tree.dropLane(lane)
}

/** What loading over a device may cost: its lanes, and the loops of its envelopes. */
export function loseAutomation({ tree }: OpenSet, device: LiveObject): void {
  const moves = (target: unknown): boolean => targetReferences(target, device.id)
  for (const lane of tree.lanesOf(device.parent!)) if (moves(lane.target)) tree.dropLane(lane)
  for (const clip of tree.children(device.parent!, 'clip')) {
    for (const lane of tree.lanesOf(clip.id)) if (moves(lane.target)) tree.dropLane(lane)
    for (const envelope of tree.children(clip.id, 'envelope')) {
      if (moves(envelope.props.target) && envelope.inside) tree.fill(envelope, undefined)
    }
  }
}

/** What automated something inside the device goes with it. */
export function loseUnmoved({ tree }: OpenSet, device: LiveObject): void {
  const track = tree.get(device.parent!)!
  for (const owner of [track, ...tree.children(track.id, 'clip')]) {
    for (const lane of tree.lanesOf(owner.id))
      if (targetReferences(lane.target, device.id) && !controlOf(tree, owner, lane.target))
        tree.dropLane(lane)
  }
}

/** Takes the envelopes that move an object out of a track's clips. */
export function dropEnvelopes(set: OpenSet, track: string, id: string): void {
  for (const clip of set.tree.children(track, 'clip')) {
    for (const lane of set.tree.lanesOf(clip.id)) {
      if (targetReferences(lane.target, id)) set.tree.dropLane(lane)
    }
    for (const envelope of set.tree.children(clip.id, 'envelope')) {
      if (targetReferences(envelope.props.target, id)) set.tree.remove(envelope.id)
    }
  }
}

/** A device's lanes in the Arrangement follow it to another track; the old track's clips lose theirs. */
export function moveAutomation(set: OpenSet, device: string, from: string, to: string): void {
  for (const lane of set.tree.lanesOf(from)) {
    if (!targetReferences(lane.target, device)) continue
    set.tree.dropLane(lane)
    set.tree.putLane({ ...lane, parent: to })
  }
  dropEnvelopes(set, from, device)
}
