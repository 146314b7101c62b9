// Live reports a copy like any other new object. Which object somebody has copied shows in what both hold.
import { listOf, valuesEqual } from '@vantoro/core'
import { Shadow, externalKind, isRackClass } from '../live/index.ts'
import type { LiveNode } from '../live/index.ts'
import { CONTENTS, textProp } from './content-words.ts'
import { innerPlugins } from './plugin-words.ts'

const CLIP_PLACE = ['view', 'scene', 'start']
const MACROS = Array.from({ length: 16 }, (_, i) => `p:${i + 1}`)

export const devicesOn = (shadow: Shadow, track: string): LiveNode[] =>
  (shadow.orders.get(Shadow.orderKey('device', track)!) ?? []).flatMap((id) => shadow.get(id) ?? [])

/** Nobody can add one by hand: it was copied. */
export const lacksPlugin = (device: LiveNode): boolean =>
  device.props._pmissing === true || innerPlugins(device).some(({ missing }) => missing)

/** In all that Live has told of the copy. */
export const isAlike = ({ props }: LiveNode, other: LiveNode): boolean =>
  Object.entries(props).every(
    ([key, value]) =>
      (key.startsWith('_') && key !== CONTENTS) || valuesEqual(value, other.props[key] ?? null),
  )

function notesIn(shadow: Shadow, { id }: LiveNode): string {
  const notes = shadow
    .children(id, 'note')
    .map(({ props }) => JSON.stringify([props.start, props.pitch]))
  return notes.sort().join()
}

const isSameClip = (shadow: Shadow, clip: LiveNode, other: LiveNode): boolean =>
  ['kind', 'name', 'length', '_path'].every((key) => clip.props[key] === other.props[key]) &&
  notesIn(shadow, clip) === notesIn(shadow, other)

export const isSamePlace = (
  clip: Pick<LiveNode, 'props'>,
  other: Pick<LiveNode, 'props'>,
): boolean =>
  CLIP_PLACE.every((key) => valuesEqual(clip.props[key] ?? null, other.props[key] ?? null))

function haveSameClips(shadow: Shadow, track: LiveNode, other: LiveNode): boolean {
  const [clips, others] = [track, other].map(({ id }) => shadow.children(id, 'clip'))
  return (
    clips!.length > 0 &&
    clips!.length === others!.length &&
    clips!.every((clip) =>
      others!.some((one) => isSamePlace(clip, one) && isSameClip(shadow, clip, one)),
    )
  )
}

/** The nearest such track, first of those before it: Live puts a copy behind its original. */
export function originalTrack(shadow: Shadow, track: LiveNode): LiveNode | undefined {
  const tracks = shadow.orders.get(Shadow.orderKey(track.type, track.parent) ?? '') ?? []
  const at = tracks.indexOf(track.id)
  const devices = devicesOn(shadow, track.id)
  const name = textProp(track, 'nameOwn')
  const isOriginal = (other: LiveNode): boolean => {
    const others = devicesOn(shadow, other.id)
    if (track.props.kind !== other.props.kind || devices.length !== others.length) return false
    if (devices.some(({ props }, i) => props.insertName !== others[i]!.props.insertName))
      return false
    // Two tracks that have nothing but Live's own name needn't have to do with each other. A new one gets some color.
    return (
      (name && name === other.props.nameOwn && track.props.color === other.props.color) ||
      devices.some(lacksPlugin) ||
      haveSameClips(shadow, track, other) ||
      (track.type === 'return' &&
        devices.length > 0 &&
        devices.every((one, i) => isAlike(one, others[i]!)))
    )
  }
  return [...tracks.slice(0, at).toReversed(), ...tracks.slice(at + 1)]
    .flatMap((id) => shadow.get(id) ?? [])
    .find(isOriginal)
}

/** Where the device may have been copied from: the same place of a copied track, or right before it. */
export function devicesBefore(shadow: Shadow, device: LiveNode): LiveNode[] {
  const track = shadow.get(device.parent ?? '')
  if (!track) return []
  const devices = devicesOn(shadow, track.id)
  const at = devices.findIndex(({ id }) => id === device.id)
  const original = originalTrack(shadow, track)
  const onOriginal = original && devicesOn(shadow, original.id)[at]
  return [onOriginal, devices[at - 1]].filter((one) => one !== undefined)
}

/** Whether a device of a copied track is still that of the original, though somebody may have turned its knobs since. */
export const isSameDevice = ({ props }: LiveNode, other: LiveNode): boolean =>
  props.insertName === other.props.insertName &&
  (props[CONTENTS] === undefined || props[CONTENTS] === other.props[CONTENTS])

/** Any new device is like another that nobody has named or touched. A plug-in's knobs tell more than its on switch. */
const isOwn = ({ props }: LiveNode): boolean =>
  props.name !== props.insertName ||
  (isRackClass(props.className) && MACROS.some((key) => Number(props[key] ?? 0) !== 0)) ||
  (externalKind(props.className) === 'plug-in' && listOf(props.params).length > 1)

/** The devices of which this may be a copy, right behind the original or pasted elsewhere. */
export function originalDevices(shadow: Shadow, device: LiveNode): LiveNode[] {
  if (!isOwn(device)) return []
  const before = devicesBefore(shadow, device).at(-1)
  const others = shadow
    .exceptNotes()
    .filter(({ id, type }) => type === 'device' && id !== device.id)
  return [...(before ? [before] : []), ...others].filter((one) => isAlike(device, one))
}

/** The clip among them of which this is a copy. */
export const originalClip = (
  shadow: Shadow,
  clip: LiveNode,
  others: readonly LiveNode[],
): LiveNode | undefined =>
  others.find((other) => other.id !== clip.id && isSameClip(shadow, clip, other))
