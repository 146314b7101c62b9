// Copies of clips and devices in other places of the Set: on another track, or in the other view.
import { Refusal, missing } from '../set/objects.ts'
import type { LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { isNativeEnvelope } from '../set/targets.ts'
import { dropEnvelopes } from './automation.ts'
import { drawEnvelope } from './clips.ts'
import { Copier } from './copy.ts'
import { placeDevice, takes } from './devices.ts'

/** A clip lies in a scene's slot or at a beat of the Arrangement, whichever it came from. */
export type ClipPlace = { scene: string } | { start: number }

export function pasteClip(
  set: OpenSet,
  clip: LiveObject,
  track: LiveObject,
  place: ClipPlace,
): LiveObject {
  if (track.props.kind !== clip.props.kind)
    throw new Refusal('failed', 'The track takes no clip of this kind')
  if ('scene' in place) set.get(place.scene, 'scene')
  set.ask({ do: 'create', type: 'clip', parent: track, props: place })
  const { view: _, scene: __, start: ___, take: ____, ...props } = clip.props
  const there: Props =
    'scene' in place ? { view: 'session', ...place } : { view: 'arrangement', ...place, take: null }
  const copy = new Copier(set, set).copy({ ...clip, props: { ...props, ...there } }, track.id)
  // An envelope moves only controls of its clip's own track.
  if (track.id !== clip.parent)
    for (const device of set.tree.order(`devices:${clip.parent}`))
      dropEnvelopes(set, track.id, device)
  if (copy.props.view !== clip.props.view) keepEnvelopes(set, copy)
  return copy
}

/** What is an object in one view lies in Live's memory alone in the other. */
function keepEnvelopes(set: OpenSet, clip: LiveObject): void {
  const { tree } = set
  for (const { id, props } of tree.children(clip.id, 'envelope')) {
    const { target, points } = props as { target: string; points: number[][] }
    if (!isNativeEnvelope(clip.props.view, target)) continue
    tree.remove(id)
    drawEnvelope(set, clip, target, points)
  }
  for (const lane of tree.lanesOf(clip.id)) {
    if (isNativeEnvelope(clip.props.view, lane.target)) continue
    tree.dropLane(lane)
    drawEnvelope(set, clip, lane.target, lane.points)
  }
}

export function pasteDevice(
  set: OpenSet,
  device: LiveObject,
  parent: LiveObject,
  index?: number,
): LiveObject {
  if (!['track', 'return', 'master'].includes(parent.type)) throw missing('track')
  if (!takes(parent, device.props.kind))
    throw new Refusal('failed', 'The track takes no device of this kind')
  set.ask({ do: 'create', type: 'device', parent, props: device.props })
  const copy = new Copier(set, set).copy(device, parent.id)
  placeDevice(set, copy, index)
  return copy
}
